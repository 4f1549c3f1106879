import {
  isPurchaseOcrSizeMatrixHeader,
  type OcrTableCell,
  PURCHASE_OCR_AMOUNT_HEADERS,
  repeatsTextAbove,
  resolvePurchaseOcrColumns,
} from '@marwinto/shared/ocr';
import { isDigitPlace } from './amount-digits.ts';

type Texts = readonly string[];

/**
 * Gives every row what a cell says that is merged over several, or a mark such as 〃: their style, colour and price.
 * An amount of several rows says nothing of each, and a quantity only that somebody has to divide it.
 */
export function repeatMergedTexts(
  rows: readonly Texts[],
  firstRowIndex: number,
  cells: readonly OcrTableCell[],
  headers: Texts,
): readonly Texts[] {
  const meanings = resolvePurchaseOcrColumns(headers, undefined, rows);
  const filled = rows.map((row) => [...row]);
  const isFilledIn = rows.map((row) => row.some(Boolean));
  for (const { startRow, endRow, startCol, text } of cells) {
    const meaning = meanings[startCol];
    if (startRow < firstRowIndex || endRow === startRow || !meaning || text.trim() === '') continue;
    const covered = Array.from(
      { length: endRow - startRow + 1 },
      (_, offset) => startRow - firstRowIndex + offset,
    );
    const goods = covered.filter((row) => isFilledIn[row]);
    if (goods.length < 2) continue;
    const shared = shareText(text.trim(), meaning, headers[startCol] ?? '');
    for (const row of goods) setText(filled[row], startCol, shared);
  }
  return repeatMarkedTexts(filled);
}

function shareText(text: string, meaning: string, header: string): string {
  if (PURCHASE_OCR_AMOUNT_HEADERS.includes(meaning) || isDigitPlace(header.slice(-1))) return '';
  return meaning === '数量' || isPurchaseOcrSizeMatrixHeader(header) ? `共${text}` : text;
}

function setText(row: string[] | undefined, column: number, text: string): void {
  if (!row) return;
  while (row.length < column) row.push('');
  row[column] = text;
}

/** A mark below a stroke stays a mark, for somebody to read. */
function repeatMarkedTexts(rows: readonly Texts[]): readonly Texts[] {
  const above: string[] = [];
  return rows.map((row) =>
    row.map((text, column) => {
      if (text === '') return '';
      const repeated = above[column];
      if (repeatsTextAbove(text, repeated)) return repeated && /[\p{L}\d]/u.test(repeated) ? repeated : text;
      above[column] = text;
      return text;
    }),
  );
}
