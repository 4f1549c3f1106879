import {
  isPurchaseOcrHeaderWord,
  isPurchaseOcrSizeMatrixHeader,
  kindOfPurchaseOcrHeader,
  meaningOfPurchaseOcrHeader,
  type OcrTableCell,
  type OcrTableData,
  PURCHASE_OCR_FIGURE_HEADERS,
  PURCHASE_OCR_GOODS_HEADERS,
  readOcrTableRows,
  rebuildOcrTable,
  splitPurchaseOcrCompoundHeader,
} from '@marwinto/shared/ocr';
import { resolveContinuousUnitInput } from '@marwinto/shared/units';
import { isDigitPlace } from './amount-digits.ts';
import { separateHalves } from './halves.ts';
import { repeatMergedTexts } from './merged-cells.ts';
import { separateColumns } from './separate-columns.ts';
import { stackTables, type TableBody } from './stacked-tables.ts';
import { addUnitPrices } from './unit-prices.ts';

type Texts = readonly string[];

export interface LaidOutTable {
  /** With one header row, and a column for each header. */
  readonly table: OcrTableData;
  readonly headerRowIndex: number;
  /** The headers as the paper has them. */
  readonly printedHeaders: Texts;
}

/** What may be printed across the columns of the sizes. */
const HEADER_OVER_SIZES = /^$|尺码|尺寸|规格|数量|件数/;
const MIN_HEADERS = 2;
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

export function layOutPurchaseOcrTable(table: OcrTableData): LaidOutTable {
  const rows = readOcrTableRows(table);
  const headerRows = findHeaderRows(rows);
  const [headerRowIndex = 0] = headerRows;
  const tables = headerRows.map((start, index) =>
    layOutBody(rows.slice(start, headerRows[index + 1]), start, table.cells),
  );
  const { headers, rows: goods } = stackTables(tables.flatMap(separateHalves).map(addUnitPrices));
  return {
    table: rebuildOcrTable(table, [...rows.slice(0, headerRowIndex), headers, ...goods], headers.length),
    headerRowIndex,
    printedHeaders: (rows[headerRowIndex] ?? []).map(plainHeader),
  };
}

/** Every page of a long note begins with headers, and so may goods in other sizes. */
function findHeaderRows(rows: readonly Texts[]): readonly number[] {
  const headers = rows.map((row) => row.flatMap(wordsOf));
  const complete = [...headers.keys()].filter((row) => headsGoods(headers[row] ?? []));
  if (complete.length > 0) return complete;
  const counts = headers.map((words) => words.filter(isPurchaseOcrHeaderWord).length);
  return [counts.indexOf(Math.max(...counts))];
}

/** The word for the price or the quantity may be misread, or missing. */
function headsGoods(words: Texts): boolean {
  const kinds = words.map((word) => kindOfPurchaseOcrHeader(word) ?? '');
  if (kinds.includes('单价')) return kinds.filter(Boolean).length >= MIN_HEADERS;
  const namesGoods = kinds.some((kind) => PURCHASE_OCR_GOODS_HEADERS.includes(kind));
  return namesGoods && (kinds.includes('数量') || words.some(isPurchaseOcrSizeMatrixHeader));
}

function wordsOf(header: string): Texts {
  const word = plainHeader(header);
  return splitPurchaseOcrCompoundHeader(word) ?? [word];
}

/** The rows below a header row, which is the first of them. */
function layOutBody(
  [headerRow = [], ...rows]: readonly Texts[],
  headerRowIndex: number,
  cells: readonly OcrTableCell[],
): TableBody {
  const width = Math.max(headerRow.length, ...rows.map(({ length }) => length));
  const headers = Array.from({ length: width }, (_, column) => plainHeader(headerRow[column] ?? ''));
  const joined = joinSubheaders({ headers, rows });
  const filled = repeatMergedTexts(joined, headerRowIndex + 1, cells);
  const headerCells = cells.filter(({ startRow }) => startRow === headerRowIndex);
  return separateColumns(filled, headerCells);
}

/**
 * Under a 尺码 that is printed across several columns, the next row says which size each of them is, and under an
 * amount the places of its digits.
 */
function joinSubheaders({ headers, rows }: TableBody): TableBody {
  const [below = [], ...others] = rows;
  const subheaders = below.map(plainHeader);
  const isSubheader = subheaders.every(
    (text, column) => text === '' || canStandBelow(headers[column] ?? '', text),
  );
  const parts = subheaders.filter((text) => isPurchaseOcrSizeMatrixHeader(text) || isDigitPlace(text));
  if (!isSubheader || parts.length < MIN_SUBHEADERS) return { headers, rows };
  return {
    headers: headers.map((header, column) => {
      const subheader = subheaders[column] ?? '';
      return isDigitPlace(subheader) ? header + subheader : subheader || header;
    }),
    rows: [[], ...others],
  };
}

function canStandBelow(header: string, text: string): boolean {
  if (isDigitPlace(text)) {
    return header === '' || PURCHASE_OCR_FIGURE_HEADERS.includes(meaningOfPurchaseOcrHeader(header) ?? '');
  }
  const isKnown = isPurchaseOcrSizeMatrixHeader(text) || meaningOfPurchaseOcrHeader(text) !== undefined;
  return isKnown && HEADER_OVER_SIZES.test(header);
}
