/*
 * Cuts a picture 100 high and compares the top and height of every sheet, so that gaps and
 * overlaps show as well as wrongly chosen breaks.
 */
import { expect, it } from 'vitest';
import { cutIntoSheets } from './sheets.ts';

it.each([
  ['one that holds all', 100, [40, 80], [[0, 100]]],
  [
    'the last break that fits',
    50,
    [40, 49, 80],
    [
      [0, 49],
      [49, 31],
      [80, 20],
    ],
  ],
  [
    'its end where no break fits',
    60,
    [],
    [
      [0, 60],
      [60, 40],
    ],
  ],
] as const)('a sheet ends at %s', (_, sheetHeight, breaks, sheets) => {
  const cut = cutIntoSheets(100, sheetHeight, breaks);
  expect(cut.map(({ top, height }) => [top, height])).toEqual(sheets);
});
