import {
  isMatrixHeader,
  type OcrTableCell,
  PURCHASE_OCR_AMOUNT_HEADERS,
  repeatsTextAbove,
  resolvePurchaseOcrColumns,
} from '@marwinto/shared/ocr';
import { isDigitPlace } from './amount-digits.ts';
import type { TableBody } from './stacked-tables.ts';

type Texts = readonly string[];

const DOTS = /^[.。…⋯\s]+$/;

/**
 * Copies the text of a merged cell, or the one that a mark such as 〃 repeats, into every row: style, colour and price.
 * An amount of several rows says nothing of each, and a quantity only that somebody has to divide it.
 */
export function repeatMergedTexts(
  { headers, rows }: TableBody,
  firstRowIndex: number,
  cells: readonly OcrTableCell[],
): TableBody {
  const meanings = resolvePurchaseOcrColumns(headers, rows);
  const isFilledIn = rows.map((row) => row.some(Boolean));
  const filled = rows.map((row) => headers.map((_, column) => row[column] ?? ''));
  for (const { startRow, endRow, startCol, text } of cells) {
    const meaning = meanings[startCol];
    if (startRow < firstRowIndex || endRow === startRow || !meaning || text.trim() === '') continue;
    const covered = filled.filter((_, index) => {
      const row = firstRowIndex + index;
      return isFilledIn[index] && startRow <= row && row <= endRow;
    });
    if (covered.length < 2) continue;
    const shared = shareText(text.trim(), meaning, headers[startCol] ?? '');
    for (const row of covered) row[startCol] = shared;
  }
  const isCount = (column: number): boolean => countsGoods(meanings[column], headers[column]);
  return { headers, rows: repeatMarkedTexts(filled, isCount) };
}

function shareText(text: string, meaning: string, header: string): string {
  if (PURCHASE_OCR_AMOUNT_HEADERS.includes(meaning) || isDigitPlace(header.slice(-1))) return '';
  return countsGoods(meaning, header) ? `共${text}` : text;
}

function countsGoods(meaning: string | undefined, header = ''): boolean {
  return meaning === '数量' || isMatrixHeader(header);
}

/** A mark below a stroke stays a mark, for somebody to read, and so do dots for a quantity: they may stand for none. */
function repeatMarkedTexts(rows: readonly Texts[], isCount: (column: number) => boolean): readonly Texts[] {
  const above: string[] = [];
  return rows.map((row) =>
    row.map((text, column) => {
      if (text === '' || (DOTS.test(text) && isCount(column))) return text;
      const repeated = above[column];
      if (repeatsTextAbove(text, repeated)) return repeated && /[\p{L}\d]/u.test(repeated) ? repeated : text;
      above[column] = text;
      return text;
    }),
  );
}
