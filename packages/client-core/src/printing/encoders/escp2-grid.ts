import type { PrintTableCell } from '../commands.ts';
import type { PrinterBytes } from './bytes.ts';
import { allocateTableColumnWidths } from './table-columns.ts';
import { renderTableRowCells } from './table-rows.ts';

export const BIT_IMAGE_DOTS_PER_TEXT_COLUMN = 9;
const BIT_IMAGE_24_PIN = [0x1b, 0x2a, 0x21];
const BIT_IMAGE_120_DPI = [0x1b, 0x2a, 0x01];
/** Line feeds of 24/180 and of 6/180 inch: together one line of 1/6 inch. */
const GRID_BAND_FEED = [0x1b, 0x33, 0x18, 0x0a];
const GRID_ROW_END = [0x1b, 0x33, 0x06, 0x0a, 0x1b, 0x32];

/** The pins of a column, the top one in the highest of 24 bits. */
const ALL_PINS = 0xffffff;
const TOP_SIX_PINS = 0xfc0000;
const INNER_DIVIDER_DOT = 4;
const RIGHT_EDGE_DOT = 8;
/** One pin of eight, the fourth from the top. */
const RULE_DOT_MASK = 0x10;

type Cells = readonly PrintTableCell[];

/** The dividers of a band, each one character wide, so that the texts stay in their columns. */
interface Dividers {
  readonly first: Uint8Array;
  readonly inner: Uint8Array;
  readonly last: Uint8Array;
}

const TEXT_DIVIDERS = dividersWith(ALL_PINS);
const CONTINUED_DIVIDERS = dividersWith(TOP_SIX_PINS);

/** A row between drawn dividers, which run on without a gap from line to line. */
export function appendGridRow(bytes: PrinterBytes, cells: Cells, columns: number): void {
  const widths = allocateTableColumnWidths(cells, columns, true);
  for (const texts of renderTableRowCells(cells, widths)) {
    appendGridBand(bytes, widths, TEXT_DIVIDERS, texts);
    bytes.add(GRID_BAND_FEED);
    appendContinuation(bytes, widths);
  }
}

/** The rule above, between or below grid rows, joined to their dividers. */
export function appendGridRule(
  bytes: PrinterBytes,
  columns: number,
  previous: Cells | null,
  next: Cells | null,
): void {
  const widthsOf = (cells: Cells | null) => (cells ? allocateTableColumnWidths(cells, columns, true) : []);
  const nextWidths = widthsOf(next);
  const above = gridDividerOffsets(widthsOf(previous));
  const below = gridDividerOffsets(nextWidths);
  // Between two rows the line runs through the middle, else along the edge towards the paper.
  const line = previous && next ? 1 << 8 : previous ? 1 << 23 : 1;
  const pinsBelow = line - 1;
  const pinsAbove = ALL_PINS & ~(line | pinsBelow);

  const dots = columns * BIT_IMAGE_DOTS_PER_TEXT_COLUMN;
  const pinsAt = (dot: number) => line | (above.has(dot) ? pinsAbove : 0) | (below.has(dot) ? pinsBelow : 0);
  bytes.addAll(picture(dots, pinsAt));
  if (!next) {
    bytes.add(0x0a);
    return;
  }
  bytes.add(GRID_BAND_FEED);
  appendContinuation(bytes, nextWidths);
}

/** A thin line as wide as that many characters. */
export function appendBitImageRule(bytes: PrinterBytes, textColumns: number): void {
  const dots = textColumns * BIT_IMAGE_DOTS_PER_TEXT_COLUMN;
  bytes.add(BIT_IMAGE_120_DPI, lowHigh(dots), Array<number>(dots).fill(RULE_DOT_MASK));
}

function appendContinuation(bytes: PrinterBytes, widths: readonly number[]): void {
  const blanks = widths.map((width) => ' '.repeat(width));
  appendGridBand(bytes, widths, CONTINUED_DIVIDERS, blanks);
  bytes.add(GRID_ROW_END);
}

function appendGridBand(
  bytes: PrinterBytes,
  widths: readonly number[],
  dividers: Dividers,
  texts: readonly string[],
): void {
  bytes.addAll(dividers.first);
  texts.forEach((text, index) => {
    bytes.text(text).addAll(index === widths.length - 1 ? dividers.last : dividers.inner);
  });
}

function dividersWith(pins: number): Dividers {
  const lineAt = (dot: number) =>
    picture(BIT_IMAGE_DOTS_PER_TEXT_COLUMN, (column) => (column === dot ? pins : 0));
  return { first: lineAt(0), inner: lineAt(INNER_DIVIDER_DOT), last: lineAt(RIGHT_EDGE_DOT) };
}

/** The places of a row's dividers, in dots from the left. */
function gridDividerOffsets(widths: readonly number[]): ReadonlySet<number> {
  if (widths.length === 0) return new Set();
  let column = 0;
  const dividers = widths.map((width, index) => {
    column += width + 1;
    const dot = index === widths.length - 1 ? RIGHT_EDGE_DOT : INNER_DIVIDER_DOT;
    return column * BIT_IMAGE_DOTS_PER_TEXT_COLUMN + dot;
  });
  return new Set([0, ...dividers]);
}

/** A picture that is one band of pins high. */
function picture(dots: number, pinsAt: (dot: number) => number): Uint8Array {
  const head = [...BIT_IMAGE_24_PIN, ...lowHigh(dots)];
  const bytes = new Uint8Array(head.length + dots * 3);
  bytes.set(head);
  for (let dot = 0; dot < dots; dot++) {
    const pins = pinsAt(dot);
    bytes.set([pins >> 16, pins >> 8, pins], head.length + dot * 3);
  }
  return bytes;
}

function lowHigh(value: number): [number, number] {
  return [value & 0xff, value >> 8];
}
