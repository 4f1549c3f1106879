import * as fc from 'fast-check';
import { describe, expect, it } from 'vitest';
import { toCents } from '../money/amount.ts';
import {
  allocateNegotiatedReturnPartAmounts,
  expandMultiLineSkuReturnItems,
  quoteRetailReturn,
  quoteRetailReturnPoints,
} from './return-quote.ts';
import {
  evaluateRetailReturnRefundMethod,
  evaluateRetailReturnRefundPolicy,
  resolveLinkedReturnLineIds,
} from './return-refund.ts';

describe('the original line of a returned item', () => {
  const version = (id: string, eventType: string, skuBusinessId: string, lineBusinessId = id) => ({
    id,
    eventType,
    lineBusinessId,
    skuBusinessId,
  });
  const originalDetailsHistory = [
    version('a', 'created', 'RED'),
    version('a2', 'modified', 'RED', 'a'),
    version('b', 'created', 'RED'),
    version('c', 'created', 'BLUE'),
  ];
  const resolve = (...returnItems: { originalDetailId?: string; skuBusinessId: string }[]) => {
    const result = resolveLinkedReturnLineIds({ returnItems, originalDetailsHistory });
    return result.ok ? result.resolvedOriginalDetailIds : result.message;
  };

  it.each([
    [
      'through any of its versions',
      [
        { originalDetailId: 'a2', skuBusinessId: 'RED' },
        { originalDetailId: 'a', skuBusinessId: 'RED' },
      ],
      ['a', 'a'],
    ],
    ['by its SKU', [{ skuBusinessId: 'BLUE' }], ['c']],
    [
      'not when the SKU stands on two lines',
      [{ skuBusinessId: 'RED' }],
      '原单存在多条同规格商品行，请指定原单明细',
    ],
    ['not when the SKU differs', [{ originalDetailId: 'a', skuBusinessId: 'BLUE' }], '请关联原单商品行'],
    [
      'not when the version is unknown',
      [{ originalDetailId: 'x', skuBusinessId: 'RED' }],
      '请关联原单商品行',
    ],
    ['not without items', [], '请关联原单商品行'],
  ])('is found %s', (_, items, result) => {
    expect(resolve(...items)).toEqual(result);
  });
});

const SALE_UNPAID = '原单尚未付清，零售模式下不能退款，请作废原单后重新开单';

it.each([
  [{ netAmount: 5, paymentMethod: 'other' }, true],
  [{ netAmount: -0.004 }, true],
  [{ originalOrderMethod: undefined, walkIn: true }, '散户退款需要可核实的原单'],
  [{ originalOrderMethod: undefined, retailEnabled: false }, '关闭零售后需要可核实原支付方式'],
  [{ paidAmount: -30 }, '原路退款须全额结清'],
  [{ paymentMethod: 'cash' }, '退款方式与原单不一致'],
  [{ originalOrderMethod: undefined }, '退款方式与原单不一致'],
  [{ originalOrderMethod: undefined, paymentMethod: 'balance' }, true],
  [{ retailEnabled: false, owed: 20, paidAmount: -30 }, true],
  [{ retailEnabled: false, owed: 20 }, '原路退款须全额结清'],
  [{ originalOrderMethod: undefined, paymentMethod: 'balance', unpaidOfSale: 9 }, SALE_UNPAID],
])('a refund of a WeChat sale with %o', (change, expected) => {
  const refund = {
    retailEnabled: true,
    originalOrderMethod: 'wechat',
    paymentMethod: 'wechat',
    netAmount: -50,
    paidAmount: -50,
  };
  const verdict = evaluateRetailReturnRefundMethod({ ...refund, ...change });
  expect(verdict.ok || verdict.message).toBe(expected);
});

describe('the refund policy of a return', () => {
  const document = { tenantId: 'T', billNo: 'S' };
  const line = {
    ...document,
    productBusinessId: 'P',
    skuBusinessId: 'RED',
    totalCost: null,
    unitCostSnapshot: null,
  };
  /** One line of 110.00 less a discount of 10.00, of which `quantity` pieces came back for `refund`. */
  const evaluate = (quantity: number, refund: number, change: object = {}) => {
    const returned = { tenantId: 'T', billNo: 'E' };
    return evaluateRetailReturnRefundPolicy({
      retailEnabled: true,
      retailEverEnabled: true,
      originalOrderMethod: 'cash',
      paymentMethod: 'cash',
      netAmount: -refund,
      paidAmount: -refund,
      originalOrder: { ...document, totalAmount: 110, discountAmount: 10, finalAmount: 100 },
      originalOpeningDetails: [{ ...line, id: 'a', lineBusinessId: 'L', amount: 110, quantity: 3 }],
      openingIdByEventId: new Map([['a', 'a']]),
      touchedOpeningIds: ['a'],
      activeExchanges: quantity
        ? [
            {
              ...returned,
              outTotalAmount: 0,
              returnTotalAmount: refund,
              discountAmount: 0,
              netAmount: -refund,
            },
          ]
        : [],
      activeReturnDetails: quantity
        ? [{ ...line, ...returned, lineBusinessId: 'R', amount: refund, quantity, originalDetailId: 'a' }]
        : [],
      activeOutDetails: [],
      ...change,
    });
  };

  it.each([
    [1, 33.33, true],
    [1, 33.34, '退款金额须与原商品累计折后可退金额一致'],
    [1, 33.32, '退款金额须与原商品累计折后可退金额一致'],
    [3, 100, true],
    [4, 100, '退货数量超出原单可退范围'],
    [0, 0, true],
  ])('holds %d pieces for %d yuan to what the line is worth', (quantity, refund, expected) => {
    const verdict = evaluate(quantity, refund);
    expect(verdict.enforceRefundPolicy).toBe(true);
    expect(verdict.ok || verdict.message).toBe(expected);
  });

  it('refuses a line of another sale', () => {
    expect(evaluate(1, 33.33, { touchedOpeningIds: ['x'] })).toMatchObject({
      ok: false,
      message: '请关联原单商品行',
    });
  });

  it('leaves a wholesale return alone, but not a refund of a sale made under it', () => {
    const wholesale = { retailEnabled: false, retailEverEnabled: false };
    expect(evaluate(1, 50, wholesale)).toEqual({
      ok: true,
      enforceRefundPolicy: false,
      originalDiscountedLines: [{ id: 'a', lineBusinessId: 'L', quantity: 3, netAmount: 100 }],
    });
    expect(evaluate(1, 50, { ...wholesale, retailEverEnabled: true }).ok).toBe(false);
    expect(evaluate(1, 50, { ...wholesale, paymentMethod: 'balance' }).ok).toBe(false);
  });
});

function quoteLine(
  id: string,
  quantity: number,
  net: number,
  used: { usedQty?: number; usedAmount?: number } = {},
) {
  const original = {
    id,
    skuBusinessId: 'RED',
    productBusinessId: 'P',
    colorName: '红',
    sizeName: 'M',
    quantity,
  };
  return { original, net, usedQty: 0, usedAmount: 0, ...used };
}

const LINES = [quoteLine('a', 3, 30), quoteLine('b', 4, 80)];
const INDEX = new Map([
  ['a', 'a'],
  ['b', 'b'],
]);

describe('the quote of a return', () => {
  const quote = (items: Parameters<typeof quoteRetailReturn>[1], lines = LINES) =>
    quoteRetailReturn({ openingIdByEventId: INDEX, lines }, items).map((part) => [
      part.original.id,
      part.quantity,
      part.amount,
    ]);

  it('takes from the lines in turn, each at its own price', () => {
    expect(quote([{ skuBusinessId: 'RED', quantity: 5 }])).toEqual([
      ['a', 3, 30],
      ['b', 2, 40],
    ]);
    expect(quote([{ productBusinessId: 'P', sizeName: 'M', quantity: 1 }])).toEqual([['a', 1, 10]]);
    expect(quote([{ skuBusinessId: 'RED', quantity: 0 }])).toEqual([]);
  });

  it('serves items that name their line first, and lists them where they stand', () => {
    const items = [
      { skuBusinessId: 'RED', quantity: 4 },
      { skuBusinessId: 'RED', quantity: 2, originalDetailId: 'a' },
    ];
    expect(quote(items)).toEqual([
      ['a', 1, 10],
      ['b', 3, 60],
      ['a', 2, 20],
    ]);
  });

  it('continues where earlier refunds ended', () => {
    const line = quoteLine('a', 3, 100, { usedQty: 1, usedAmount: 33.33 });
    expect(quote([{ skuBusinessId: 'RED', quantity: 1 }], [line])).toEqual([['a', 1, 33.34]]);
  });

  it.each([
    { skuBusinessId: 'RED', quantity: 8 },
    { skuBusinessId: 'RED', quantity: -1 },
    { skuBusinessId: 'RED', quantity: 1, originalDetailId: 'x' },
    { productBusinessId: 'P', colorName: '蓝', quantity: 1 },
  ])('refuses what the lines cannot cover: %o', (item) => {
    expect(() => quote([item])).toThrow('商品或数量超出原单可退范围');
  });

  it('includes the points of the returned goods', () => {
    const source = {
      openingIdByEventId: INDEX,
      lines: LINES,
      originalPointsUsed: 100,
      originalPointsEarned: 11,
      originalLinesForPoints: [{ id: 'a', lineBusinessId: 'L', quantity: 2, netAmount: 30 }],
      priorActiveExchanges: [],
      priorActiveQtyByLine: new Map(),
    };
    expect(quoteRetailReturnPoints(source, new Map([['a', 1]]))).toEqual({
      pointsRefunded: 50,
      pointsClawedBack: 6,
    });
  });
});

describe('a negotiated amount', () => {
  it.each([
    [10, [1, 1, 1], [3.33, 3.33, 3.34]],
    [10, [0, 0], [0, 0]],
    [0.01, [1, 1], [0.01, 0]],
    // Rounding each half cent up would leave the last part a negative amount.
    [0.02, [1, 1, 1, 1], [0.01, 0.01, 0, 0]],
  ])('of %d over %o is %o', (total, quantities, amounts) => {
    expect(allocateNegotiatedReturnPartAmounts(total, quantities)).toEqual(amounts);
  });

  it('is always split whole, with no part below nothing', async () => {
    const quantities = fc.array(fc.integer({ min: 1, max: 9 }), { minLength: 1, maxLength: 12 });
    await fc.assert(
      fc.property(fc.nat(2000), quantities, (cents, generated) => {
        const parts = allocateNegotiatedReturnPartAmounts(cents / 100, generated);
        expect(Math.min(...parts)).toBeGreaterThanOrEqual(0);
        expect(parts.reduce((sum, part) => sum + toCents(part), 0)).toBe(cents);
      }),
    );
  });
});

describe('an item whose SKU stands on two original lines', () => {
  interface Returned {
    readonly quantity: number;
    readonly amount: number;
    readonly originalDetailId?: string;
  }
  const expand = (item: Returned, retailEnabled: boolean, ...others: readonly Returned[]) => {
    const result = expandMultiLineSkuReturnItems({
      outItems: [],
      returnItems: [item, ...others].map((each) => ({ skuBusinessId: 'RED', unitPrice: 0, ...each })),
      retailEnabled,
      retailEverEnabled: retailEnabled,
      paymentMethod: 'cash',
      quoteLines: LINES,
      openingIdByEventId: INDEX,
      openingsBySku: new Map([['RED', LINES.map(({ original }) => original)]]),
    });
    if (!result.ok) return result.message;
    return result.items.map((each) => [each.originalDetailId, each.quantity, each.unitPrice, each.amount]);
  };
  const quoted = [
    ['a', 3, 10, 30],
    ['b', 2, 20, 40],
  ];

  it('is split over them at the quoted amounts under the refund policy', () => {
    expect(expand({ quantity: 5, amount: 60 }, true)).toEqual(quoted);
    expect(expand({ quantity: 5, amount: 70 }, true)).toEqual(quoted);
    expect(expand({ quantity: 5, amount: 70.01 }, true)).toBe('退货金额超出原单可退上限');
  });

  it('gets what the items that name their line leave', () => {
    expect(
      expand({ quantity: 4, amount: 80 }, true, { quantity: 3, amount: 30, originalDetailId: 'a' }),
    ).toEqual([
      ['b', 4, 20, 80],
      ['a', 3, 0, 30],
    ]);
  });

  it('keeps the negotiated amount without it', () => {
    expect(expand({ quantity: 5, amount: 50 }, false)).toEqual([
      ['a', 3, 10, 30],
      ['b', 2, 10, 20],
    ]);
    expect(expand({ quantity: 5, amount: 70 }, false)).toEqual(quoted);
  });

  it('stays as it is when it names its line or needs more than there is', () => {
    expect(expand({ quantity: 1, amount: 9, originalDetailId: 'b' }, true)).toEqual([['b', 1, 0, 9]]);
    expect(expand({ quantity: 8, amount: 9 }, true)).toEqual([[undefined, 8, 0, 9]]);
  });
});
