/*
 * Draws QR codes as rows of dots and packs them into raster print commands. A payload becomes a
 * matrix of modules, which is scaled into a square with its quiet zone, copied into rows at its
 * left offset and cut into bands with a header each. A pair is first brought to one version, so
 * that both squares have the same size. The matrices come without a border; the quiet zone of 4
 * modules a side is added here, and sizes are reckoned with it. The SVG drawing skips these steps
 * and leaves the scaling to the library.
 */
import { encode, type QrCodeGenerateResult, renderSVG } from 'uqr';

const GS_RASTER = [0x1d, 0x76, 0x30];
const QR_RASTER_BAND_HEIGHT = 16;
const QR_RASTER_QUIET_MODULES = 4;
const MIN_MODULE_SCALE = 2;
const MAX_MODULE_SCALE = 8;
/**
 * The floor for what a caller may ask for. Fitting a code to its space can still bring the scale
 * down to 2.
 */
const MIN_REQUESTED_SCALE = 3;
const DEFAULT_SCALE = 5;

/** The printable width of each paper in dots. */
const PAPER_WIDTH_DOTS: Readonly<Record<string, number>> = { '58mm': 384, '80mm': 576, '110mm': 832 };

export interface QrRasterOptions {
  readonly moduleScale: number;
  readonly paperDots: number;
  /** The width for a pair, if it isn't the whole paper. */
  readonly contentDots?: number;
}

export interface QrRaster {
  readonly bytes: Uint8Array;
  /**
   * The number of raster commands in the bytes, one for each band.
   */
  readonly bandCount: number;
  readonly widthDots: number;
  readonly heightDots: number;
  readonly leftPadDots: number;
  readonly moduleScale: number;
  readonly version: number;
}

/** One byte a dot: 1 is black. */
type DotRow = Uint8Array;

export function paperWidthDots(paperSize: string): number {
  // An unknown paper size counts as the narrowest one.
  return PAPER_WIDTH_DOTS[paperSize] ?? 384;
}

export function clampQrModuleScale(size: number = DEFAULT_SCALE): number {
  return Math.min(MAX_MODULE_SCALE, Math.max(MIN_REQUESTED_SCALE, Math.floor(size)));
}

/** One code in the middle of the paper. */
export function encodeQrRaster(payload: string, options: QrRasterOptions): QrRaster {
  const matrix = loadQrMatrix(payload);
  const { scale, square } = fitSquare(matrix, options.paperDots, options.moduleScale);
  const leftPadDots = inset(options.paperDots, square);
  // The rows end at the right edge of the square, so no white space after it is sent. A version 1
  // code at scale 5 on 384 dots has (21 + 8) * 5 = 145 dots, starts at 119 and needs rows of 264.
  const rows = blit([{ rows: drawSquare(matrix, scale), left: leftPadDots }], leftPadDots + square);
  return { ...toBands(rows), leftPadDots, moduleScale: scale, version: matrix.version };
}

/** Two codes of one size, each in the middle of its half. */
export function encodeQrRasterRow(left: string, right: string, options: QrRasterOptions): QrRaster {
  const content = Math.min(options.contentDots ?? options.paperDots, options.paperDots);
  const half = Math.floor(content / 2);
  const [first, second] = loadQrPair(left, right);
  // Measuring the first code is enough, since both have the same version and so the same size.
  const { scale, square } = fitSquare(first, half, options.moduleScale);
  // The scale doesn't go below 2, so a long payload can outgrow its half, and the squares would
  // then overlap.
  if (square > half) throw new Error('Two QR codes of this length do not fit side by side');
  const leftPadDots = inset(half, square);
  const squares = [
    { rows: drawSquare(first, scale), left: leftPadDots },
    { rows: drawSquare(second, scale), left: half + leftPadDots },
  ];
  return { ...toBands(blit(squares, content)), leftPadDots, moduleScale: scale, version: first.version };
}

/** One code as markup, for a printer that draws pages. */
export function drawQrCode(payload: string): string {
  return renderSVG(payload, { ecc: 'M', border: QR_RASTER_QUIET_MODULES });
}

function loadQrMatrix(payload: string, version?: number): QrCodeGenerateResult {
  if (payload === '') throw new Error('A QR code needs a content');
  // Without the boost the error correction stays at level M. Equal minimum and maximum versions
  // force that version, which pairs rely on.
  return encode(payload, {
    ecc: 'M',
    boostEcc: false,
    border: 0,
    ...(version !== undefined && { minVersion: version, maxVersion: version }),
  });
}

/**
 * The version sets the number of modules, so the smaller code is encoded again at the version of
 * the larger. With versions 2 and 4 the first is redone at 4 and the second is kept.
 */
function loadQrPair(left: string, right: string): [QrCodeGenerateResult, QrCodeGenerateResult] {
  const matrices = [loadQrMatrix(left), loadQrMatrix(right)] as const;
  const version = Math.max(matrices[0].version, matrices[1].version);
  const atVersion = (matrix: QrCodeGenerateResult, payload: string) =>
    matrix.version === version ? matrix : loadQrMatrix(payload, version);
  return [atVersion(matrices[0], left), atVersion(matrices[1], right)];
}

function fitSquare(
  { size }: QrCodeGenerateResult,
  availableDots: number,
  requestedScale: number,
): { readonly scale: number; readonly square: number } {
  const modules = size + 2 * QR_RASTER_QUIET_MODULES;
  // A version 3 code has 29 + 8 = 37 modules. In 192 dots a requested scale of 6 drops to 5, which
  // gives a square of 185 dots.
  const fitting = Math.min(requestedScale, Math.floor(availableDots / modules));
  const scale = Math.min(MAX_MODULE_SCALE, Math.max(MIN_MODULE_SCALE, fitting));
  return { scale, square: modules * scale };
}

function inset(available: number, square: number): number {
  return Math.max(0, Math.floor((available - square) / 2));
}

function drawSquare({ size, data }: QrCodeGenerateResult, scale: number): DotRow[] {
  const modules = size + 2 * QR_RASTER_QUIET_MODULES;
  return Array.from({ length: modules }, (_, y) => {
    const row = new Uint8Array(modules * scale);
    // In the quiet rows above and below the code the index falls outside the data, and the row
    // stays white.
    data[y - QR_RASTER_QUIET_MODULES]?.forEach((isDark, x) => {
      const start = (x + QR_RASTER_QUIET_MODULES) * scale;
      if (isDark) row.fill(1, start, start + scale);
    });
    // The same array stands for all the dot rows of a module row, so these rows must only be read;
    // blit copies them.
    return Array<DotRow>(scale).fill(row);
  }).flat();
}

/** Copies squares of one height into rows of whole bytes. */
function blit(
  squares: readonly { readonly rows: readonly DotRow[]; readonly left: number }[],
  width: number,
): DotRow[] {
  const height = squares[0]?.rows.length ?? 0;
  return Array.from({ length: height }, (_, y) => {
    // The width is rounded up to a multiple of 8, which toBands needs to state it in whole bytes.
    // The added dots stay white.
    const row = new Uint8Array(Math.ceil(width / 8) * 8);
    for (const { rows, left } of squares) row.set(rows[y] ?? [], left);
    return row;
  });
}

function toBands(
  rows: readonly DotRow[],
): Pick<QrRaster, 'bytes' | 'bandCount' | 'widthDots' | 'heightDots'> {
  const widthDots = rows[0]?.length ?? 0;
  const bytes: number[] = [];
  let bandCount = 0;
  // The last band may be lower, and its header gives its own height: 145 rows make nine bands of
  // 16 and one of 1.
  for (let top = 0; top < rows.length; top += QR_RASTER_BAND_HEIGHT) {
    const band = rows.slice(top, top + QR_RASTER_BAND_HEIGHT);
    bytes.push(...GS_RASTER, 0, ...lowHigh(widthDots / 8), ...lowHigh(band.length), ...band.flatMap(packRow));
    bandCount++;
  }
  return { bytes: Uint8Array.from(bytes), bandCount, widthDots, heightDots: rows.length };
}

/**
 * The low byte goes first: 300 becomes 44 and 1.
 */
function lowHigh(value: number): [number, number] {
  return [value & 0xff, value >> 8];
}

/** Eight dots a byte, the leftmost in the highest bit. */
function packRow(dots: DotRow): number[] {
  const bytes = new Array<number>(Math.ceil(dots.length / 8)).fill(0);
  dots.forEach((dot, index) => {
    // Dot 10 falls in byte 1, as bit 0x80 >> 2 = 0x20.
    if (dot) bytes[index >> 3] = (bytes[index >> 3] ?? 0) | (0x80 >> (index & 7));
  });
  return bytes;
}
