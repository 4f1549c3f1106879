/*
 * Builds two fixed pages of print commands that let someone judge a printer by eye, one for
 * dot-matrix and one for thermal paper. Both mix Latin and Chinese text, print a small table and
 * end with a feed and a cut. Small helpers add the line breaks and the column shares, so the page
 * builders hold little but content.
 */
import type { PrintCommand, PrintTableCell } from './commands.ts';

/**
 * Both pages share this object, so it must not be changed in place. It carries its own line break
 * because it doesn't pass through the text helper.
 */
const BRAND_LINE: PrintCommand = { type: 'text', content: '岚铺 · 进销存\n', align: 'center' };

/** A page that shows a dot-matrix printer's pitch and how it draws tables. */
export function buildEscP2SmokeCommands(): PrintCommand[] {
  // The rulers hold 110 half-width digits and 60 full-width characters, the latter as wide as 120
  // digits. The mixed lines should take 16 and 18 half-width columns if one Chinese character
  // equals two Latin ones. The table figures agree: 12 × 58 = 696 and 3 × 120 = 360.
  return [
    title('针打自检 241-2'),
    { type: 'feed', lines: 1 },
    text('-- 半角刻度(13.3cpi) --'),
    text('1234567890'.repeat(11)),
    text('-- 全角刻度(6.7cpi) --'),
    text('一二三四五六七八九十'.repeat(6)),
    text('-- 中英混排(1汉字应=2半角) --'),
    text('AB中文CD中文EFGH'),
    text('12岚铺34进销56存78'),
    { type: 'feed', lines: 1 },
    {
      type: 'table-row',
      variant: 'bordered',
      bold: true,
      cells: goods('品名', '规格', '数量', '单价', '金额'),
    },
    { type: 'line', solid: true },
    { type: 'table-row', variant: 'bordered', cells: goods('韩版卫衣', '浅灰/M', '12', '58.00', '696.00') },
    { type: 'table-row', variant: 'bordered', cells: goods('牛仔马甲', '蓝色/160', '3', '120.00', '360.00') },
    { type: 'feed', lines: 1 },
    BRAND_LINE,
    { type: 'feed', lines: 2 },
    { type: 'cut' },
  ];
}

/** A short ticket for a thermal printer. */
export function buildEscPosSmokeCommands(): PrintCommand[] {
  return [
    title('热敏打印机自检'),
    { type: 'feed', lines: 1 },
    { type: 'line', char: '-' },
    text('中英混排: AB中文CD1234'),
    { type: 'table-row', variant: 'spaced', bold: true, cells: shortGoods('品名', '数量', '金额') },
    { type: 'table-row', variant: 'spaced', cells: shortGoods('测试商品', '2', '100.00') },
    { type: 'line', char: '-' },
    BRAND_LINE,
    { type: 'feed', lines: 3 },
    { type: 'cut' },
  ];
}

/**
 * Double width doubles the columns too: the seven characters of the thermal title take 7 × 2 × 2 =
 * 28, which still fits a 32-column line.
 */
function title(content: string): PrintCommand {
  return { type: 'text', content: `${content}\n`, align: 'center', bold: true, width: 2, height: 2 };
}

/**
 * The line break is added here; without it the next text would continue on the same line.
 */
function text(content: string): PrintCommand {
  return { type: 'text', content: `${content}\n` };
}

/**
 * Shares are 3 : 2 and then 1 for each figure. Rows of one table need the same number of figures,
 * or their columns won't line up. The const keeps 'right' a literal type, which the mapped objects
 * would otherwise widen to string.
 */
function goods(name: string, spec: string, ...figures: readonly string[]): PrintTableCell[] {
  return [
    { text: name, flex: 3 },
    { text: spec, flex: 2 },
    ...figures.map((figure) => ({ text: figure, flex: 1, align: 'right' as const })),
  ];
}

/**
 * Shares are 3 : 1 : 2, so the amount gets twice the room of the quantity.
 */
function shortGoods(name: string, quantity: string, amount: string): PrintTableCell[] {
  return [
    { text: name, flex: 3 },
    { text: quantity, flex: 1, align: 'right' },
    { text: amount, flex: 2, align: 'right' },
  ];
}
