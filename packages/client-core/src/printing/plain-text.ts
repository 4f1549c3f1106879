import type { PrintCommand, PrintTableCell, TableRowVariant } from './commands.ts';
import { renderTableRowCells, renderTableRowLines } from './encoders/table-rows.ts';
import { dropControlCharacters } from './printable-characters.ts';
import { getDisplayWidth, LINE_WIDTH, separatorLine } from './text-width.ts';

/** The ticket as text: its preview, and what the system's print queue prints. */
export function renderPrintCommandsToText(commands: readonly PrintCommand[], lineWidth = LINE_WIDTH): string {
  const lines = commands.flatMap((command, index) => linesOf(command, lineWidth, commands[index - 1]));
  while (lines.at(-1) === '') lines.pop();
  return dropControlCharacters(lines.join('\n'));
}

function linesOf(command: PrintCommand, lineWidth: number, previous: PrintCommand | undefined): string[] {
  switch (command.type) {
    case 'text': {
      if (isIndent(command)) return [];
      const lines = command.content.replace(/\n$/, '').split('\n');
      const isCentred = command.align === 'center' || isIndent(previous);
      return isCentred ? lines.map((line) => centreLine(line.trim(), lineWidth)) : lines;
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

/** Blanks that centre the text after them, for printers that can't. */
function isIndent(command: PrintCommand | undefined): boolean {
  return command?.type === 'text' && /^ +$/.test(command.content);
}

function centreLine(text: string, lineWidth: number): string {
  const gap = lineWidth - getDisplayWidth(text);
  return ' '.repeat(Math.max(0, Math.floor(gap / 2))) + text;
}

/** A row takes as many lines as its longest cell needs: no figure is ever cut. */
export function renderTableRow(
  cells: readonly PrintTableCell[],
  lineWidth: number,
  variant?: TableRowVariant,
): string[] {
  if (cells.length === 0) return [''];
  const isGrid = variant === 'bit-image-grid';
  const separator = isGrid ? ' | ' : ' ';
  const total = cells.reduce((sum, { flex }) => sum + Math.max(1, flex), 0);
  const widths = cells.map(({ flex }) =>
    Math.max(
      1,
      isGrid || variant === 'spaced' ? Math.round(flex) : Math.floor((Math.max(1, flex) / total) * lineWidth),
    ),
  );
  const width = widths.reduce((sum, column) => sum + column, separator.length * (cells.length - 1));
  const lines = renderTableRowCells(cells, widths);
  // Shares of the line, and columns that are too narrow, are spread over all of it.
  const fits = isGrid || (width <= lineWidth && lines.length === 1);
  return fits ? lines.map((texts) => texts.join(separator)) : renderTableRowLines(cells, variant, lineWidth);
}
