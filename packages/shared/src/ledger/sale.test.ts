/*
 * Checks what a sale and its cancellation book: stock movements, receivable flows, receipts and
 * asset flows, and for the sale its totals and status too. Sale cases override a few fields of a
 * ready-made sale, and the `money` helper reduces a ledger to short tuples, so that one strict
 * comparison also fails on a money row too many. Receivables and receipts of a sale come back with
 * the opposite sign when it is cancelled.
 */
import { describe, expect, it } from 'vitest';
import { RETAIL_METHOD_NAMES } from '../retail/settlement.ts';
import { compileCancelSaleLedger, compileSaleLedger } from './sale.ts';
import { bookedMoney, line, pointsRules, sale } from './testing/documents.ts';

/**
 * Asset flows are split off and shortened here, the other rows by `bookedMoney`. The parameter is
 * typed after the cancellation, but a sale's ledger fits as well because it has the same members.
 */
const money = ({ assetFlows, ...rows }: ReturnType<typeof compileCancelSaleLedger>) => ({
  ...bookedMoney(rows),
  assets: assetFlows.map(({ assetType, flowType, delta, remark }) => [assetType, flowType, delta, remark]),
});

/**
 * The debt that the default sale of 100 raises, as flow type, amount, reference type and remark.
 */
const receivable = ['receivable', 100, 'sales', '销售单 SO-1 应收增加'];

describe('a sale', () => {
  it('books its rows under its bill number, its date and its user', () => {
    // Differs from the bill date, so the test can tell which of the two a row takes.
    const operatedAt = new Date('2024-03-06T01:00:00Z');
    const input = sale({ paidAmount: 100, paymentMethod: 'wechat', remark: '加急', operatedAt });
    const { stockMovements, arFlows, receipts } = compileSaleLedger(input);
    const shared = { tenantId: 't1', shopId: 'shop1', referenceNo: 'SO-1' };
    expect(stockMovements).toMatchObject([
      {
        ...shared,
        skuBusinessId: 's1',
        sku: 'A1',
        type: 'sale',
        quantity: -1,
        totalCost: -60,
        referenceType: 'sale',
        operatedBy: 'u1',
        occurredAt: input.billDate,
      },
    ]);
    // `toEqual` passes over members that are undefined, unlike the strict comparison of the flow
    // below.
    expect(receipts).toEqual([
      {
        ...shared,
        billNo: 'RCT-SO-1',
        customerId: 'c1',
        customerName: '张三',
        receiptDate: input.billDate,
        amount: 100,
        paymentMethod: 'wechat',
        referenceType: 'sales',
        remark: '加急',
        createdBy: 'u1',
      },
    ]);
    // The second flow, since the receivable comes first; it takes the 100 paid off the debt.
    expect(arFlows[1]).toStrictEqual({
      ...shared,
      partnerType: 'customer',
      partnerId: 'c1',
      flowType: 'receipt',
      amount: -100,
      referenceType: 'sales',
      occurredAt: input.billDate,
      operatedAt,
      operatedBy: 'u1',
      remark: '销售单 SO-1 实收冲销',
    });
  });

  // Both rows raise the full 100; a payment is taken off in a flow of its own, so 30 paid leaves
  // 70 owed.
  it.each([
    [undefined, 'confirmed', [receivable], []],
    [
      30,
      'partial',
      [receivable, ['receipt', -30, 'sales', '销售单 SO-1 实收冲销']],
      [['RCT-SO-1', 30, 'sales', '']],
    ],
  ])('with %s paid is %s', (paidAmount, status, ar, receipts) => {
    const ledger = compileSaleLedger(sale({ paidAmount }));
    expect(ledger.status).toBe(status);
    expect(money(ledger)).toStrictEqual({ ar, receipts, assets: [] });
  });

  it('paid from stored value moves nothing else', () => {
    // The balance of 100 is just enough. Stored value settles the sale at once, so neither a debt
    // nor a receipt appears.
    const retail = { retailEnabled: true, paymentMethod: 'balance', storedValueBalance: 100 };
    const ledger = compileSaleLedger(sale({ ...retail, paidAmount: 100 }));
    expect(ledger.status).toBe('completed');
    expect(money(ledger)).toStrictEqual({
      ar: [],
      receipts: [],
      assets: [['stored_value', 'redeem', -100, '销售单 SO-1 储值消费']],
    });
    // A discount of 100 leaves nothing to pay, so not even a redemption of zero may be written.
    const free = compileSaleLedger(sale({ ...retail, discountAmount: 100 }));
    expect(money(free)).toStrictEqual({ ar: [], receipts: [], assets: [] });
  });

  it('takes points for a discount and gives points for the rest', () => {
    const points = { effectivePointsEnabled: true, availablePointsBefore: 5000, requestedPointsUsed: 500 };
    const pointsSettings = { ...pointsRules, redeemYuan: 2 };
    // At this rate 500 points are worth 10, which joins the discount of 5: 100 - 15 = 85 to pay,
    // and points are earned on those 85, not on the 100.
    const ledger = compileSaleLedger(sale({ ...points, pointsSettings, discountAmount: 5 }));
    expect(ledger.totals).toStrictEqual({
      totalQuantity: 1,
      totalAmount: 100,
      discountAmount: 15,
      pointsUsed: 500,
      pointsDiscountAmount: 10,
      pointsEarned: 85,
      finalAmount: 85,
      paidAmount: 0,
    });
    expect(money(ledger).assets).toStrictEqual([
      ['points', 'redeem', -500, '销售单 SO-1 积分抵现'],
      ['points', 'grant', 85, '销售单 SO-1 消费获赠积分'],
    ]);
    const walkIn = compileSaleLedger(sale({ effectivePointsEnabled: true, walkIn: true }));
    expect(walkIn.assetFlows).toStrictEqual([]);
  });

  it('keeps an amount that was set on a line out of its total', () => {
    // The line keeps the 90 that was set on it, while the document total still comes to 100.
    const { totals, details } = compileSaleLedger(sale({ items: [line({ amount: 90 })] }));
    expect([details[0]?.amount, totals.totalAmount]).toStrictEqual([90, 100]);
  });

  const points = { effectivePointsEnabled: true, availablePointsBefore: 5000 };
  // 1050 points alone fail because no matching discount comes with them; with 10.5 they match, and
  // the whole-group rule refuses them instead. In the last row 47 characters become 51 with the
  // four of `RCT-`, and the payment of 1 is there so that a receipt needs a number.
  it.each([
    [{ ...points, requestedPointsUsed: 2100 }, '积分抵扣超出本单上限'],
    [{ ...points, requestedPointsUsed: 6000 }, '可用积分不足'],
    [{ ...points, requestedPointsUsed: 1050 }, '积分抵扣数量与抵扣金额不匹配'],
    [{ ...points, requestedPointsUsed: 1050, requestedPointsDiscount: 10.5 }, '抵扣积分须按整组数量使用'],
    [{ ...points, requestedPointsDiscount: 5 }, '积分抵扣数量与抵扣金额不匹配'],
    [{ requestedPointsDiscount: 5 }, '当前未开启积分功能'],
    [{ ...points, walkIn: true, requestedPointsUsed: 100 }, '散客不可使用积分抵扣'],
    [{ ...points, requestedPointsUsed: Number.NaN }, '积分抵扣参数无效'],
    [{ paymentMethod: 'balance', paidAmount: 100, storedValueBalance: 500 }, '当前已关闭储值消费'],
    [{ retailEnabled: true, paidAmount: 99.99 }, '零售单据须全额结清'],
    [{ retailEnabled: true, paidAmount: 100, paymentMethod: 'other' }, `请选择${RETAIL_METHOD_NAMES}`],
    [{ retailEnabled: true, paidAmount: 100, paymentMethod: 'balance' }, '储值余额不足'],
    [{ items: [line({ quantity: 1.5, measureUnit: null })] }, '商品数量与计量单位不符'],
    [{ billNo: 'x'.repeat(47), paidAmount: 1 }, 'bill number exceeds the 50-char storage limit (got 51)'],
  ])('with %o is refused: %s', (fields, message) => {
    expect(() => compileSaleLedger(sale(fields))).toThrow(message);
  });
});

describe('the cancellation of a sale', () => {
  const cancelledAt = new Date('2024-03-07T02:00:00Z');
  // The first line brings its total cost, which is used as it stands. The second has none, so its
  // cost is 3 x 3.335 = 10.005, rounded to 10.01.
  const cancellation = {
    tenantId: 't1',
    shopId: 'shop1',
    billNo: 'SO-1',
    cancelledBy: 'u2',
    cancelledAt,
    customerId: 'c1',
    customerName: '张三',
    finalAmount: 100,
    embeddedPaidAmount: 30,
    paymentMethod: 'cash',
    details: [
      { skuBusinessId: 's1', sku: 'A1', quantity: 2, totalCost: 12.5, packRatio: 12, isPackPrice: true },
      { skuBusinessId: 's2', quantity: 3, unitCost: 3.335, totalCost: null },
    ],
  };
  const reversal = ['receivable', -100, 'sales_cancellation', '[作废红冲] 销售单 SO-1 应收减少'];

  it('brings the goods back and reverses the money that came with the sale', () => {
    const ledger = compileCancelSaleLedger(cancellation);
    const back = { type: 'sale_return', referenceType: 'sales_cancellation', occurredAt: cancelledAt };
    expect(ledger.stockMovements).toMatchObject([
      { ...back, quantity: 2, totalCost: 12.5, packRatio: 12, isPackPrice: true, operatedBy: 'u2' },
      { ...back, quantity: 3, totalCost: 10.01 },
    ]);
    // The two flows together take off 70, just what a sale of 100 with 30 paid had left open.
    expect(money(ledger)).toStrictEqual({
      ar: [reversal, ['receipt', 30, 'sales_cancellation', '[作废红冲] 销售单 SO-1 实收回退']],
      receipts: [['RCT-CAN-SO-1', -30, 'sales_cancellation', '[作废红冲] 订单作废红冲 (单号：SO-1)']],
      assets: [],
    });
  });

  // With nothing paid, only the debt is reversed. A sale paid in full from stored value raised no
  // debt, so no money row at all is expected.
  it.each([
    ['on account', { embeddedPaidAmount: 0 }, [reversal]],
    ['paid from stored value', { embeddedPaidAmount: 100, paymentMethod: 'balance' }, []],
  ])('%s has no receipt to reverse', (_, fields, ar) => {
    expect(money(compileCancelSaleLedger({ ...cancellation, ...fields }))).toStrictEqual({
      ar,
      receipts: [],
      assets: [],
    });
  });
});
