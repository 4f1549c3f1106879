import { MEASURE_DIMENSIONS } from '../units/measure-units.ts';
import { PURCHASE_OCR_CANONICAL_DESCRIPTOR, PURCHASE_OCR_CANONICAL_STYLE } from './field-vocabulary.ts';
import {
  normalizePurchaseOcrTableHeader,
  PURCHASE_OCR_BASE_UNIT_COLUMN_MAPPINGS,
} from './header-vocabulary.ts';
import type { OcrTableCell, OcrTableData } from './table.ts';

export const PURCHASE_OCR_REQUIRED_CANONICAL_HEADERS = [
  PURCHASE_OCR_CANONICAL_STYLE,
  '数量',
  '单价',
] as const;
const PURCHASE_OCR_SKU_ATTRIBUTE_CANONICAL_HEADERS: ReadonlySet<string> = new Set(['颜色', '尺码']);
const PURCHASE_OCR_UNIT_CANONICAL_HEADERS: ReadonlySet<string> = new Set(
  PURCHASE_OCR_BASE_UNIT_COLUMN_MAPPINGS.values(),
);

/** The meaning of a table's columns as a language model answers it. Columns are named by the text of their headers. */
export interface PurchaseOcrColumnRoleMapping {
  readonly styleColumn: string | null;
  readonly quantityColumn: string | null;
  readonly priceColumn: string | null;
  readonly unitColumn?: string | null | undefined;
  /** From left to right; several are joined into one. */
  readonly nameColumns: readonly string[];
  readonly nameJoinSeparator?: string | undefined;
}

export function getPurchaseOcrTableHeaders({ cells }: OcrTableData): readonly string[] {
  return cells
    .filter(({ startRow }) => startRow === 0)
    .sort((a, b) => a.startCol - b.startCol)
    .map(({ text }) => text);
}

export function getMissingPurchaseOcrRequiredHeaders(
  headers: readonly (string | undefined)[],
): readonly string[] {
  return PURCHASE_OCR_REQUIRED_CANONICAL_HEADERS.filter((required) => !headers.includes(required));
}

export function needsPurchaseOcrColumnRoleFallback(headers: readonly string[]): boolean {
  return getMissingPurchaseOcrRequiredHeaders(headers).length > 0;
}

export function isPurchaseOcrSkuAttributeTableHeader(header: string): boolean {
  return PURCHASE_OCR_SKU_ATTRIBUTE_CANONICAL_HEADERS.has(normalizePurchaseOcrTableHeader(header));
}

function isPurchaseOcrNonNameColumnHeader(header: string, unitColumn: string | null | undefined): boolean {
  const name = header.trim();
  if (name === '') return false;
  if (unitColumn && name === unitColumn) return true;
  const meaning = normalizePurchaseOcrTableHeader(name, { enabledDimensions: MEASURE_DIMENSIONS });
  return isPurchaseOcrSkuAttributeTableHeader(name) || PURCHASE_OCR_UNIT_CANONICAL_HEADERS.has(meaning);
}

/** Colours, sizes and units never become a part of a product's name, whatever the model answered. */
function sanitizePurchaseOcrNameColumns(
  nameColumns: readonly string[],
  unitColumn: string | null | undefined,
): readonly string[] {
  return nameColumns.filter((name) => !isPurchaseOcrNonNameColumnHeader(name, unitColumn));
}

/** Drops the columns that the table doesn't have. */
export function validatePurchaseOcrColumnRoleMappingAgainstHeaders(
  mapping: PurchaseOcrColumnRoleMapping,
  headers: readonly string[],
): PurchaseOcrColumnRoleMapping {
  const existing = (column: string | null | undefined): string | null =>
    column && headers.includes(column) ? column : null;
  const unitColumn = existing(mapping.unitColumn);
  return {
    ...mapping,
    styleColumn: existing(mapping.styleColumn),
    quantityColumn: existing(mapping.quantityColumn),
    priceColumn: existing(mapping.priceColumn),
    ...(mapping.unitColumn !== undefined && { unitColumn }),
    nameColumns: sanitizePurchaseOcrNameColumns(
      mapping.nameColumns.filter((name) => headers.includes(name)),
      unitColumn,
    ),
  };
}

function resolveRoleRename(header: string, mapping: PurchaseOcrColumnRoleMapping): string | undefined {
  const { styleColumn, quantityColumn, priceColumn, unitColumn, nameColumns } = mapping;
  if (header === styleColumn) return PURCHASE_OCR_CANONICAL_STYLE;
  if (header === quantityColumn) return '数量';
  if (header === priceColumn) return '单价';
  if (unitColumn && header === unitColumn) return '单位';
  return nameColumns.length === 1 && header === nameColumns[0]
    ? PURCHASE_OCR_CANONICAL_DESCRIPTOR
    : undefined;
}

/** Heads the columns by their roles and joins several name columns into the first of them. */
export function applyPurchaseOcrColumnRoleMapping(
  table: OcrTableData,
  mapping: PurchaseOcrColumnRoleMapping,
): OcrTableData {
  const nameColumns = sanitizePurchaseOcrNameColumns(mapping.nameColumns, mapping.unitColumn);
  const roles = { ...mapping, nameColumns };
  const headers = getPurchaseOcrTableHeaders(table);
  const texts = new Map<OcrTableCell | undefined, string>();
  const merged = new Set<number>();

  const anchor = nameColumns.length > 1 ? headers.indexOf(nameColumns[0] ?? '') : -1;
  if (anchor !== -1) {
    const sources = nameColumns.map((name) => headers.indexOf(name));
    texts.set(findCell(table, 0, anchor), PURCHASE_OCR_CANONICAL_DESCRIPTOR);
    for (let row = 1; row < table.rows; row++) {
      const parts = sources.map((column) => readTableCellText(table, row, column));
      const name = parts.filter((part) => part !== '').join(mapping.nameJoinSeparator ?? '');
      texts.set(findCell(table, row, anchor), name);
    }
    for (const column of sources.slice(1)) merged.add(column);
  }

  const kept = headers.map((_, column) => column).filter((column) => !merged.has(column));
  for (const column of kept) {
    const role = resolveRoleRename(headers[column] ?? '', roles);
    if (role) texts.set(findCell(table, 0, column), role);
  }
  const cells = table.cells.map((cell) => ({ ...cell, text: texts.get(cell) ?? cell.text }));
  return { ...table, cols: kept.length, cells: compactTableColumns(cells, kept) };
}

function compactTableColumns(
  cells: readonly OcrTableCell[],
  kept: readonly number[],
): readonly OcrTableCell[] {
  return cells
    .map((cell) => ({ ...cell, startCol: kept.indexOf(cell.startCol), endCol: kept.indexOf(cell.endCol) }))
    .filter(({ startCol, endCol }) => startCol !== -1 && endCol !== -1);
}

function findCell({ cells }: OcrTableData, row: number, column: number): OcrTableCell | undefined {
  return cells.find(({ startRow, startCol }) => startRow === row && startCol === column);
}

export function readTableCellText(table: OcrTableData, row: number, column: number): string {
  return findCell(table, row, column)?.text.trim() ?? '';
}
