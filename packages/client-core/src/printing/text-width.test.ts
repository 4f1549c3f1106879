/*
 * Pins down column widths, character replacement, padding, wrapping and the money, date and debt
 * helpers with small worked examples. Widths are those after replacement, which is why some single
 * characters count as several columns.
 */
import { describe, expect, it } from 'vitest';
import { normalizeThermalPrintText, THERMAL_PRINT_CHAR_SUBSTITUTIONS } from './printable-characters.ts';
import {
  centerText,
  formatDate,
  formatMoney,
  formatTwoColumn,
  getDisplayWidth,
  hasSignedDebtSnapshot,
  padLeft,
  padRight,
  truncate,
  wrapFooterText,
  wrapTextToLineWidth,
} from './text-width.ts';

describe('the width of printed text', () => {
  // ½ prints as 1/2 and takes 3 columns, ⇔ becomes two arrows of 2 columns each, and the unicorn
  // falls back to a one-column question mark.
  it.each([
    ['中文AB', 6],
    ['￥12.5', 6],
    ['½', 3],
    ['⇔', 4],
    ['🦄', 1],
    ['\n', 1],
    ['', 0],
  ])('counts the columns of %s', (text, width) => expect(getDisplayWidth(text)).toBe(width));

  it('replaces what the printers do not have', () => {
    expect(normalizeThermalPrintText('¥5 ✅ 36² 🦄 😀')).toBe('￥5 √ 362 ? ^_^');
    // A replacement must survive a second pass unchanged; one that the printers lack would itself
    // turn into a question mark.
    for (const replacement of THERMAL_PRINT_CHAR_SUBSTITUTIONS.values()) {
      expect(normalizeThermalPrintText(replacement)).toBe(replacement);
    }
  });

  it('cuts and pads to columns', () => {
    expect([truncate('中文ABC', 3), truncate('中', 1)]).toEqual(['中', '']);
    // The first result has 2 columns, not 3: the second character doesn't fit, and a cut text
    // isn't padded again.
    expect([padRight('中文', 3), padRight('中', 4), padLeft('ab', 5)]).toEqual(['中', '中  ', '   ab']);
    expect(centerText('ab', 7)).toBe('  ab   ');
    expect(formatTwoColumn('合计:', '￥100', 16)).toBe('合计:      ￥100');
    // The right text alone needs 5 of the 4 columns, so the left one vanishes and the result runs
    // over to 6.
    expect(formatTwoColumn('合计', '￥100', 4)).toBe(' ￥100');
  });

  it('wraps at the edge, and footers after a separator', () => {
    expect(wrapTextToLineWidth('a\r\n\nb', 10)).toEqual(['a', 'b']);
    expect(wrapTextToLineWidth('中文字', 5)).toEqual(['中文', '字']);
    expect(wrapTextToLineWidth('中文', 1)).toEqual([]);
    // Nine columns hold 'SO-1, SO-', and the line goes back to the last separator, the space after
    // the comma.
    expect(wrapFooterText('SO-1, SO-2, SO-3', 9)).toEqual(['SO-1, ', 'SO-2, ', 'SO-3']);
    expect(wrapFooterText('SO123456789', 5)).toEqual(['SO123', '45678', '9']);
  });
});

it('writes money and dates as tickets show them', () => {
  expect([formatMoney(1250, true), formatMoney(100), formatMoney(-3), formatMoney(-0)]).toEqual([
    '￥12.5',
    '￥100',
    '￥-3',
    '￥0',
  ]);
  // Three minutes past midnight checks that the hour is written as 00 and not 24.
  const date = new Date(2024, 0, 5, 0, 3);
  expect([formatDate(date), formatDate(date.getTime(), false)]).toEqual(['2024/01/05 00:03', '2024/01/05']);
  // Zero, the string '0' and undefined count as no debt, and unreadable text doesn't hide the 5
  // beside it.
  expect([hasSignedDebtSnapshot(0, '0', undefined), hasSignedDebtSnapshot('many', 5)]).toEqual([false, true]);
});
