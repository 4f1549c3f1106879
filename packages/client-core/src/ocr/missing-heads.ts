import {
  extractPurchaseOcrQuantityAndUnit,
  isMatrixHeader,
  isPurchaseOcrHeaderWord,
  kindOfPurchaseOcrHeader,
  matchPurchaseOcrSizeMatrixHeader,
  PURCHASE_OCR_FIGURE_HEADERS,
  PURCHASE_OCR_GOODS_HEADERS,
  parsePurchaseOcrPrice,
} from '@marwinto/shared/ocr';
import type { TableBody } from './stacked-tables.ts';

type Texts = readonly string[];

/** Goods have at least a name, a quantity and a price. */
const MIN_WIDTH = 3;

/**
 * Takes the heads that are missing or misread in one half of a note from the other half, as many columns away as a half
 * is wide. Of several widths, the one counts that leaves the fewest columns without a head.
 */
export function completeHeaders(table: TableBody): Texts {
  const { headers, rows } = table;
  const filled = [...headers.keys()].filter((column) => rows.some((row) => row[column]));
  const countUnheaded = (names: Texts): number =>
    filled.filter((column) => !isKnown(names[column] ?? '')).length;
  const widths = Array.from({ length: Math.ceil(headers.length / 2) + 1 }, (_, width) => width);
  return widths
    .slice(MIN_WIDTH)
    .map((width) => repeatHeaders(table, width))
    .reduce((best, names) => (countUnheaded(names) < countUnheaded(best) ? names : best), headers);
}

/** The headers as they are unless they repeat at this width, and the texts without a head fit those of the others. */
function repeatHeaders({ headers, rows }: TableBody, width: number): Texts {
  const twins = headers.map((_, column) =>
    headers.findIndex((header, other) => (other - column) % width === 0 && isKnown(header)),
  );
  const twinOf = (texts: Texts, column: number): string => texts[twins[column] ?? -1] ?? '';
  const printed = [...headers.keys()].filter((column) => headers[column] && twins[column] !== column);
  const alike = printed.filter((column) => isAlike(headers[column] ?? '', twinOf(headers, column)));
  const isOther = printed.some((column) => isKnown(headers[column] ?? '') && !alike.includes(column));
  if (isOther || alike.length * 2 < printed.length) return headers;

  const names = headers.map((header, column) =>
    isKnown(header) ? header : twinOf(headers, column) || header,
  );
  const fitting = rows.flatMap((row) =>
    row.flatMap((text, column) =>
      text === '' || names[column] === headers[column]
        ? []
        : fits(text, names[column] ?? '', twinOf(row, column)),
    ),
  );
  return fitting.filter(Boolean).length * 2 > fitting.length ? names : headers;
}

/** Goods that have only a number stand beside others that have one as long. */
function fits(text: string, header: string, other: string): boolean {
  const word = wordOf(header) ?? '';
  if (PURCHASE_OCR_FIGURE_HEADERS.includes(word) || isMatrixHeader(header)) {
    return /\d/.test(text) && parsePurchaseOcrPrice(text).unitPrice !== undefined;
  }
  if (!PURCHASE_OCR_GOODS_HEADERS.includes(word)) return true;
  if (/^\d{3,}$/.test(text)) return /^\d+$/.test(other) && text.length === other.length;
  return /\p{L}/u.test(text) && extractPurchaseOcrQuantityAndUnit(text).quantity === null;
}

/** 货号 is 款号, and 敦号 may be. */
function isAlike(header: string, twin: string): boolean {
  if (header === twin || isKnown(header)) return header === twin || wordOf(header) === wordOf(twin);
  return header.length === twin.length && Array.from(header).some((character) => twin.includes(character));
}

function isKnown(header: string): boolean {
  return wordOf(header) !== undefined || isPurchaseOcrHeaderWord(header);
}

/** Undefined for a header that is missing, misread or unknown, and for "NO.", which may number goods or lines. */
export function wordOf(header: string): string | undefined {
  return matchPurchaseOcrSizeMatrixHeader(header) ?? kindOfPurchaseOcrHeader(header);
}
