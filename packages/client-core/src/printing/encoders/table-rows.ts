import type { PrintAlign, PrintTableCell, TableRowVariant } from '../commands.ts';
import { getDisplayWidth, truncate } from '../text-width.ts';
import { allocateTableColumnWidths } from './table-columns.ts';

const MONEY_TEXT = /^([￥¥]-?[\d,]+)\.(\d+)$/;
const SOFT_BREAKS = [' ', ',', '，'];

/** The printed lines of a row, each as one text per cell, padded to its column. */
export function renderTableRowCells(cells: readonly PrintTableCell[], widths: readonly number[]): string[][] {
  const segments = cells.map(({ text }, index) =>
    text.split('\n').flatMap((line) => wrapCellLine(line, widths[index] ?? 0)),
  );
  const height = Math.max(1, ...segments.map(({ length }) => length));
  return Array.from({ length: height }, (_, line) =>
    cells.map(({ align }, index) =>
      padSegmentForCell(segments[index]?.[line] ?? '', widths[index] ?? 0, align),
    ),
  );
}

/** The printed lines of a row, with the dividers between its cells. */
export function renderTableRowLines(
  cells: readonly PrintTableCell[],
  variant: TableRowVariant | undefined,
  columns: number,
): string[] {
  const bordered = variant === 'bordered' || variant === 'bit-image-grid';
  const lines = renderTableRowCells(cells, allocateTableColumnWidths(cells, columns, bordered));
  return lines.map((texts) => (bordered ? `|${texts.join('|')}|` : texts.join(' ')));
}

/** Wraps without ever leaving out a character; only the space or comma at which a line ends may go. */
export function wrapCellLine(text: string, width: number): string[] {
  if (width <= 0) return [''];
  const lines: string[] = [];
  let rest = text;
  while (getDisplayWidth(rest) > width) {
    const [line, next] = splitMoneyAtDecimal(rest, width) ?? splitAtSoftBreak(rest, truncate(rest, width));
    lines.push(line);
    rest = next;
  }
  if (rest !== '' || lines.length === 0) lines.push(rest);
  return lines;
}

type Split = readonly [line: string, rest: string];

function splitMoneyAtDecimal(text: string, width: number): Split | null {
  const [, whole, decimals] = MONEY_TEXT.exec(text) ?? [];
  if (whole === undefined || decimals === undefined) return null;
  const wholeWidth = getDisplayWidth(whole);
  if (wholeWidth + 1 <= width) return [`${whole}.`, decimals];
  return wholeWidth <= width ? [whole, `.${decimals}`] : null;
}

function splitAtSoftBreak(remaining: string, hardChunk: string): Split {
  // A wide character in a column for a narrow one gets a line of its own, beyond the edge.
  const chunk = hardChunk || String.fromCodePoint(remaining.codePointAt(0) ?? 0);
  const rest = remaining.slice(chunk.length);
  if (hardChunk && SOFT_BREAKS.includes(rest.charAt(0))) return [chunk, rest.slice(1).trimStart()];
  const comma = Math.max(chunk.lastIndexOf(','), chunk.lastIndexOf('，')) + 1;
  const end = Math.max(chunk.lastIndexOf(' '), comma);
  const line = chunk.slice(0, end).trimEnd();
  return end > 0 && line !== '' ? [line, remaining.slice(end).trimStart()] : [chunk, rest];
}

function padSegmentForCell(segment: string, width: number, align: PrintAlign | undefined): string {
  const padding = ' '.repeat(Math.max(0, width - getDisplayWidth(segment)));
  return align === 'right' ? padding + segment : segment + padding;
}
