/*
 * Checks what the encoders send to thermal and dot-matrix printers, and how the same commands look
 * as plain text. Helpers for column widths, line wrapping and separator lines are tested on their
 * own first. After that, whole commands are encoded and compared either as hex or as the lines
 * that a reader in the testing folder recovers from the bytes. The last groups feed control
 * characters into the fields of a ticket and check the text rendering.
 */
import { describe, expect, it } from 'vitest';
import type { PrintCommand, PrintTableCell } from '../commands.ts';
import { renderPrintCommandsToText } from '../plain-text.ts';
import { buildEscP2SmokeCommands, buildEscPosSmokeCommands } from '../self-test.ts';
import { readEscP2, readEscPos } from '../testing/paper.ts';
import { encodeEscP2Commands } from './escp2.ts';
import { encodeForConfig } from './select.ts';
import { collapseAdjacentLines } from './separator-lines.ts';
import { allocateTableColumnWidths } from './table-columns.ts';
import { wrapCellLine } from './table-rows.ts';

const hex = (bytes: Uint8Array) => Buffer.from(bytes).toString('hex');
const thermal = (commands: readonly PrintCommand[], paper = '58mm') =>
  encodeForConfig(commands, { deviceKind: 'escpos' }, paper);
const cells = (...flexes: readonly number[]): PrintTableCell[] => flexes.map((flex) => ({ text: '', flex }));

describe('the columns of a row', () => {
  // One column goes to each gap: 32 columns leave 30 for three cells, shared 3:1:2 as 15, 5 and
  // 10. With 48, the shares of 46 are rounded down and the last cell takes the odd column. A grid
  // also has outer borders, so five cells lose six columns: 94 are shared, and the last cell gets
  // 11 + 3 = 14.
  it.each([
    ['a heading that fits', [3, 1, 2], 32, false, [15, 5, 10]],
    ['wide paper', [3, 1, 2], 48, false, [23, 7, 16]],
    ['a grid', [3, 2, 1, 1, 1], 100, true, [35, 23, 11, 11, 14]],
  ])('%s', (_, flexes, columns, bordered, widths) => {
    expect(allocateTableColumnWidths(cells(...flexes), columns, bordered)).toEqual(widths);
  });

  it('gives short headings room, and every text at least a column', () => {
    const headings = [
      { text: '品名', flex: 20 },
      { text: '数量', flex: 3 },
    ];
    // By flex alone the 23 columns would be split 20 and 3, but the second heading needs 4, as a
    // Chinese character is two columns wide.
    expect(allocateTableColumnWidths(headings, 24, false)).toEqual([19, 4]);
    const long = [
      { text: '说明文字说明文字', flex: 0 },
      { text: '', flex: 0 },
    ];
    // Without any flex the long text can't claim everything: one column is the least a cell gets,
    // and the last cell takes the rest.
    expect(allocateTableColumnWidths(long, 10, false)).toEqual([1, 8]);
  });

  // Lines break by preference after a comma or at a space, and a space at the break is dropped. A
  // comma that no longer fits is dropped too, as with width 4. Width 1 still puts one character on
  // each line, although it is too wide, so wrapping comes to an end; width 0 gives a single empty
  // line.
  it.each([
    [4, '红色,蓝色', ['红色', '蓝色']],
    [10, '红色,蓝色,黄色,绿色', ['红色,蓝色,', '黄色,绿色']],
    [8, 'AB CD EFGH', ['AB CD', 'EFGH']],
    [6, '￥1234.50', ['￥1234', '.50']],
    [7, '￥1234.50', ['￥1234.', '50']],
    [1, '中文', ['中', '文']],
    [0, 'abc', ['']],
  ])('wraps to %i columns: %s', (width, text, lines) => expect(wrapCellLine(text, width)).toEqual(lines));
});

describe('separator lines', () => {
  const line = (char: string): PrintCommand => ({ type: 'line', char });
  it('become one when at most an empty line is between them', () => {
    // The first line wins and the feed between them goes as well. A feed without a count is one
    // empty line.
    expect(collapseAdjacentLines([line('='), { type: 'feed' }, line('-')])).toEqual([line('=')]);
    const apart = [line('-'), { type: 'feed', lines: 2 } as const, line('-')];
    expect(collapseAdjacentLines(apart)).toEqual(apart);
  });
});

describe('a thermal printer', () => {
  it('is sent what it needs and no more', () => {
    expect(hex(thermal([]))).toBe('1b40');
    const title = { type: 'text', content: 'A\n', align: 'center', bold: true, width: 2, height: 2 } as const;
    // The style bytes before the text are matched by bytes after it that restore the normal style,
    // so the next command starts plain.
    expect(hex(thermal([title]))).toBe('1b401b61011b45011d2111410a1b45001d21001b6100');
    expect(hex(thermal([{ type: 'feed', lines: 2 }, { type: 'cut' }]))).toBe('1b400a0a1d564110');
  });

  it('prints the test ticket in columns', () => {
    // Every Chinese character fills two of the 32 columns, so these strings are shorter than the
    // lines on paper. The heading row, for instance, is 4 + 13 + 4 + 7 + 4 = 32 columns.
    expect(readEscPos(thermal(buildEscPosSmokeCommands()), 32)).toEqual({
      lines: [
        '  热敏打印机自检',
        '',
        '--------------------------------',
        '中英混排: AB中文CD1234',
        '品名             数量       金额',
        '测试商品            2     100.00',
        '--------------------------------',
        '         岚铺 · 进销存',
        '',
        '',
        '',
      ],
      width: 32,
      cuts: 1,
    });
  });

  it('draws QR codes alone or side by side, and leaves out what can not be drawn', () => {
    const url = 'https://example.com/pay/123456789012345';
    const [single, pair] = [
      thermal([{ type: 'qrcode', data: url, size: 5 }], '80mm'),
      thermal([{ type: 'qrcode-row', left: url, right: 'short', size: 4 }]),
    ];
    // 29 modules with 4 blank ones around them: 185 dots high, in 12 bands.
    expect(hex(single)).toContain('1d76300030001000');
    // The 185 dots make 11 bands of 16 and one of 9. In the pair, the longer code sets the height:
    // 37 modules of 4 dots are 148, which is 9 bands of 16 and one of 4.
    expect(readEscPos(single, 48).lines).toEqual([...Array(11).fill('[384x16]'), '[384x9]']);
    expect(readEscPos(pair, 32).lines).toEqual([...Array(9).fill('[384x16]'), '[384x4]']);
    // No data, more data than a QR code can hold, characters that code128 can't carry, and a
    // symbology that isn't in the table. The barcode encoder throws for the last two, yet the
    // ticket must come out like an empty one instead of failing.
    const impossible: PrintCommand[] = [
      { type: 'qrcode', data: '' },
      { type: 'qrcode', data: 'x'.repeat(5000) },
      { type: 'barcode', data: '中文' },
      { type: 'barcode', data: '1', barcodeType: 'unknown' },
    ];
    expect(hex(thermal(impossible))).toBe('1b40');
    expect(readEscPos(thermal([{ type: 'barcode', data: 'A-1' }]), 32).lines).toEqual(['[barcode {BA-1]']);
  });
});

describe('a dot-matrix printer', () => {
  // Cuts off as much as an empty page encodes to, so the expectations begin with the first
  // command. The page is 10 columns wide, and the rules below span 90 dots, 9 for each column.
  const encode = (...commands: readonly PrintCommand[]) =>
    hex(encodeEscP2Commands(commands, { columns: 10, pageLines: 33 })).slice(
      hex(encodeEscP2Commands([], { columns: 10, pageLines: 33 })).length,
    );
  const grid = (...flexes: readonly number[]): PrintCommand => ({
    type: 'table-row',
    variant: 'bit-image-grid',
    cells: cells(...flexes),
  });

  it('is set up for its paper', () => {
    expect(hex(encodeForConfig([], { deviceKind: 'escp2' }, '58mm'))).toBe(
      '1b401c261b321b43211b4f1b78011b6c03',
    );
  });

  it('enlarges, rules and ends the page', () => {
    const title = { type: 'text', content: 'A', align: 'center', bold: true, width: 2, height: 2 } as const;
    expect(encode(title)).toBe('1b61011b451b57011b77011c5701411c57001b57001b77001b461b6100');
    expect(encode({ type: 'line', solid: true })).toBe(`1b2a015a00${'10'.repeat(90)}0a`);
    // A rule with a character is printed as text, once per column. The QR code adds nothing here,
    // and the cut becomes the end of the page.
    expect(encode({ type: 'line', char: '=' }, { type: 'qrcode', data: 'x' }, { type: 'cut' })).toBe(
      `${'3d'.repeat(10)}0a0c`,
    );
  });

  it('joins the rules of a grid to its dividers', () => {
    const above = encode({ type: 'line' }, grid(1, 1));
    // Above a grid, only the lowest of the 24 dots is set in each position, so the rule touches
    // the row below it.
    expect(above.startsWith(`1b2a215a00${'000001'.repeat(90)}1b3318`)).toBe(true);
    // Skips the five bytes that open the graphics command, then splits the 90 dot positions into
    // three bytes each, which are six hex digits.
    const rule = (bytes: string) => bytes.slice(10, 10 + 90 * 6).match(/.{6}/g) ?? [];
    const between = encode(grid(1, 1), { type: 'line' }, grid(1));
    const start = between.indexOf('1b2a215a00');
    const dots = rule(between.slice(start));
    // The outer borders run through the full height. Two cells in 10 columns get widths 3 and 4,
    // so their divider stands in column 4, with its middle at dot 4 * 9 + 4 = 40. The row below
    // has no divider there, so it stops at the rule.
    expect([dots[0], dots[1], dots[40], dots[89]]).toEqual(['ffffff', '000100', 'ffff00', 'ffffff']);
    const below = encode(grid(1, 1), { type: 'line' });
    expect(below.endsWith('0a')).toBe(true);
    // Below a grid the rule uses the topmost dot, so that it meets the row above.
    expect(rule(below.slice(below.indexOf('1b2a215a00')))[1]).toBe('800000');
  });

  it('prints the test page', () => {
    const { lines } = readEscP2(encodeForConfig(buildEscP2SmokeCommands(), { deviceKind: 'escp2' }, ''));
    // The cells are 35, 23, 11, 11 and 14 columns wide, the same widths as in the grid case at the
    // top.
    expect(lines.slice(10, 14)).toEqual([
      `|品名${' '.repeat(31)}|规格${' '.repeat(19)}|       数量|       单价|          金额|`,
      '─'.repeat(100),
      expect.stringContaining('|         12|      58.00|        696.00|'),
      expect.stringContaining('|          3|     120.00|        360.00|'),
    ]);
  });
});

describe('what somebody has written', () => {
  // Puts the same text into every kind of field that can carry it, including the character of a
  // line and the data of a barcode.
  const ticket = (written: string): PrintCommand[] => [
    { type: 'text', content: `备注: ${written}\n` },
    { type: 'text', content: `${written}\n`, align: 'center', width: 2, height: 2 },
    { type: 'table-row', cells: [{ text: written, flex: 3 }] },
    { type: 'table-row', variant: 'bit-image-grid', cells: [{ text: written, flex: 3 }] },
    { type: 'line', char: written.charAt(0) },
    { type: 'barcode', data: written },
  ];

  // Only the control and formatting characters go; printable ones next to them stay as text. In
  // the first case \x32 is itself the digit 2, so 222 remains.
  it.each([
    ['opens the cash drawer', '急\x1b\x70\x00\x3222', '急p222'],
    ['cuts the paper', '急\x1dV\x00', '急V'],
    ['ends the page or rings', '急\x0c\x07\r\x7f\u009b', '急'],
    ['hides or turns the text around', '急\u200b\u202e\u2028', '急'],
  ])('never %s', (_, written, printed) => {
    for (const deviceKind of ['escpos', 'escp2'] as const) {
      // Encoding both texts and comparing the bytes shows that nothing of the removed characters
      // reaches either printer, without spelling out the expected bytes.
      const print = (text: string) => hex(encodeForConfig(ticket(text), { deviceKind }, '80mm'));
      expect(print(written)).toBe(print(printed));
    }
    expect(renderPrintCommandsToText(ticket(written))).toBe(renderPrintCommandsToText(ticket(printed)));
  });
});

describe('a ticket as text', () => {
  it('keeps every figure, also where a row does not fit', () => {
    const row = (text: string): PrintCommand => ({
      type: 'table-row',
      variant: 'spaced',
      cells: [
        { text: '连衣裙', flex: 40 },
        { text: '1箱\n(12件)', flex: 20, align: 'right' },
        { text, flex: 40, align: 'right' },
      ],
    });
    // Two gaps leave 30 columns, shared as 12, 6 and 12. The line break in the middle cell makes a
    // second line, padded to the full 32 columns, and the feed and cut at the end leave no trace.
    expect(renderPrintCommandsToText([row('￥123456'), { type: 'feed' }, { type: 'cut' }], 32)).toBe(
      ['连衣裙          1箱     ￥123456', '             (12件)             '].join('\n'),
    );
  });

  it('keeps the columns of a grid in line where a cell wraps', () => {
    const row = (name: string, price: string): PrintCommand => ({
      type: 'table-row',
      variant: 'bit-image-grid',
      cells: [
        { text: name, flex: 6 },
        { text: price, flex: 4, align: 'right' },
      ],
    });
    // One divider leaves 12 columns, shared as 7 and 5. The long name breaks after three
    // characters, because a fourth would need column 8, and the divider is repeated on the second
    // line.
    expect(renderPrintCommandsToText([row('衬衫', '50'), row('连衣裙大码', '90')], 13)).toBe(
      ['衬衫   |   50', '连衣裙 |   90', '大码   |     '].join('\n'),
    );
  });

  it('shows what can be read', () => {
    const commands: PrintCommand[] = [
      { type: 'text', content: '  标题\n', align: 'center' },
      { type: 'feed', lines: 0 },
      { type: 'line', char: '=' },
      { type: 'barcode', data: 'SO-1' },
      { type: 'qrcode', data: 'x' },
      { type: 'feed', lines: 3 },
      { type: 'cut' },
    ];
    // The title is 4 columns wide and gets 2 on its left. A barcode shows its data, while the QR
    // code, the last feed and the cut leave nothing behind.
    expect(renderPrintCommandsToText(commands, 8)).toBe('  标题\n\n========\nSO-1');
  });
});
