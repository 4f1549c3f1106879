/*
 * Prints one picture, cut into sheets, as a single Windows print job. The job arrives as JSON on
 * standard input; a failure leaves its message on the error stream and exit code 1. `print` opens
 * the printer's device context, starts GDI+, loads the picture and computes the scale before it
 * begins the document, so that an error in these steps leaves no job begun. Each sheet then gets a
 * page of its own, on which GDI+ draws its part of the picture.
 */
import { text } from 'node:stream/consumers';
import koffi from 'koffi';
import type { PictureJob } from './picture-job.ts';
import { cutIntoSheets } from './sheets.ts';
import { findDefaultQueue } from './spooler.ts';

type Pointer = unknown;
type OnContext = (context: Pointer) => number;

/**
 * Windows reads this by position, so the order and types of the fields must stay. `size` has to
 * hold the size of the structure itself.
 */
const DOCUMENT = koffi.struct({
  size: 'int',
  name: 'str16',
  outputFile: 'str16',
  datatype: 'str16',
  type: 'uint32',
});
const STARTUP = koffi.struct({ version: 'uint32', callback: 'void *', noThread: 'int', noCodecs: 'int' });

const gdi32 = koffi.load('gdi32.dll');
const CreateDC = gdi32.func(
  'void * __stdcall CreateDCW(str16 driver, str16 device, str16 port, void *settings)',
) as (driver: string, device: string, port: null, settings: null) => Pointer;
const GetDeviceCaps = gdi32.func('int __stdcall GetDeviceCaps(void *context, int index)') as (
  context: Pointer,
  index: number,
) => number;
const StartDoc = gdi32.func('__stdcall', 'StartDocW', 'int', ['void *', koffi.pointer(DOCUMENT)]) as (
  context: Pointer,
  document: object,
) => number;
const StartPage = gdi32.func('int __stdcall StartPage(void *context)') as OnContext;
const EndPage = gdi32.func('int __stdcall EndPage(void *context)') as OnContext;
const EndDoc = gdi32.func('int __stdcall EndDoc(void *context)') as OnContext;

const gdiplus = koffi.load('gdiplus.dll');
const GdiplusStartup = gdiplus.func('__stdcall', 'GdiplusStartup', 'int', [
  koffi.out(koffi.pointer('void *')),
  koffi.pointer(STARTUP),
  'void *',
]) as (token: Pointer[], input: object, output: null) => number;
const GdipLoadImageFromFile = gdiplus.func(
  'int __stdcall GdipLoadImageFromFile(str16 file, _Out_ void **image)',
) as (file: string, image: Pointer[]) => number;
const GdipCreateFromHDC = gdiplus.func(
  'int __stdcall GdipCreateFromHDC(void *context, _Out_ void **graphics)',
) as (context: Pointer, graphics: Pointer[]) => number;
const GdipDeleteGraphics = gdiplus.func('int __stdcall GdipDeleteGraphics(void *graphics)') as OnContext;
const GdipSetPageUnit = gdiplus.func('int __stdcall GdipSetPageUnit(void *graphics, int unit)') as (
  graphics: Pointer,
  unit: number,
) => number;
const GdipDrawImageRectRectI = gdiplus.func(
  'int __stdcall GdipDrawImageRectRectI(void *graphics, void *image, int x, int y, int width, int height, int fromX, int fromY, int fromWidth, int fromHeight, int unit, void *attributes, void *callback, void *data)',
) as (graphics: Pointer, image: Pointer, ...rest: (number | null)[]) => number;

/**
 * This and the next two are indexes for `GetDeviceCaps`; the printable sizes come back in the
 * printer's dots.
 */
const PRINTABLE_WIDTH = 8;
const PRINTABLE_HEIGHT = 10;
const DOTS_PER_INCH = 88;
/**
 * A unit of GDI+, used for the page as well as for the part taken from the picture.
 */
const PIXELS = 2;

try {
  print(JSON.parse(await text(process.stdin)));
} catch (error) {
  process.stderr.write(error instanceof Error ? error.message : String(error));
  // Set instead of exiting at once, so that the message can still be written out.
  process.exitCode = 1;
}

function print({ title, printer, picture, ...layout }: PictureJob): void {
  const queue = printer ?? findDefaultQueue();
  if (queue === undefined) throw new Error('没有默认打印机，请在设置中选择一台');
  const context = CreateDC('WINSPOOL', queue, null, null);
  if (!context) throw new Error(`找不到打印机 ${queue}`);
  // GDI+ must be started before any of its other calls, the loading of the picture included.
  succeed('GdiplusStartup', GdiplusStartup([null], { version: 1, noThread: 0, noCodecs: 0 }, null));
  const image = create('GdipLoadImageFromFile', (out) => GdipLoadImageFromFile(picture, out));

  const width = GetDeviceCaps(context, PRINTABLE_WIDTH);
  // Printer dots for each pixel of the picture. At 600 dots per inch, a picture of 96 gets 6.25;
  // if it is 800 wide and only 4800 dots are printable, 4800 / 800 = 6 wins and it shrinks to fit
  // the width.
  const scale = Math.min(GetDeviceCaps(context, DOTS_PER_INCH) / layout.dotsPerInch, width / layout.width);
  // The sheets are cut in the picture's pixels. Rounding down keeps a full sheet within the paper:
  // with scale 6 and 6700 printable dots it holds 1116 pixels, which take 6696 dots.
  const sheets = cutIntoSheets(
    layout.height,
    Math.floor(GetDeviceCaps(context, PRINTABLE_HEIGHT) / scale),
    layout.breaks,
  );
  begin('StartDoc', StartDoc(context, { size: koffi.sizeof(DOCUMENT), name: title, type: 0 }));
  for (const { top, height } of sheets) {
    begin('StartPage', StartPage(context));
    // Made anew for each page, so its unit has to be set each time too.
    const graphics = create('GdipCreateFromHDC', (out) => GdipCreateFromHDC(context, out));
    succeed('GdipSetPageUnit', GdipSetPageUnit(graphics, PIXELS));
    // The target is in printer dots, the source in pixels. With scale 6, a sheet with top 49 and
    // height 31 is read from row 49 and drawn 186 dots high at the top of its page.
    const target = [0, 0, Math.round(layout.width * scale), Math.round(height * scale)];
    const source = [0, top, layout.width, height];
    succeed(
      'GdipDrawImageRectRectI',
      GdipDrawImageRectRectI(graphics, image, ...target, ...source, PIXELS, null, null, null),
    );
    // Goes before the end of the page, since GDI+ may hold drawing back until then.
    GdipDeleteGraphics(graphics);
    begin('EndPage', EndPage(context));
  }
  begin('EndDoc', EndDoc(context));
}

/** Calls of GDI answer with a positive number when they went well, those of GDI+ with zero. */
function begin(call: string, result: number): void {
  if (result <= 0) throw new Error(`${call} failed`);
}

function succeed(call: string, status: number): void {
  if (status !== 0) throw new Error(`${call} failed with status ${status}`);
}

/**
 * GDI+ returns a status and puts the new object into `out`, which is read only after the status
 * has proved to be zero.
 */
function create(call: string, make: (out: Pointer[]) => number): Pointer {
  const out: Pointer[] = [null];
  succeed(call, make(out));
  return out[0];
}
