import { safeAdd } from '@marwinto/shared/money';
import {
  getMissingPurchaseOcrRequiredHeaders,
  isEmptyAmount,
  isNonDataRow,
  type OcrTableData,
  PURCHASE_OCR_AMOUNT_HEADERS,
  PURCHASE_OCR_GOODS_HEADERS,
  parsePurchaseOcrPrice,
  parsePurchaseOcrQuantity,
  readOcrTableRows,
  splitPurchaseOcrCompoundHeader,
  unpivotPurchaseOcrSizeMatrixTable,
} from '@marwinto/shared/ocr';
import { MEASURE_DIMENSIONS, type MeasureDimension } from '@marwinto/shared/units';
import { type PurchaseOcrColumn, readPurchaseOcrColumns } from './columns.ts';
import { checkTotal } from './note-total.ts';
import type { PurchaseOcrCorrection, PurchaseOcrParseResult } from './parse-result.ts';
import { parsePurchaseRow } from './row-parser.ts';
import { inheritGoods, namesGoods, type RowTexts, readRowTexts } from './row-texts.ts';
import { spreadRemarks } from './sections.ts';
import { layOutPurchaseOcrTable } from './table-layout.ts';

/** The goods of a photographed delivery note. Its faults are told in the result. */
export function parsePurchaseOcrTable(
  table: OcrTableData,
  {
    enabledDimensions = MEASURE_DIMENSIONS,
  }: { readonly enabledDimensions?: readonly MeasureDimension[] } = {},
): PurchaseOcrParseResult {
  try {
    return parseTable(table, enabledDimensions);
  } catch (error) {
    const message = error instanceof Error && error.message ? error.message : '未知错误';
    return failure([message], table.rows - 1);
  }
}

function parseTable(
  table: OcrTableData,
  enabledDimensions: readonly MeasureDimension[],
): PurchaseOcrParseResult {
  if (table.cells.every(({ text }) => text.trim() === '')) return failure([], table.rows - 1);
  const laidOut = layOutPurchaseOcrTable(table);
  const { headerRowIndex } = laidOut;
  const marked = spreadRemarks(laidOut.table, headerRowIndex);
  const prepared = unpivotPurchaseOcrSizeMatrixTable(marked, { headerRowIndex });
  const totalRows = prepared.rows - 1;
  const rows = readOcrTableRows(prepared);
  const columns = readPurchaseOcrColumns(
    rows[headerRowIndex] ?? [],
    rows.slice(headerRowIndex + 1),
    enabledDimensions,
  );
  const headers = columns.columns.map(({ header }) => header);
  if (!headers.some(Boolean)) return failure(['无法识别表头'], totalRows);
  const missing = getMissingPurchaseOcrRequiredHeaders(headers).map((header) => `缺少必需列: ${header}`);
  if (missing.length > 0) return failure(missing, totalRows);

  const lines = readLines(rows, headerRowIndex + 1, columns.columns);
  const readings = lines.map(({ texts, rowIndex }) =>
    parsePurchaseRow(texts, rows[rowIndex] ?? [], rowIndex, columns),
  );
  const { items, openTotal } = checkTotal(
    marked,
    headerRowIndex,
    readings.flatMap(({ row }) => row ?? []),
  );
  const leftOut = readings.flatMap((reading) => reading.leftOut ?? []);
  const hasAmounts = PURCHASE_OCR_AMOUNT_HEADERS.some((header) => headers.includes(header));
  return {
    success: items.length > 0,
    items,
    leftOut: openTotal && leftOut.length === 0 ? [{ ...openTotal, sourceRowIndex: rows.length }] : leftOut,
    stats: {
      totalRows,
      validRows: items.length,
      skippedRows: rows.length - headerRowIndex - 1 - items.length,
      totalAmount: safeAdd(...items.map(({ amount }) => amount)),
    },
    logs: {
      corrections: [
        ...describeHeaders(columns.columns, laidOut.printedHeaders),
        ...readings.flatMap((row) => row.corrections),
      ],
      issues: items.flatMap(({ issues = [] }) => issues),
      warnings: [
        ...(hasAmounts ? [] : ['未找到金额列，将根据数量×单价计算']),
        ...readings.flatMap(({ warnings }) => warnings),
      ],
      errors: [],
    },
  };
}

interface Line {
  readonly rowIndex: number;
  readonly texts: RowTexts;
}

/** The rows that bring goods, without totals, remarks and lines that nobody filled in. */
function readLines(
  rows: readonly (readonly string[])[],
  firstRowIndex: number,
  columns: readonly PurchaseOcrColumn[],
): readonly Line[] {
  const lines: Line[] = [];
  let above: RowTexts | undefined;
  for (let rowIndex = firstRowIndex; rowIndex < rows.length; rowIndex++) {
    const row = rows[rowIndex] ?? [];
    if (isTotalOrRemark(row, columns)) continue;
    const texts = inheritGoods(readRowTexts(row, columns), above);
    if (namesGoods(texts)) above = texts;
    lines.push({ rowIndex, texts });
  }
  const statesAmounts = lines.some(({ texts }) => texts.get('数量') && statesAmount(texts));
  return lines.filter(({ texts }) => isFilledIn(texts, statesAmounts));
}

function isTotalOrRemark(row: readonly string[], columns: readonly PurchaseOcrColumn[]): boolean {
  const textOf = (header: string): string =>
    row[columns.findIndex((column) => column.header === header)] ?? '';
  return isNonDataRow(
    row.filter((_, column) => columns[column]?.header !== '备注'),
    {
      hasQuantity: parsePurchaseOcrQuantity(textOf('数量')).quantity !== undefined,
      hasPrice: parsePurchaseOcrPrice(textOf('单价')).unitPrice !== undefined,
    },
  );
}

/** Order forms print all of a supplier's goods, often with their prices. Staff fill in the lines that they want. */
function isFilledIn(texts: RowTexts, statesAmounts: boolean): boolean {
  if (!isEmptyAmount(texts.get('数量') ?? '') || statesAmount(texts) || hasFiguresInName(texts)) return true;
  return !statesAmounts && Boolean(texts.get('单价'));
}

function statesAmount(texts: RowTexts): boolean {
  return PURCHASE_OCR_AMOUNT_HEADERS.some((header) => !isEmptyAmount(texts.get(header) ?? ''));
}

/** The recogniser may have put a whole line into its first cell. */
function hasFiguresInName(texts: RowTexts): boolean {
  return PURCHASE_OCR_GOODS_HEADERS.some((header) => /(?:\s\d+(?:\.\d+)?){2}$/.test(texts.get(header) ?? ''));
}

function failure(errors: readonly string[], totalRows: number): PurchaseOcrParseResult {
  return {
    success: false,
    items: [],
    leftOut: [],
    stats: { totalRows, validRows: 0, skippedRows: 0, totalAmount: 0 },
    logs: { corrections: [], issues: [], warnings: [], errors },
  };
}

function describeHeaders(
  columns: readonly PurchaseOcrColumn[],
  printedHeaders: readonly string[],
): readonly PurchaseOcrCorrection[] {
  const splits = printedHeaders.map((text, column) => {
    const parts = splitPurchaseOcrCompoundHeader(text);
    return parts && describeHeader('column_split', column, text, parts.join(' + '));
  });
  const renames = columns.map(({ header, text }, column) =>
    header === undefined || header === text ? undefined : describeHeader('header', column, text, header),
  );
  return [...splits, ...renames].filter((correction) => correction !== undefined);
}

function describeHeader(
  type: PurchaseOcrCorrection['type'],
  column: number,
  original: string,
  corrected: string,
): PurchaseOcrCorrection {
  return { type, original, corrected, location: `列${column + 1}`, sourceColumnIndex: column };
}
