import {
  detectPurchaseOcrHeaderRowIndex,
  isPurchaseOcrHeaderWord,
  isPurchaseOcrSizeMatrixHeader,
  type OcrTableCell,
  type OcrTableData,
  PURCHASE_OCR_AMOUNT_HEADERS,
  readOcrTableRows,
  rebuildOcrTable,
  resolvePurchaseOcrAllowedTableHeader,
  splitPurchaseOcrCompoundHeader,
} from '@marwinto/shared/ocr';
import { type MeasureDimension, resolveContinuousUnitInput } from '@marwinto/shared/units';
import { findDigitColumns, isDigitPlace } from './amount-digits.ts';
import { repeatMergedTexts } from './merged-cells.ts';
import { stackBlocksSideBySide, type TableBody } from './side-by-side.ts';

type Texts = readonly string[];

export interface LaidOutTable {
  /** With one header row, and a column for each header. */
  readonly table: OcrTableData;
  readonly headerRowIndex: number;
  /** The headers as the paper has them. */
  readonly printedHeaders: Texts;
}

const NAME_HEADERS = ['名称', '商品'];
const STYLE_HEADERS = ['款号', '货号'];
/** What may be printed across the columns of the sizes. */
const HEADER_OVER_SIZES = /^$|尺码|尺寸|规格|数量|件数/;
/** Below the titles, the supplier and the date. */
const MAX_HEADER_ROW = 10;
const MIN_HEADER_WORDS = 2;
const MIN_SUBHEADERS = 2;
const TRANSLATION = /[(（]?[/／]?([A-Za-z][A-Za-z.'#]{2,})[)）]?/g;

/** Printers space headers out, "数 量", and translate them, "数量(Qty)": no header word has either. */
function plainHeader(text: string): string {
  const word = text.replace(/\s+/g, '');
  if (!/\p{Script=Han}{2}/u.test(word)) return word;
  return word.replace(TRANSLATION, (part, letters: string) => (isUnit(letters) ? part : ''));
}

function isUnit(letters: string): boolean {
  return /^pcs$/i.test(letters) || resolveContinuousUnitInput(letters) !== undefined;
}

export function layOutPurchaseOcrTable(
  table: OcrTableData,
  enabledDimensions: readonly MeasureDimension[],
): LaidOutTable {
  const rows = readOcrTableRows(table);
  const headerRowIndex = findHeaderRow(table, rows, enabledDimensions);
  const headers = (rows[headerRowIndex] ?? []).map(plainHeader);
  const firstRowIndex = headerRowIndex + 1;
  const joined = joinSubheaders({ headers, rows: rows.slice(firstRowIndex) });
  const goods = joined.rows.map((row) =>
    [headers, joined.headers].some((repeated) => repeatsHeaders(row, repeated)) ? [] : row,
  );
  const filled = repeatMergedTexts(goods, firstRowIndex, table.cells, joined.headers);
  const headerCells = table.cells.filter(({ startRow }) => startRow === headerRowIndex);
  const body = stackBlocksSideBySide(separateColumns({ headers: joined.headers, rows: filled }, headerCells));
  return {
    table: rebuildOcrTable(
      table,
      [...rows.slice(0, headerRowIndex), body.headers, ...body.rows],
      body.headers.length,
    ),
    headerRowIndex,
    printedHeaders: joined.headers,
  };
}

/** The row with the most cells that are headers; a row with figures is a total. */
function findHeaderRow(
  table: OcrTableData,
  rows: readonly Texts[],
  enabledDimensions: readonly MeasureDimension[],
): number {
  const counts = rows.slice(0, MAX_HEADER_ROW).map((row) => {
    const words = row.map(plainHeader);
    const figures = words.filter(
      (word) => /^[¥￥]?[\d.,]+$/.test(word) && !isPurchaseOcrSizeMatrixHeader(word),
    );
    return words.filter((word) => isHeader(word, enabledDimensions)).length - figures.length;
  });
  const most = Math.max(...counts);
  if (most >= MIN_HEADER_WORDS) return counts.indexOf(most);
  const cells = table.cells.map((cell) => ({ ...cell, text: plainHeader(cell.text) }));
  return detectPurchaseOcrHeaderRowIndex({ ...table, cells }, { enabledDimensions }).rowIndex;
}

function isHeader(word: string, enabledDimensions: readonly MeasureDimension[]): boolean {
  return (
    isPurchaseOcrHeaderWord(word, enabledDimensions) || splitPurchaseOcrCompoundHeader(word) !== undefined
  );
}

/** Every page of a long note begins with the headers. */
function repeatsHeaders(row: Texts, headers: Texts): boolean {
  const texts = row.map(plainHeader);
  const repeated = texts.filter((text, column) => text !== '' && text === headers[column]);
  return repeated.length >= MIN_HEADER_WORDS && repeated.length === texts.filter(Boolean).length;
}

/**
 * Under a 尺码 that is printed across several columns, the next row says which size each of them is, and under an
 * amount the places of its digits.
 */
function joinSubheaders({ headers, rows }: TableBody): TableBody {
  const [below = [], ...others] = rows;
  const subheaders = below.map(plainHeader);
  const isSubheader = subheaders.every((text, column) => {
    const header = headers[column] ?? '';
    if (text === '' || (isDigitPlace(text) && (header === '' || isFigureHeader(header)))) return true;
    const isKnown =
      isPurchaseOcrSizeMatrixHeader(text) || resolvePurchaseOcrAllowedTableHeader(text) !== undefined;
    return isKnown && HEADER_OVER_SIZES.test(header);
  });
  const parts = subheaders.filter((text) => isPurchaseOcrSizeMatrixHeader(text) || isDigitPlace(text));
  if (!isSubheader || parts.length < MIN_SUBHEADERS) return { headers, rows };
  const width = Math.max(headers.length, subheaders.length);
  return {
    headers: Array.from({ length: width }, (_, column) => {
      const [header = '', subheader = ''] = [headers[column], subheaders[column]];
      return isDigitPlace(subheader) ? header + subheader : subheader || header;
    }),
    rows: [[], ...others],
  };
}

function isFigureHeader(header: string): boolean {
  const meaning = resolvePurchaseOcrAllowedTableHeader(header.replace(/[(（].*/, '')) ?? '';
  return meaning === '单价' || PURCHASE_OCR_AMOUNT_HEADERS.includes(meaning);
}

interface SourceColumn {
  readonly header: string;
  readonly read: (row: Texts) => string;
}

/** One column for each header, however many the paper has for it. */
function separateColumns({ headers, rows }: TableBody, headerCells: readonly OcrTableCell[]): TableBody {
  const columns: SourceColumn[] = [];
  for (let column = 0; column < headers.length; ) {
    const digits = findDigitColumns(headers, column);
    const width = digits?.width ?? widthOfHeader(headers, column, headerCells);
    columns.push(...(digits ? [digits] : readHeader(headers[column] ?? '', column, width)));
    column += width;
  }
  return {
    headers: columns.map(({ header }) => header),
    rows: rows.map((row) => (row.length === 0 ? row : columns.map(({ read }) => read(row)))),
  };
}

/** A merged header takes the columns below it, and two glued ones take a blank one behind them. */
function widthOfHeader(headers: Texts, column: number, headerCells: readonly OcrTableCell[]): number {
  const { endCol = column } = headerCells.find(({ startCol }) => startCol === column) ?? {};
  const isGlued = splitPurchaseOcrCompoundHeader(headers[column] ?? '') !== undefined;
  const last = Math.max(endCol, isGlued ? column + 1 : column);
  let width = 1;
  while (column + width <= last && !headers[column + width]) width++;
  return width;
}

function readHeader(header: string, column: number, width: number): readonly SourceColumn[] {
  const textsOf = (row: Texts): Texts => row.slice(column, column + width);
  const [first, second] =
    splitPurchaseOcrCompoundHeader(header) ?? (width === 2 ? splitMergedHeader(header) : undefined) ?? [];
  if (first === undefined || second === undefined) {
    return [{ header, read: (row) => joinTexts(textsOf(row)) }];
  }
  const partsOf = (row: Texts): readonly [string, string] => {
    const [text = '', next = ''] = textsOf(row);
    return next === '' ? divideText(text, first) : [text, next];
  };
  return [
    { header: first, read: (row) => partsOf(row)[0] },
    { header: second, read: (row) => partsOf(row)[1] },
  ];
}

/** "单价/金额" and "货号品名" across two columns name one each. */
function splitMergedHeader(header: string): readonly [string, string] | undefined {
  if (resolvePurchaseOcrAllowedTableHeader(header) !== undefined) return undefined;
  const cuts = Array.from(header, (_, cut) => [header.slice(0, cut), header.slice(cut)] as const);
  return cuts
    .map(([first, second]) => [first, second.replace(/^[/／、及和]/, '')] as const)
    .find((parts) => parts.every((part) => resolvePurchaseOcrAllowedTableHeader(part) !== undefined));
}

/** A name goes on in the next column, and a unit stands behind its figure; a second figure is another matter. */
function joinTexts([text = '', ...others]: Texts): string {
  const isFigure = /^[¥￥]?\d[\d.,]*$/.test(text);
  return [text, ...others.filter((other) => !isFigure || !/\d/.test(other))].filter(Boolean).join(' ');
}

/** Only a name has blanks of its own, and a text without a letter or digit is no style number. */
function divideText(text: string, firstHeader: string): readonly [string, string] {
  if (STYLE_HEADERS.includes(firstHeader) && !/[A-Za-z0-9]/.test(text)) return ['', text];
  const blank = NAME_HEADERS.includes(firstHeader) ? text.search(/\s+\S+$/) : text.search(/\s/);
  return blank === -1 ? [text, ''] : [text.slice(0, blank), text.slice(blank).trim()];
}
