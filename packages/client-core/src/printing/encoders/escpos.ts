/*
 * Turns print commands into the byte stream of an ESC/POS printer, and lends its alignment and
 * line feed bytes to the dot-matrix encoder. After a reset the collapsed commands are walked in
 * order and append to one shared PrinterBytes. Texts and table rows switch their own modes off
 * again, so the next command starts from plain, left-aligned print. Barcodes and QR codes are
 * encoded inside a guard that logs a failure and lets the ticket go on.
 */
import { getLineWidth } from '@marwinto/shared/vocabulary';
import { createLogger } from '../../diagnostics/index.ts';
import type { PrintAlign, PrintCommand, TextCommand } from '../commands.ts';
import { encodeBarcode } from './barcode.ts';
import { PrinterBytes } from './bytes.ts';
import {
  clampQrModuleScale,
  encodeQrRaster,
  encodeQrRasterRow,
  paperWidthDots,
  type QrRaster,
  type QrRasterOptions,
} from './qr-raster.ts';
import { collapseAdjacentLines } from './separator-lines.ts';
import { renderTableRowLines } from './table-rows.ts';

const INIT_PRINTER = [0x1b, 0x40];
export const ALIGN: Readonly<Record<PrintAlign, readonly number[]>> = {
  left: [0x1b, 0x61, 0],
  center: [0x1b, 0x61, 1],
  right: [0x1b, 0x61, 2],
};
/**
 * On and off are one command with an argument here, whereas the dot-matrix encoder has a separate
 * command for each.
 */
const BOLD_ON = [0x1b, 0x45, 1];
const BOLD_OFF = [0x1b, 0x45, 0];
/** Feeds the paper to the knife first. */
const CUT_PAPER = [0x1d, 0x56, 0x41, 0x10];
export const LINE_FEED = 0x0a;
const ESC_POS_FONT_A_CELL_DOTS = 12;

const logger = createLogger('ReceiptEncoder');

export interface EscPosOptions {
  readonly paperSize: string;
  readonly textEncoding?: string;
}

/** The bytes of a ticket for a thermal printer. What can't be printed is left out, so that the rest of it comes. */
export function encodeCommands(
  commands: readonly PrintCommand[],
  { paperSize, textEncoding }: EscPosOptions,
): Uint8Array {
  const columns = getLineWidth(paperSize);
  const bytes = new PrinterBytes(textEncoding).add(INIT_PRINTER);
  // The content width makes a pair of codes line up with the text: 32 columns of 12 dots are 384
  // dots. A single code is centred on the paper width instead.
  const qrOptions = (size: number | undefined): QrRasterOptions => ({
    moduleScale: clampQrModuleScale(size),
    paperDots: paperWidthDots(paperSize),
    contentDots: columns * ESC_POS_FONT_A_CELL_DOTS,
  });

  for (const command of collapseAdjacentLines(commands)) {
    switch (command.type) {
      case 'text':
        appendText(bytes, command);
        break;
      case 'line':
        // The solid flag of a line has no effect here; the rule is made of characters.
        bytes.text(`${(command.char ?? '-').repeat(columns)}\n`);
        break;
      case 'feed':
        // A missing count feeds one line. A negative one is raised to 0, because Array throws on a
        // negative length.
        bytes.add(Array<number>(Math.max(0, command.lines ?? 1)).fill(LINE_FEED));
        break;
      case 'cut':
        bytes.add(CUT_PAPER);
        break;
      case 'barcode':
        appendIfPossible(bytes, 'Barcode generation failed', () =>
          encodeBarcode(command.data, command.barcodeType),
        );
        break;
      case 'qrcode':
        appendIfPossible(bytes, 'QR code generation failed', () =>
          rasterLine(encodeQrRaster(command.data, qrOptions(command.size))),
        );
        break;
      case 'qrcode-row':
        appendIfPossible(bytes, 'QR row generation failed', () =>
          rasterLine(encodeQrRasterRow(command.left, command.right, qrOptions(command.size))),
        );
        break;
      case 'raw':
        bytes.add(command.bytes);
        break;
      case 'table-row':
        bytes.add(ALIGN.left, command.bold ? BOLD_ON : []);
        // A cell that wraps gives the row several lines. Bold is switched off only after the loop,
        // so it covers all of them.
        for (const line of renderTableRowLines(command.cells, command.variant, columns)) {
          bytes.text(`${line}\n`);
        }
        bytes.add(command.bold ? BOLD_OFF : []);
        break;
      case 'image':
        logger.warn('Image printing not yet implemented');
    }
  }
  return bytes.finish();
}

function appendText(bytes: PrinterBytes, command: TextCommand): void {
  const { content, align = 'left', bold = false, width = 1, height = 1 } = command;
  const isEnlarged = width > 1 || height > 1;
  bytes.add(ALIGN[align], bold ? BOLD_ON : [], isEnlarged ? getTextSizeCommand(width, height) : []);
  bytes.text(content);
  bytes.add(
    bold ? BOLD_OFF : [],
    isEnlarged ? getTextSizeCommand(1, 1) : [],
    align === 'left' ? [] : ALIGN.left,
  );
}

/**
 * The width goes in the upper four bits and the height in the lower four, each less one: width 2
 * and height 3 give 0x12, and 1 by 1 gives 0, the normal size. The command knows factors from 1 to
 * 8.
 */
function getTextSizeCommand(width: number, height: number): number[] {
  return [0x1d, 0x21, ((width - 1) << 4) | (height - 1)];
}

/** The rows of the picture hold its margin, so it starts at the left edge. */
function rasterLine({ bytes }: QrRaster): number[] {
  return [...ALIGN.left, ...bytes];
}

/**
 * The callback finishes before anything is added, so an encoder that throws, as the QR one does on
 * an empty payload, leaves no partial command in the stream.
 */
function appendIfPossible(bytes: PrinterBytes, failure: string, encode: () => readonly number[]): void {
  try {
    bytes.add(encode());
  } catch (error) {
    logger.warn(failure, error);
  }
}
