/*
 * Turns print commands into the byte stream of an ESC/P-K printer. A setup block goes out first,
 * then the collapsed commands are walked in order and append to one shared PrinterBytes. Modes
 * stay on in the printer until switched off, so a text or table row ends by undoing the modes it
 * set. A line is the only command that looks at its neighbours: beside a grid row it is drawn as
 * part of that grid.
 */
import { createLogger } from '../../diagnostics/index.ts';
import type { PrintCommand, TableRowCommand, TextCommand } from '../commands.ts';
import { PrinterBytes } from './bytes.ts';
import { appendBitImageRule, appendGridRow, appendGridRule } from './escp2-grid.ts';
import { ALIGN, LINE_FEED } from './escpos.ts';
import { collapseAdjacentLines } from './separator-lines.ts';
import { renderTableRowLines } from './table-rows.ts';

const INIT_PRINTER = [0x1b, 0x40];
const ENTER_CHINESE_MODE = [0x1c, 0x26];
const LINE_SPACING_1_6 = [0x1b, 0x32];
const CANCEL_BOTTOM_MARGIN = [0x1b, 0x4f];
const BOLD_ON = [0x1b, 0x45];
const BOLD_OFF = [0x1b, 0x46];
/** These commands take 1 to switch on and 0 to switch off. */
const DOUBLE_WIDTH = [0x1b, 0x57];
const DOUBLE_HEIGHT = [0x1b, 0x77];
/** Chinese characters ignore the two above, and only know both at once. */
const QUADRUPLE_SIZE = [0x1c, 0x57];
const FORM_FEED = 0x0c;

const logger = createLogger('EscP2Encoder');

export interface EscP2Options {
  readonly columns: number;
  readonly leftMarginColumns?: number;
  /** Lines of 1/6 inch. */
  readonly pageLines: number;
  readonly textEncoding?: string;
  readonly quality?: 'lq' | 'draft';
}

/** The bytes of a ticket for a dot-matrix printer. QR codes, barcodes and images are left out. */
export function encodeEscP2Commands(commands: readonly PrintCommand[], options: EscP2Options): Uint8Array {
  const { columns, leftMarginColumns = 0, pageLines, textEncoding, quality = 'lq' } = options;
  // The reset has to come first, as it would undo the settings after it. The printer counts the
  // page length in the line spacing then in force, so 1/6 inch must be set before it: 33 lines
  // make 5.5 inches.
  const bytes = new PrinterBytes(textEncoding).add(
    INIT_PRINTER,
    ENTER_CHINESE_MODE,
    LINE_SPACING_1_6,
    [0x1b, 0x43, pageLines],
    CANCEL_BOTTOM_MARGIN,
    [0x1b, 0x78, quality === 'lq' ? 1 : 0],
    leftMarginColumns > 0 ? [0x1b, 0x6c, leftMarginColumns] : [],
  );
  // Neighbours are looked up in this list and not in the commands passed in, where a rule could
  // stand next to one that is merged away.
  const collapsed = collapseAdjacentLines(commands);
  for (const [index, command] of collapsed.entries()) {
    switch (command.type) {
      case 'text':
        appendText(bytes, command);
        break;
      case 'line': {
        // An index before the start or past the end gives undefined, and so null: a line at either
        // end of the ticket has no row on that side.
        const previous = gridCellsOf(collapsed[index - 1]);
        const next = gridCellsOf(collapsed[index + 1]);
        if (previous || next) appendGridRule(bytes, columns, previous, next);
        else if (command.solid) {
          appendBitImageRule(bytes, columns);
          bytes.add(LINE_FEED);
        } else bytes.text(`${(command.char ?? '-').repeat(columns)}\n`);
        break;
      }
      case 'feed':
        bytes.add(Array<number>(Math.max(0, command.lines ?? 1)).fill(LINE_FEED));
        break;
      case 'cut':
        bytes.add(FORM_FEED);
        break;
      case 'raw':
        bytes.add(command.bytes);
        break;
      case 'table-row':
        bytes.add(ALIGN.left, command.bold ? BOLD_ON : []);
        if (command.variant === 'bit-image-grid') appendGridRow(bytes, command.cells, columns);
        else appendTextRow(bytes, command, columns);
        bytes.add(command.bold ? BOLD_OFF : []);
        break;
      default:
        logger.warn(`Skipping unsupported ESC/P-K command type: ${command.type}`);
    }
  }
  return bytes.finish();
}

/**
 * Rows of other variants, bordered ones too, give null, so that a line beside them stays a plain
 * rule.
 */
function gridCellsOf(command: PrintCommand | undefined): TableRowCommand['cells'] | null {
  return command?.type === 'table-row' && command.variant === 'bit-image-grid' ? command.cells : null;
}

function appendText(bytes: PrinterBytes, command: TextCommand): void {
  const { content, align = 'left', bold = false, width = 1, height = 1 } = command;
  // The size commands are mere switches, so a width of 3 prints the same as a width of 2.
  const isWide = width > 1;
  const isHigh = height > 1;
  bytes.add(
    ALIGN[align],
    bold ? BOLD_ON : [],
    isWide ? [...DOUBLE_WIDTH, 1] : [],
    isHigh ? [...DOUBLE_HEIGHT, 1] : [],
    isWide && isHigh ? [...QUADRUPLE_SIZE, 1] : [],
  );
  bytes.text(content);
  bytes.add(
    isWide && isHigh ? [...QUADRUPLE_SIZE, 0] : [],
    isWide ? [...DOUBLE_WIDTH, 0] : [],
    isHigh ? [...DOUBLE_HEIGHT, 0] : [],
  );
  bytes.add(bold ? BOLD_OFF : [], align === 'left' ? [] : ALIGN.left);
}

function appendTextRow(bytes: PrinterBytes, command: TableRowCommand, columns: number): void {
  for (const line of renderTableRowLines(command.cells, command.variant, columns)) {
    // The group in the pattern makes split keep the underscores: 'a____b' gives 'a', '____' and
    // 'b'. The run of four becomes a rule of 4 * 9 = 36 dots, as wide as the characters it
    // replaces, so the text after it keeps its column.
    const parts = command.solidUnderscores ? line.split(/(_+)/) : [line];
    for (const part of parts) {
      if (command.solidUnderscores && part.startsWith('_')) appendBitImageRule(bytes, part.length);
      else bytes.text(part);
    }
    bytes.add(LINE_FEED);
  }
}
