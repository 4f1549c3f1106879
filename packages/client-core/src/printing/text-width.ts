/*
 * Measures, cuts, pads and wraps text in printer columns, and formats money, dates and debt
 * figures for tickets. The layout functions rest on the width of a character after its
 * replacement, so they agree with what is printed and not with the length of the string. Cutting
 * is done in one place, which padding, centring, wrapping and two-column lines all use.
 */
import { formatCurrencyCompact } from '@marwinto/shared/money';
import { getNormalizedCharWidth } from './printable-characters.ts';

/** The columns of a ticket on 58 mm paper. */
export const LINE_WIDTH = 32;
export const FOOTER_WRAP_BREAK_CHARS: readonly string[] = [',', '，', ';', '；', ' ', '\t'];

/** Printer columns: Chinese characters take two. */
export function getDisplayWidth(text: string): number {
  // Iterates by code point, so an emoji made of two string units is measured once.
  let width = 0;
  for (const char of text) width += getNormalizedCharWidth(char);
  return width;
}

/** The width of the widest line. */
export function getTableCellDisplayWidth(text: string): number {
  // Splitting first matters because a line break itself measures one column. An empty text still
  // yields one empty line, so the result is 0 and not -Infinity.
  return Math.max(...text.split('\n').map(getDisplayWidth));
}

/** The longest beginning that fits. */
export function truncate(text: string, maxWidth: number): string {
  // Width counts columns while end counts string units. Moving end by whole characters keeps the
  // slice from splitting a surrogate pair.
  let width = 0;
  let end = 0;
  for (const char of text) {
    width += getNormalizedCharWidth(char);
    if (width > maxWidth) return text.slice(0, end);
    end += char.length;
  }
  return text;
}

/**
 * Text that is too wide is cut instead, and may end one column short when a two-column character
 * straddles the edge.
 */
export function padRight(text: string, width: number): string {
  const gap = width - getDisplayWidth(text);
  return gap > 0 ? text + ' '.repeat(gap) : truncate(text, width);
}

/**
 * Overlong text loses its end, not its beginning, although the padding goes on the left.
 */
export function padLeft(text: string, width: number): string {
  const gap = width - getDisplayWidth(text);
  return gap > 0 ? ' '.repeat(gap) + text : truncate(text, width);
}

export function centerText(text: string, width = LINE_WIDTH): string {
  const gap = width - getDisplayWidth(text);
  if (gap <= 0) return truncate(text, width);
  // An odd gap puts the extra column on the right: a gap of 5 becomes 2 before and 3 after.
  const before = Math.floor(gap / 2);
  return ' '.repeat(before) + text + ' '.repeat(gap - before);
}

export function wrapTextToLineWidth(text: string, lineWidth: number): string[] {
  return wrap(text, lineWidth, (piece) => piece.length);
}

/** Wraps after a separator where there is one, so that no bill number is cut in two. */
export function wrapFooterText(text: string, lineWidth: number): string[] {
  return wrap(text, lineWidth, findFooterWrapBreakIndex);
}

/**
 * Cuts off the longest piece that fits and lets lengthOfLine decide how much of it becomes the
 * line. That callback must return at least 1, or the loop wouldn't end. Empty paragraphs produce
 * no line.
 */
function wrap(text: string, lineWidth: number, lengthOfLine: (piece: string) => number): string[] {
  const lines: string[] = [];
  for (const paragraph of text.split(/\r\n|\n|\r/)) {
    let rest = paragraph;
    while (rest !== '') {
      const piece = truncate(rest, lineWidth);
      // Not even one character fits.
      if (piece === '') break;
      // A remainder that fits is taken whole; otherwise a footer such as 'a, b' would be split at
      // its separator for no reason.
      const length = piece === rest ? rest.length : lengthOfLine(piece);
      lines.push(rest.slice(0, length));
      rest = rest.slice(length);
    }
  }
  return lines;
}

/**
 * The separator stays at the end of its line. With none in the piece the maximum is -1, and the
 * text is cut at the edge.
 */
function findFooterWrapBreakIndex(piece: string): number {
  const last = Math.max(...FOOTER_WRAP_BREAK_CHARS.map((char) => piece.lastIndexOf(char)));
  return last < 0 ? piece.length : last + 1;
}

/**
 * The right text is kept whole and the left one is cut, with at least one space between them.
 */
export function formatTwoColumn(left: string, right: string, width = LINE_WIDTH): string {
  const rightWidth = getDisplayWidth(right);
  const cut = truncate(left, width - rightWidth - 1);
  return cut + ' '.repeat(Math.max(1, width - getDisplayWidth(cut) - rightWidth)) + right;
}

/**
 * Counts characters and not columns, so the rule matches the width when the character takes one
 * column.
 */
export function separatorLine(char = '-', width = LINE_WIDTH): string {
  return char.repeat(width);
}

/** The half-width yen sign isn't in the printers' fonts. */
export function formatMoney(amount: number, inCents = false): string {
  return formatCurrencyCompact(inCents ? amount / 100 : amount).replace(/^¥/, '￥');
}

const DAY = { year: 'numeric', month: '2-digit', day: '2-digit' } as const;
/**
 * Formatters are built once and reused for each date. With no time zone given they use that of the
 * machine.
 */
const dayFormat = new Intl.DateTimeFormat('zh-CN', DAY);
const timeFormat = new Intl.DateTimeFormat('zh-CN', { hour: '2-digit', minute: '2-digit', hourCycle: 'h23' });

export function formatDate(date: Date | number | string, includeTime = true): string {
  const moment = new Date(date);
  const day = dayFormat.format(moment);
  return includeTime ? `${day} ${timeFormat.format(moment)}` : day;
}

/** A figure of the customer's debt when the bill was written. An unreadable one counts as none. */
export function debtSnapshotAmount(value: unknown): number {
  // null and undefined become 0 and '12.5' becomes 12.5, while text such as 'many' and infinite
  // values fall back to 0.
  const amount = Number(value ?? 0);
  return Number.isFinite(amount) ? amount : 0;
}

/**
 * Negative amounts count as well as positive ones; with no amounts the answer is false.
 */
export function hasSignedDebtSnapshot(...amounts: readonly unknown[]): boolean {
  return amounts.some((amount) => debtSnapshotAmount(amount) !== 0);
}
