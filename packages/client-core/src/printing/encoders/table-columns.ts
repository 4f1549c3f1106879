/*
 * Divides the columns of a table row among its cells by their flex, then corrects the result in
 * two passes. The first widens short texts that would wrap, the second gives a column to texts
 * left with none. Both passes only move columns between cells, so the total stays the same.
 */
import type { PrintTableCell } from '../commands.ts';
import { getTableCellDisplayWidth } from '../text-width.ts';

/** Two Chinese characters, such as the heading 数量, may take columns from their neighbours rather than wrap. */
const SHORT_HEADER_LABEL_MAX_DISPLAY_WIDTH = 4;

/** Shares the line among the cells. The last one gets the rest from rounding. */
export function allocateTableColumnWidths(
  cells: readonly PrintTableCell[],
  columns: number,
  bordered: boolean,
): number[] {
  // Three bordered cells have 4 dividers, which leaves 96 of 100 columns; without borders there
  // are 2 gaps.
  const separators = bordered ? cells.length + 1 : cells.length - 1;
  const content = Math.max(cells.length, columns - separators);
  const flexes = cells.map(({ flex }) => Math.max(0, flex));
  // If no cell has any flex, the 1 avoids a division by zero and the last cell gets the whole
  // content width.
  const total = flexes.reduce((sum, flex) => sum + flex, 0) || 1;
  const widths = flexes.map((flex) => Math.floor((content * flex) / total));
  const others = widths.slice(0, -1).reduce((sum, width) => sum + width, 0);
  // Flexes 2, 1 and 1 over 31 columns round down to 15, 7 and 7; the last cell then gets 31 - 22 =
  // 9.
  if (cells.length > 0) widths[cells.length - 1] = Math.max(0, content - others);
  enforceMinimumCellWidths(cells, widths);
  ensureNonEmptyCellsHaveWidth(cells, widths);
  return widths;
}

function enforceMinimumCellWidths(cells: readonly PrintTableCell[], widths: number[]): void {
  const needs = cells.map(minimumCellDisplayWidth);
  const slackOf = (index: number) => (widths[index] ?? 0) - (needs[index] ?? 0);
  for (const [index, need] of needs.entries()) {
    const deficit = -slackOf(index);
    if (deficit <= 0 || need > SHORT_HEADER_LABEL_MAX_DISPLAY_WIDTH) continue;
    const donor = indexOfLargest(cells.length, index, slackOf);
    // One donor must cover the whole deficit from what it has beyond its own text, or nothing
    // moves.
    if (donor !== null && slackOf(donor) >= deficit) move(widths, donor, index, deficit);
  }
}

function ensureNonEmptyCellsHaveWidth(cells: readonly PrintTableCell[], widths: number[]): void {
  for (const [index, { text }] of cells.entries()) {
    // A cell of width 0 would print as blank and lose its text. The donor keeps at least one
    // column.
    if (widths[index] !== 0 || text === '') continue;
    const donor = indexOfLargest(cells.length, index, (other) => (widths[other] ?? 0) - 1);
    if (donor !== null) move(widths, donor, index, 1);
  }
}

function minimumCellDisplayWidth({ text }: PrintTableCell): number {
  return text === '' ? 0 : getTableCellDisplayWidth(text);
}

/** The first of the largest positive measures, except that of one cell. */
function indexOfLargest(count: number, except: number, measure: (index: number) => number): number | null {
  let largest: number | null = null;
  for (let index = 0; index < count; index++) {
    if (index !== except && measure(index) > (largest === null ? 0 : measure(largest))) largest = index;
  }
  return largest;
}

function move(widths: number[], from: number, to: number, columns: number): void {
  widths[from] = (widths[from] ?? 0) - columns;
  widths[to] = (widths[to] ?? 0) + columns;
}
