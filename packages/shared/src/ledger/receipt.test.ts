/*
 * Checks the ledger rows that top-ups, voidings, receipts for open documents and points
 * adjustments compile to, and the messages they are refused with. Each group starts from one
 * accepted input and overrides a few fields, so a refusal can be traced to the fields in its row.
 * Inputs that break two rules at once pin down which check speaks first.
 */
import { describe, expect, it } from 'vitest';
import { TOP_UP_NEEDS_TENDER } from '../retail/settlement.ts';
import { compilePointsAdjustLedger } from './points-adjustment.ts';
import { compileCancelReceiptLedger, compileLinkedReceiptLedger, compileTopUpLedger } from './receipt.ts';

const billDate = new Date('2024-03-05T08:00:00Z');
/**
 * The bill number already carries the receipt prefix. The expected rows have `RC-1` as reference
 * and `RCT-RC-1` as the receipt's own number, so the prefix must not be doubled.
 */
const event = {
  tenantId: 't1',
  shopId: 'shop1',
  customerId: 'c1',
  customerName: '张三',
  billNo: 'RCT-RC-1',
  billDate,
  operatedBy: 'u1',
  paymentMethod: 'wechat',
  amount: 100,
};

describe('a top-up', () => {
  const topUp = { ...event, walkIn: false };

  it('raises the stored value of the customer by the money received', () => {
    // 10.005 holds half a cent and must be booked as 10.01 in both rows; the blank remark must
    // fall back to the default text.
    const { receipt, assetFlow } = compileTopUpLedger({ ...topUp, amount: 10.005, remark: ' ' });
    const shared = { referenceType: 'manual_receipt', referenceNo: 'RC-1', remark: '储值充值: 张三' };
    expect(receipt).toMatchObject({
      ...shared,
      billNo: 'RCT-RC-1',
      amount: 10.01,
      receiptKind: 'stored_value_top_up',
      paymentMethod: 'wechat',
    });
    expect(assetFlow).toMatchObject({
      ...shared,
      assetType: 'stored_value',
      flowType: 'grant',
      delta: 10.01,
      operatedAt: billDate,
    });
  });

  // The first row breaks two rules, the walk-in and the tender, and expects the walk-in message.
  it.each([
    [{ walkIn: true, paymentMethod: 'other' }, '储值仅限具名客户'],
    [{ paymentMethod: 'other' }, TOP_UP_NEEDS_TENDER],
    [{ amount: 0 }, '充值金额必须大于 0'],
  ])('with %o is refused: %s', (fields, message) => {
    expect(() => compileTopUpLedger({ ...topUp, ...fields })).toThrow(message);
  });
});

describe('the voiding of a receipt', () => {
  // The first two shares add up to the 100 received; the third is zero and must leave no row
  // behind.
  const voiding = {
    ...event,
    sourceBillNo: 'RC-1',
    referenceType: 'manual_receipt',
    storedValueBalance: 0,
    deallocations: [
      { orderTable: 'sales_orders', orderBillNo: 'SO-1', allocatedAmount: 60 },
      { orderTable: 'sales_exchanges', orderBillNo: 'EX-1', allocatedAmount: 40 },
      { orderTable: 'sales_orders', orderBillNo: 'SO-2', allocatedAmount: 0 },
    ],
  };

  it.each([
    [
      false,
      'manual_receipt_cancellation',
      [
        ['SO-1', -60],
        ['EX-1', -40],
      ],
    ],
    [true, 'auto_receipt_cancellation', []],
  ])('gives the debt back (automatic: %s)', (automatic, referenceType, taken) => {
    const { receipt, arFlows, allocations } = compileCancelReceiptLedger({ ...voiding, automatic });
    const shared = { referenceType, referenceNo: 'RC-1', remark: '作废收款单 RC-1' };
    expect(receipt).toMatchObject({
      ...shared,
      billNo: 'RCT-CAN-RC-1',
      amount: -100,
      receiptKind: undefined,
    });
    expect(arFlows).toMatchObject([{ ...shared, flowType: 'receipt', amount: 100 }]);
    expect(allocations.map(({ orderBillNo, amount }) => [orderBillNo, amount])).toStrictEqual(taken);
    // `every` is true for an empty list, so in the automatic case only the comparison before this
    // one proves anything about the allocations.
    expect(
      allocations.every(({ action, sourceBillNo }) => action === 'cancel' && sourceBillNo === 'RC-1'),
    ).toBe(true);
  });

  it('of a top-up writes the receipt alone, for as long as the stored value is there', () => {
    const topUp = { ...voiding, receiptKind: 'stored_value_top_up' };
    const { receipt, ...rows } = compileCancelReceiptLedger({ ...topUp, storedValueBalance: 100 });
    expect(receipt).toMatchObject({
      amount: -100,
      receiptKind: 'stored_value_top_up',
      remark: '充值作废: 张三',
    });
    expect(rows).toStrictEqual({ arFlows: [], assetFlows: [], allocations: [] });
    // 99.99 is one cent short of the 100 to be taken back, while a balance of exactly 100 passes
    // above.
    expect(() => compileCancelReceiptLedger({ ...topUp, storedValueBalance: 99.99 })).toThrow('储值余额不足');
  });

  it.each([
    [{ referenceType: 'sales' }, '仅支持作废手动收款单'],
    [{ amount: 0 }, '收款金额必须大于0'],
  ])('with %o is refused: %s', (fields, message) => {
    expect(() => compileCancelReceiptLedger({ ...voiding, ...fields })).toThrow(message);
  });
});

describe('a receipt for open documents', () => {
  const order = (billNo: string, finalAmount: number, effectivePaidAmount: number) => ({
    id: `id-${billNo}`,
    orderTable: 'sales_orders',
    billNo,
    finalAmount,
    effectivePaidAmount,
  });
  // A lacks 70 and B lacks 50, with a fully paid document between them, so a skipped entry must
  // not shift the share of the one that follows.
  const linked = {
    ...event,
    retailEnabled: false,
    linkedOrders: [order('A', 100, 30), order('paid', 10, 10), order('B', 50, 0)],
  };

  it.each([
    [
      100,
      [
        ['A', 70, 100, 'completed'],
        ['B', 30, 30, 'partial'],
      ],
    ],
    [
      200,
      [
        ['A', 70, 100, 'completed'],
        ['B', 50, 50, 'completed'],
      ],
    ],
  ])('of %s pays them in their order', (amount, paid) => {
    const ledger = compileLinkedReceiptLedger({ ...linked, amount });
    expect(ledger.receipt).toMatchObject({
      billNo: 'RCT-RC-1',
      amount,
      referenceNo: 'A,B',
      remark: '关联收款: A,B',
    });
    // The whole receipt lowers the debt even where the documents take less: of 200 they take 120,
    // and the flow still reads -200.
    expect(ledger.arFlows).toMatchObject([{ flowType: 'receipt', amount: -amount, referenceNo: 'RC-1' }]);
    expect(
      ledger.allocationSummaries.map(({ billNo, allocatedAmount, paidAmount, status }) => [
        billNo,
        allocatedAmount,
        paidAmount,
        status,
      ]),
    ).toStrictEqual(paid);
    expect(ledger.allocations.map(({ orderBillNo, amount: taken }) => [orderBillNo, taken])).toStrictEqual(
      paid.map(([billNo, allocated]) => [billNo, allocated]),
    );
  });

  it('names itself when no document takes anything', () => {
    // The only document is already paid, so no document number is left to refer to and the
    // receipt's own number is used.
    const { receipt, allocations } = compileLinkedReceiptLedger({
      ...linked,
      linkedOrders: [order('A', 1, 1)],
    });
    expect(receipt).toMatchObject({ referenceNo: 'RC-1', remark: '关联收款: ' });
    expect(allocations).toStrictEqual([]);
  });

  // 0.004 is above zero but rounds to zero cents, which is refused like zero. In the first row
  // both retail mode and the tender are wrong, and retail mode is reported.
  it.each([
    [{ retailEnabled: true, paymentMethod: 'balance' }, '零售模式不支持挂账收款'],
    [{ paymentMethod: 'balance' }, '储值方式不可用于挂账收款'],
    [{ amount: 0.004 }, '收款金额必须大于0'],
  ])('with %o is refused: %s', (fields, message) => {
    expect(() => compileLinkedReceiptLedger({ ...linked, ...fields })).toThrow(message);
  });
});

describe('a points adjustment', () => {
  // The balance of 20.9 lets 20 points go but not 21, as the refusals below show.
  const adjustment = {
    tenantId: 't1',
    shopId: 'shop1',
    customerId: 'c1',
    pointsEnabled: true,
    walkIn: false,
    delta: -20,
    currentBalance: 20.9,
    reason: ' 补录 ',
    referenceNo: 'PA-1',
    operatedBy: 'u1',
    occurredAt: billDate,
  };

  it('is one flow with its reason', () => {
    expect(compilePointsAdjustLedger(adjustment)).toStrictEqual({
      assetFlow: {
        tenantId: 't1',
        shopId: 'shop1',
        customerId: 'c1',
        assetType: 'points',
        flowType: 'adjust',
        delta: -20,
        referenceType: 'points_manual_adjust',
        referenceNo: 'PA-1',
        occurredAt: billDate,
        operatedAt: billDate,
        operatedBy: 'u1',
        remark: '补录',
      },
    });
  });

  // The last two rows break two rules each: the walk-in is reported before the zero delta, and
  // disabled points before the walk-in.
  it.each([
    [{ delta: -21 }, '可用积分不足'],
    [{ delta: 1.5 }, '调整积分必须为非零整数'],
    [{ reason: ' ' }, '调整积分须填写原因'],
    [{ walkIn: true, delta: 0 }, '散客不支持积分调整'],
    [{ pointsEnabled: false, walkIn: true }, '当前未开启零售积分功能'],
  ])('with %o is refused: %s', (fields, message) => {
    expect(() => compilePointsAdjustLedger({ ...adjustment, ...fields })).toThrow(message);
  });
});
