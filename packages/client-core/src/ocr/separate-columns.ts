import {
  meaningOfPurchaseOcrHeader,
  type OcrTableCell,
  resolvePurchaseOcrAllowedTableHeader,
  splitPurchaseOcrCompoundHeader,
} from '@marwinto/shared/ocr';
import { findDigitColumns } from './amount-digits.ts';
import type { TableBody } from './stacked-tables.ts';

type Texts = readonly string[];

interface SourceColumn {
  readonly header: string;
  readonly read: (row: Texts) => string;
}

const NAME_HEADERS = ['名称', '商品'];
const STYLE_HEADERS = ['款号', '货号'];

/** One column for each header, however many the paper has for it. */
export function separateColumns(
  { headers, rows }: TableBody,
  headerCells: readonly OcrTableCell[],
): TableBody {
  const columns: SourceColumn[] = [];
  for (let column = 0; column < headers.length; ) {
    const digits = findDigitColumns(headers, column);
    const width = digits?.width ?? widthOfHeader(headers, column, headerCells);
    columns.push(...(digits ? [digits] : readHeader(headers[column] ?? '', column, width)));
    column += width;
  }
  return {
    headers: columns.map(({ header }) => header),
    rows: rows.map((row) => columns.map(({ read }) => read(row))),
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

/** "单价/金额" and "货号品名" across two columns name one each; 商品名称 is one word. */
function splitMergedHeader(header: string): readonly [string, string] | undefined {
  if (resolvePurchaseOcrAllowedTableHeader(header) !== undefined) return undefined;
  return Array.from(
    header,
    (_, cut) => [header.slice(0, cut), header.slice(cut).replace(/^[/／、及和]/, '')] as const,
  ).find(([first, second]) => {
    const meanings = [meaningOfPurchaseOcrHeader(first), meaningOfPurchaseOcrHeader(second)];
    return !meanings.includes(undefined) && meanings[0] !== meanings[1];
  });
}

/** A name goes on in the next column, and a unit stands behind its figure; a second figure is another matter. */
function joinTexts([text = '', ...others]: Texts): string {
  const isFigure = /^[¥￥]?\d[\d.,]*$/.test(text);
  return [text, ...others.filter((other) => !isFigure || !/\d/.test(other))].filter(Boolean).join(' ');
}

/** Only a name has blanks of its own, and a text without a letter or digit is no style number. */
function divideText(text: string, firstHeader: string): readonly [string, string] {
  if (STYLE_HEADERS.includes(firstHeader) && !/[A-Za-z0-9]/.test(text)) return ['', text];
  const blank = text.search(NAME_HEADERS.includes(firstHeader) ? /\s\S*$/ : /\s/);
  return blank === -1 ? [text, ''] : [text.slice(0, blank), text.slice(blank).trim()];
}
