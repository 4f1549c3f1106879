import type { PrintCommand, PrintTableCell, TableRowVariant } from './commands.ts';
import { renderTableRowLines } from './encoders/table-rows.ts';
import { getDisplayWidth, LINE_WIDTH, padLeft, padRight, separatorLine } from './text-width.ts';

/** The ticket as text: its preview, and what the system's print queue prints. */
export function renderPrintCommandsToText(commands: readonly PrintCommand[], lineWidth = LINE_WIDTH): string {
  const lines = commands.flatMap((command) => linesOf(command, lineWidth));
  while (lines.at(-1) === '') lines.pop();
  return lines.join('\n');
}

function linesOf(command: PrintCommand, lineWidth: number): string[] {
  switch (command.type) {
    case 'text': {
      const lines = command.content.replace(/\n$/, '').split('\n');
      return command.align === 'center' ? lines.map((line) => line.trim()) : lines;
    }
    case 'line':
      return [separatorLine(command.char, lineWidth)];
    case 'feed':
      return Array<string>(Math.max(1, command.lines ?? 1)).fill('');
    case 'table-row':
      return renderTableRow(command.cells, lineWidth, command.variant);
    case 'barcode':
      return [command.data];
    default:
      return [];
  }
}

/** A row that fits into its columns takes one line, any other as many as it needs: no figure is ever cut. */
export function renderTableRow(
  cells: readonly PrintTableCell[],
  lineWidth: number,
  variant?: TableRowVariant,
): string[] {
  if (cells.length === 0) return [''];
  const isCounted = variant === 'spaced' || variant === 'bit-image-grid';
  const separator = variant === 'bit-image-grid' ? ' | ' : ' ';
  const total = cells.reduce((sum, { flex }) => sum + Math.max(1, flex), 0);
  const widths = cells.map(({ flex }) =>
    Math.max(1, isCounted ? Math.round(flex) : Math.floor((Math.max(1, flex) / total) * lineWidth)),
  );
  const width = widths.reduce((sum, column) => sum + column, separator.length * (cells.length - 1));
  const fits =
    (variant === 'bit-image-grid' || width <= lineWidth) &&
    cells.every(({ text }, index) => !text.includes('\n') && getDisplayWidth(text) <= (widths[index] ?? 0));
  if (!fits) return renderTableRowLines(cells, variant, lineWidth);
  const texts = cells.map(({ text, align }, index) =>
    (align === 'right' ? padLeft : padRight)(text, widths[index] ?? 0),
  );
  return [texts.join(separator)];
}
