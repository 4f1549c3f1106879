/*
 * Tests the sales ticket at three levels. Fixed examples compare the rendered text line by line
 * for the narrow and the wide paper, and the merging of lines is checked on its own data. A
 * property test then formats random items for every paper, replays the column layout, and reads
 * the encoded bytes back as printed lines. The small builders supply a complete item, sale and
 * context, so that each case states only what matters to it.
 */
import * as fc from 'fast-check';
import { describe, expect, it } from 'vitest';
import { allocateTableColumnWidths, encodeForConfig } from '../../encoders/index.ts';
import { renderTableRowCells } from '../../encoders/table-rows.ts';
import { renderPrintCommandsToText } from '../../plain-text.ts';
import { readEscP2, readEscPos } from '../../testing/paper.ts';
import { formatMoney } from '../../text-width.ts';
import type { FormatterContext } from '../context.ts';
import { SalesOrderFormatter, type SalesOrderPrintItem, type SalesOrderPrintOptions } from './index.ts';
import { mergeSalesOrderItemsBySpec } from './merge-items.ts';

/**
 * The order matters, because the narrow and wide papers are taken from the first two entries. The
 * column counts serve both as rendering width and as the limit in the property test.
 */
const PAPERS = [
  { name: '58 mm', columns: 32, paperSize: '58mm', deviceKind: 'escpos', medium: 'print-58' },
  { name: '80 mm', columns: 48, paperSize: '80mm', deviceKind: 'escpos', medium: 'print-80' },
  { name: 'dot matrix', columns: 100, paperSize: '80mm', deviceKind: 'escp2', medium: 'print-dm' },
] as const;

type Paper = (typeof PAPERS)[number];

/**
 * Printed a day after the sale that the builder makes, so the expected date 2026/01/01 09:30 can
 * only come from the bill date. Months count from 0 in a JavaScript Date.
 */
const context: FormatterContext = { shopName: '一号店', printerName: '', printTime: new Date(2026, 0, 2) };

function item(values: Partial<SalesOrderPrintItem>): SalesOrderPrintItem {
  // The defaults are repeated here because the amount is calculated from them. The values are
  // spread last, so an explicit amount replaces the product of quantity and price.
  const { quantity = 1, unitPrice = 10 } = values;
  return { code: 'A1', quantity, unitPrice, amount: quantity * unitPrice, isPackPrice: false, ...values };
}

function sale(
  items: readonly SalesOrderPrintItem[],
  values: Partial<SalesOrderPrintOptions> = {},
): SalesOrderPrintOptions {
  // The total is the sum of the line amounts and counts as fully paid without a discount. Cases
  // that change one of these figures must also pass the others that depend on it, as nothing is
  // recalculated.
  const total = items.reduce((sum, line) => sum + line.amount, 0);
  const amounts = { subtotal: total, discount: 0, total, paidAmount: total };
  return { billNo: 'SO-1', billDate: new Date(2026, 0, 1, 9, 30), items, ...amounts, ...values };
}

function format(
  { medium, paperSize }: Paper,
  options: SalesOrderPrintOptions,
  known: Partial<FormatterContext> = {},
) {
  const summary = { showPaymentDetail: true, showPreviousDebt: true, showDebt: true };
  // Only the dot-matrix paper states its audience. For the thermal papers it stays undefined, so
  // the paper size picks the body: retail at 58 mm and wholesale at 80 mm. The known values are
  // spread last and can override the medium or the audience.
  const audience = medium === 'print-dm' ? 'wholesale' : undefined;
  return new SalesOrderFormatter().format({ ...context, medium, audience, ...known }, options, {
    paperSize,
    summary,
  });
}

const [narrow, wide] = PAPERS;

/**
 * Renders the ticket and keeps what lies between the first and the last dashed rule, which leaves
 * out the lines above and below. A rule of equals signs does not match the pattern, so it stays in
 * the result as an ordinary line.
 */
function body(paper: Paper, options: SalesOrderPrintOptions, known?: Partial<FormatterContext>): string[] {
  const lines = renderPrintCommandsToText(format(paper, options, known), paper.columns).split('\n');
  const isRule = (line: string) => /^-+$/.test(line);
  return lines.slice(lines.findIndex(isRule) + 1, lines.findLastIndex(isRule)).map((line) => line.trimEnd());
}

describe('the ticket of a sale', () => {
  it('is narrow for retail', () => {
    const goods = [
      item({ code: 'A2024 韩版连帽加绒卫衣', colorSize: '红 M', quantity: 2, unitPrice: 128.5 }),
      item({
        code: '88123',
        quantity: 100,
        unitPrice: 1234.56,
        barcode: '6901234567892',
        isRepurchase: true,
      }),
    ];
    // The goods come to 257 + 123456 = 123713. Less the discount of 13 that is 123700, and 123800
    // paid leaves 100 in change. The amounts are passed in, since the formatter prints the change
    // and does not work it out.
    const amounts = { discount: 13, total: 123_700, paidAmount: 123_800, changeDue: 100 };
    expect(body(narrow, sale(goods, { ...amounts, customerName: '张三', remark: '送货' }))).toEqual([
      '单号: SO-1',
      '日期: 2026/01/01 09:30',
      '客户: 张三',
      '--------------------------------',
      '商品       数量    单价     小计',
      '--------------------------------',
      'A2024         2   128.5    ￥257',
      '韩版连帽加',
      '绒卫衣',
      '  红 M',
      '[补]88123   100 1234.56 ￥123456',
      '  6901234567892',
      '--------------------------------',
      '小计:                   ￥123713',
      '优惠:                      -￥13',
      '================================',
      '合计:                   ￥123700',
      '实收:                   ￥123800',
      '找零:                      ￥100',
      '--------------------------------',
      '备注: 送货',
    ]);
  });

  it('has its names above figures that need the whole line, the heading too', () => {
    const goods = [item({ code: '羊毛大衣', quantity: 120, unitPrice: 1234567.89, amount: 148_148_146.8 })];
    // The slice skips the lines for number and date and takes the heading, its rules and the one
    // item. Without a customer name there is no customer line to shift the positions.
    expect(body(narrow, sale(goods)).slice(2, 8)).toEqual([
      '--------------------------------',
      '商品',
      ' 数量        单价           小计',
      '--------------------------------',
      '羊毛大衣',
      '  120  1234567.89  ￥148148146.8',
    ]);
  });

  it('has its totals under the columns for wholesale', () => {
    const packs = { isPackPrice: true, packRatio: 12, packUnitName: '箱' };
    const goods = [
      item({ code: 'B7', colorSize: '红', quantity: 12, unitPrice: 5, ...packs }),
      item({ code: 'B7', colorSize: '蓝', quantity: 24, unitPrice: 5, ...packs }),
      item({ code: '牛仔裤', quantity: 3, unitPrice: 59 }),
    ];
    // The discount of 7 includes the 2 that points paid for, so 5 remains as the manual part and
    // 357 - 5 - 2 = 350. Both lines of B7 merge into 36 pieces, printed as 3 packs at 12 × 5 = 60
    // each.
    const points = { pointsUsed: 200, pointsDiscountAmount: 2, discount: 7, total: 350, pointsAfter: 30 };
    expect(body(wide, sale(goods, points))).toEqual([
      '单号: SO-1                日期: 2026/01/01 09:30',
      '------------------------------------------------',
      '商品        规格              数量  单价    小计',
      '------------------------------------------------',
      'B7          红/1, 蓝/2         3箱 60/箱   ￥180',
      '                         (12件/箱)',
      '------------------------------------------------',
      '牛仔裤                           3    59   ￥177',
      '------------------------------------------------',
      '小计:                            6         ￥357',
      '优惠:                                       -￥5',
      '积分抵扣 (200分):                           -￥2',
      '合计:                                      ￥350',
      '------------------------------------------------',
      '可用积分:                                  30 分',
    ]);
  });

  it.each([
    [
      'a debt before and after it',
      { paidAmount: 4, previousDebt: 50, totalDebt: 56 },
      ['上次欠款: ￥50', '本次付款: ￥4', '累计欠款: ￥56'],
    ],
    [
      'money that the shop holds',
      { previousDebt: -30, totalDebt: -20 },
      ['上次余额: ￥30', '本次付款: ￥10', '本店储值余额: ￥20'],
    ],
    [
      'stored value that paid',
      { paymentMethod: 'balance', storedValueAfter: 90, previousDebt: 0, totalDebt: 0 },
      ['支付方式 储值', '本店储值余额: ￥90'],
    ],
    ['nothing owed', { previousDebt: 0, totalDebt: 0, paidAmount: 0 }, []],
  ])('states %s', (_, values, rows) => {
    // Runs of spaces shrink to one, so the cases can state label and figure without the padding
    // between them.
    const lines = body(narrow, sale([item({})], values)).map((line) => line.replace(/ +/g, ' '));
    // Takes what follows the total: the first entry is the total row itself and is dropped, and
    // the rules and the row for money received are filtered out. Balances appear without a sign,
    // so -30 reads 30 and the label alone tells that the shop holds the money.
    const [, ...settled] = lines
      .slice(lines.indexOf('合计: ￥10'))
      .filter((line) => !/^(-+|实收.*)$/.test(line));
    expect(settled).toEqual(rows);
  });

  // The item and the sale carry all the data that would be printed, so their absence from the text
  // comes from the three switches. The debt switch works here because the medium is not a share.
  it('hides debts, barcodes and marks where the tenant wants it', () => {
    const known = item({ barcode: '690', isRepurchase: true });
    const hidden = { showCumulativeDebt: false, showProductBarcode: false, showRepurchaseMark: false };
    const text = body(narrow, sale([known], { previousDebt: 5, totalDebt: 5 }), hidden).join('\n');
    expect(text).not.toMatch(/690|补|欠款/);
  });
});

describe('lines that differ only in colour and size', () => {
  const pack = { isPackPrice: true, packRatio: 6, packUnitName: '箱' };
  it.each([
    ['pieces', {}, [2, 3], 'S/2, M/3'],
    ['whole packs', pack, [6, 12], 'S/1, M/2'],
    ['parts of packs', pack, [6, 3], 'S/6, M/3'],
    ['parts that make a pack', pack, [4, 2], 'S/4个, M/2个'],
  ])('print as one: %s', (_, values, [first = 0, second = 0], colorSize) => {
    // Both lines agree in everything except size and quantity. With packs of 6, quantities 6 and 3
    // add up to 9, no whole pack, and print as pieces. Quantities 4 and 2 do make one pack, so the
    // line counts packs and the parts need a unit to be told apart from them.
    const lines = [
      item({ ...values, colorSize: 'S', quantity: first }),
      item({ ...values, colorSize: 'M', quantity: second }),
    ];
    const quantity = first + second;
    // The amount is the merged quantity times the default price of 10, which equals the sum of the
    // two line amounts.
    expect(mergeSalesOrderItemsBySpec(lines)).toEqual([
      { ...lines[0], colorSize, quantity, amount: quantity * 10 },
    ]);
  });

  it('stay apart when anything else on the line differs', () => {
    const lines = [item({}), item({ unitPrice: 9 }), item({ barcode: '690' })];
    // Each line forms a group of its own and comes back unchanged, in the order of the input.
    expect(mergeSalesOrderItemsBySpec(lines)).toEqual(lines);
  });
});

/**
 * Draws whole cents and divides them, so every amount has at most two decimals and is at least
 * 0.01.
 */
const yuan = (max: number) => fc.integer({ min: 1, max: max * 100 }).map((cents) => cents / 100);
/**
 * The amount is drawn independently of quantity and price, which lets wide figures meet short ones
 * in a row. Pack prices also occur without a ratio or a unit name.
 */
const anyItem = fc
  .record({
    code: fc.stringMatching(/^[A-Z0-9\-中文连衣裙]{1,30}$/),
    colorSize: fc.constantFrom(undefined, '红 M', '浅灰色/加大码 XXXL'),
    quantity: fc.integer({ min: 1, max: 999 }),
    unitPrice: yuan(9999),
    isPackPrice: fc.boolean(),
    packRatio: fc.constantFrom(null, 6, 12),
    packUnitName: fc.constantFrom(null, '箱'),
    barcode: fc.constantFrom(undefined, '6901234567892'),
    amount: yuan(99_999),
  })
  .map(item);

describe.each(PAPERS)('on $name', (paper) => {
  it('no figure is ever cut or broken, and no line leaves the paper', async () => {
    await fc.assert(
      fc.property(fc.array(anyItem, { minLength: 1, maxLength: 8 }), (items) => {
        const commands = format(paper, sale(items));
        for (const command of commands) {
          if (command.type !== 'table-row') continue;
          const { cells, variant } = command;
          // The widths are allocated by the encoder's own function, with the variant of the
          // command, so the cells are laid out again from the same input.
          const widths = allocateTableColumnWidths(cells, paper.columns, variant === 'bit-image-grid');
          const lines = renderTableRowCells(cells, widths);
          cells.forEach(({ text, align }, column) => {
            const printed = lines.map((texts) => texts[column]?.trim()).join('\n');
            // Wrapping may move or drop white space, so only the other characters have to survive,
            // in their order.
            expect(printed.replace(/\s/g, '')).toBe(text.replace(/\s/g, ''));
            // A right-aligned figure must stand whole on the first line of its row. Only the end
            // is trimmed, so blank lines below it are accepted, but a break within it or an empty
            // line above it fails.
            if (align === 'right') expect(printed.trimEnd()).toBe(text);
          });
        }
        const bytes = encodeForConfig(commands, paper, paper.paperSize);
        const { lines, width } = (paper.deviceKind === 'escp2' ? readEscP2 : readEscPos)(
          bytes,
          paper.columns,
        );
        expect(width).toBeLessThanOrEqual(paper.columns);
        // Splitting at spaces and column bars leaves whole words, so an amount is found only if it
        // was printed in one piece and apart from its neighbours.
        const printed = new Set(lines.flatMap((line) => line.split(/[ │]+/)));
        // The items are merged here too, because the ticket prints one summed amount for lines
        // that differ only in colour or size.
        for (const { amount } of mergeSalesOrderItemsBySpec(items)) {
          expect(printed).toContain(formatMoney(amount));
        }
      }),
    );
  });
});
