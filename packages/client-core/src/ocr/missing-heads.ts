import { addQuantities } from '@marwinto/shared/money';
import {
  extractPurchaseOcrQuantityAndUnit,
  isPurchaseOcrHeaderWord,
  isPurchaseOcrSizeMatrixHeader,
  kindOfPurchaseOcrHeader,
  matchPurchaseOcrSizeMatrixHeader,
  PURCHASE_OCR_FIGURE_HEADERS,
  PURCHASE_OCR_GOODS_HEADERS,
  parsePurchaseOcrPrice,
} from '@marwinto/shared/ocr';
import type { TableBody } from './stacked-tables.ts';

type Texts = readonly string[];

/** The columns of one half of a note, with a gap or a remark behind them. */
interface Half {
  readonly start: number;
  readonly headers: Texts;
}

/** A quantity and a price, or what both make. */
const MIN_FIGURES = 2;
const LINE_NUMBER = /^\d{1,2}$/;

/**
 * Where the heads of a half are missing or misread, those of the others serve. Of several ways to divide the note, the one
 * counts that leaves the fewest texts without a head.
 */
export function completeHeaders(table: TableBody): Texts {
  const { headers, rows } = table;
  const texts = headers.map((_, column) => rows.filter((row) => row[column]).length);
  const countUnheaded = (names: Texts): number =>
    addQuantities(...texts.filter((_, column) => !isKnown(names[column] ?? '')));
  let best = headers;
  let fewest = countUnheaded(headers);
  if (fewest === 0) return headers;
  // The widest halves come first: a gap between them belongs to the first.
  for (const half of findWholeHalves(headers)) {
    const names = nameOthersBy(half, table);
    const unheaded = countUnheaded(names);
    if (unheaded < fewest) [best, fewest] = [names, unheaded];
  }
  return best;
}

/** Those that begin with goods or their line numbers, and have figures for them. */
function findWholeHalves(headers: Texts): readonly Half[] {
  const widths = [...headers.keys()].reverse();
  return widths.flatMap((width) =>
    [...headers.keys()].flatMap((start) => {
      const half = headers.slice(start, start + width);
      const [first = '', ...others] = half;
      const isOne = half.length === width && !others.some((header) => isSame(header, first));
      const begins = isGoods(first) || wordOf(first) === '序';
      const isWhole = half.some(isGoods) && half.filter(isFigureHeader).length >= MIN_FIGURES;
      return isOne && begins && isWhole ? { start, headers: half } : [];
    }),
  );
}

function nameOthersBy(half: Half, table: TableBody): Texts {
  const headers = [...table.headers];
  const width = half.headers.length;
  for (let start = half.start % width; start < headers.length; start += width) {
    if (start === half.start || !continues(table, half, start)) continue;
    half.headers.slice(0, headers.length - start).forEach((header, offset) => {
      if (!isKnown(headers[start + offset] ?? '')) headers[start + offset] = header;
    });
  }
  return headers;
}

/** Whether goods begin at `start` as they do in the half: no header there tells otherwise, and most of the rows fit. */
function continues({ headers, rows }: TableBody, half: Half, start: number): boolean {
  const own = headers.slice(start, start + half.headers.length);
  const headOf = (offset: number): string => half.headers[offset] ?? '';
  const isOther = own.some((header, offset) => wordOf(header) && wordOf(header) !== wordOf(headOf(offset)));
  const alike = own.filter((header, offset) => wordOf(header) || isMisread(header, headOf(offset)));
  if (isOther || alike.length * 2 < own.filter(Boolean).length) return false;

  const columnsOf = (is: (header: string) => boolean): readonly number[] =>
    half.headers.flatMap((header, offset) => (is(header) ? start + offset : []));
  const names = columnsOf(isGoods);
  const figures = columnsOf(isFigureHeader);
  const isNamed = (row: Texts): boolean =>
    names.some((column) => isNamedLike(row[column] ?? '', row[column - start + half.start] ?? ''));
  const speaksAgainst = (row: Texts): boolean =>
    (names.some((column) => row[column] && !LINE_NUMBER.test(row[column])) && !isNamed(row)) ||
    figures.some((column) => row[column] && !isFigure(row[column]));
  const isGoodsLine = (row: Texts): boolean =>
    isNamed(row) &&
    !speaksAgainst(row) &&
    figures.filter((column) => isFigure(row[column])).length >= MIN_FIGURES;
  return rows.filter(isGoodsLine).length > rows.filter(speaksAgainst).length;
}

function isSame(header: string, other: string): boolean {
  return header === other || (wordOf(header) !== undefined && wordOf(header) === wordOf(other));
}

function isMisread(header: string, word: string): boolean {
  return header.length === word.length && Array.from(header).some((character) => word.includes(character));
}

/** Goods that have only a number stand beside others that have one as long. */
function isNamedLike(text: string, other: string): boolean {
  if (/^\d{3,}$/.test(text)) return /^\d+$/.test(other) && text.length === other.length;
  return /\p{L}/u.test(text) && extractPurchaseOcrQuantityAndUnit(text).quantity === null;
}

function isFigure(text = ''): boolean {
  return /\d/.test(text) && parsePurchaseOcrPrice(text).unitPrice !== undefined;
}

function isKnown(header: string): boolean {
  return wordOf(header) !== undefined || isPurchaseOcrHeaderWord(header);
}

/** Undefined for a header that is missing, misread or unknown, and for "NO.", which may number goods or lines. */
function wordOf(header: string): string | undefined {
  return matchPurchaseOcrSizeMatrixHeader(header) ?? kindOfPurchaseOcrHeader(header);
}

function isGoods(header: string): boolean {
  const word = wordOf(header);
  return word === undefined ? isPurchaseOcrHeaderWord(header) : PURCHASE_OCR_GOODS_HEADERS.includes(word);
}

function isFigureHeader(header: string): boolean {
  return PURCHASE_OCR_FIGURE_HEADERS.includes(wordOf(header) ?? '') || isPurchaseOcrSizeMatrixHeader(header);
}
