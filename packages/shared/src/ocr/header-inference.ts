import { getPurchaseOcrTableHeaders, type PurchaseOcrColumnRoleMapping } from './column-roles.ts';
import {
  normalizePurchaseOcrFieldName,
  PURCHASE_OCR_CANONICAL_DESCRIPTOR,
  PURCHASE_OCR_CANONICAL_PRODUCT,
  PURCHASE_OCR_CANONICAL_STYLE,
} from './field-vocabulary.ts';
import {
  normalizePurchaseOcrTableHeader,
  PURCHASE_OCR_ALLOWED_TABLE_HEADERS,
  PURCHASE_OCR_REJECTED_TABLE_HEADER_NAMES,
} from './header-vocabulary.ts';
import { DEFAULT_PURCHASE_OCR_EXCLUDED_FIELD_NAMES } from './identity.ts';
import type { OcrTableData } from './table.ts';

export interface PurchaseOcrHeaderCell {
  readonly columnIndex: number;
  readonly text: string;
}

export interface PurchaseOcrHeaderCorrection {
  readonly columnIndex: number;
  readonly original: string;
  readonly corrected: string;
}

export const PURCHASE_OCR_SEQUENCE_HEADER_NAMES: ReadonlySet<string> = new Set(['序', '序号']);

export const PURCHASE_OCR_STYLE_INFERENCE_EXCLUDED_CANONICALS: ReadonlySet<string> = new Set([
  ...DEFAULT_PURCHASE_OCR_EXCLUDED_FIELD_NAMES,
  ...PURCHASE_OCR_REJECTED_TABLE_HEADER_NAMES,
  PURCHASE_OCR_CANONICAL_DESCRIPTOR,
  PURCHASE_OCR_CANONICAL_PRODUCT,
]);

const meaningOf = (header: string): string =>
  normalizePurchaseOcrTableHeader(normalizePurchaseOcrFieldName(header));

export function purchaseOcrHeaderResolvesToStyle(header: string): boolean {
  return meaningOf(header) === PURCHASE_OCR_CANONICAL_STYLE;
}

export function purchaseOcrHeaderIsSequenceColumn(header: string): boolean {
  return PURCHASE_OCR_SEQUENCE_HEADER_NAMES.has(meaningOf(header));
}

/** A header that is known to say something else can't be the style column's. */
export function purchaseOcrHeaderBlocksStyleInference(header: string): boolean {
  const meaning = meaningOf(header);
  if (PURCHASE_OCR_STYLE_INFERENCE_EXCLUDED_CANONICALS.has(meaning)) return true;
  return meaning !== PURCHASE_OCR_CANONICAL_STYLE && PURCHASE_OCR_ALLOWED_TABLE_HEADERS.has(meaning);
}

export function tableHasPurchaseOcrStyleColumn(headerCells: readonly { readonly text: string }[]): boolean {
  return headerCells.some(({ text }) => purchaseOcrHeaderResolvesToStyle(text));
}

/** The first column after the line numbers holds the style when nothing says otherwise. */
export function inferPurchaseOcrStyleColumnFromHeaders(
  headerCells: readonly PurchaseOcrHeaderCell[],
): PurchaseOcrHeaderCell | undefined {
  if (tableHasPurchaseOcrStyleColumn(headerCells)) return undefined;
  const [first, second] = headerCells.toSorted((a, b) => a.columnIndex - b.columnIndex);
  const candidate = first && purchaseOcrHeaderIsSequenceColumn(first.text) ? second : first;
  return candidate && !purchaseOcrHeaderBlocksStyleInference(candidate.text) ? candidate : undefined;
}

/** A barcode tells one size of the goods, their name tells which goods they are. */
const BARCODE_HEADERS: ReadonlySet<string> = new Set(['条码', '条形码']);

/** Names the style column in `headers` when the paper doesn't, and reports the change. */
export function applyPurchaseOcrStyleHeaderFallbacks(
  headers: (string | undefined)[],
  headerCells: readonly PurchaseOcrHeaderCell[],
): readonly PurchaseOcrHeaderCorrection[] {
  if (headers.includes(PURCHASE_OCR_CANONICAL_STYLE)) return [];
  const seen = headerCells.map(({ columnIndex, text }) => ({
    columnIndex,
    text: headers[columnIndex] ?? text,
  }));
  const found = findHeader(headers, PURCHASE_OCR_CANONICAL_PRODUCT) ?? findUnnamedStyleColumn(headers, seen);
  if (!found) return [];
  headers[found.columnIndex] = PURCHASE_OCR_CANONICAL_STYLE;
  return [{ columnIndex: found.columnIndex, original: found.text, corrected: PURCHASE_OCR_CANONICAL_STYLE }];
}

/** Goods that have no number on the paper are known by their names. */
function findUnnamedStyleColumn(
  headers: readonly (string | undefined)[],
  headerCells: readonly PurchaseOcrHeaderCell[],
): PurchaseOcrHeaderCell | undefined {
  if (tableHasPurchaseOcrStyleColumn(headerCells)) return undefined;
  const inferred = inferPurchaseOcrStyleColumnFromHeaders(headerCells);
  const name = findHeader(headers, PURCHASE_OCR_CANONICAL_DESCRIPTOR);
  return inferred && !(name && BARCODE_HEADERS.has(inferred.text.trim())) ? inferred : name;
}

function findHeader(
  headers: readonly (string | undefined)[],
  header: string,
): PurchaseOcrHeaderCell | undefined {
  const columnIndex = headers.indexOf(header);
  return columnIndex === -1 ? undefined : { columnIndex, text: header };
}

/** When the column mapper found one name column and no style column, the name serves as the style. */
export function applyPurchaseOcrDeepseekSoleNameAsStyleFallback(
  table: OcrTableData,
  { styleColumn, nameColumns }: PurchaseOcrColumnRoleMapping,
): OcrTableData {
  const headers = getPurchaseOcrTableHeaders(table);
  const nameIndex = headers.indexOf(PURCHASE_OCR_CANONICAL_DESCRIPTOR);
  const isServed = headers.includes(PURCHASE_OCR_CANONICAL_STYLE) || Boolean(styleColumn);
  if (isServed || nameColumns.length !== 1 || nameIndex === -1) return table;
  const cells = table.cells.map((cell) =>
    cell.startRow === 0 && cell.startCol === nameIndex
      ? { ...cell, text: PURCHASE_OCR_CANONICAL_STYLE }
      : cell,
  );
  return { ...table, cells };
}
