/*
 * Checks with fixed numbers which rows an exchange and its cancellation book. The helpers `money`
 * and `stock` reduce a compiled ledger to short tuples, and strict comparison then fails on a
 * surplus row as well as on a missing one. The first suite covers settlement in money, by return
 * credit and from stored value, followed by the refusals; the second reverses a stored exchange
 * with varying amounts.
 */
import { describe, expect, it } from 'vitest';
import { compileCancelExchangeLedger, compileExchangeLedger } from './exchange.ts';
import { bookedMoney, exchange, line } from './testing/documents.ts';

/**
 * The cancellation's result has just the row lists that both compilers return, so the helpers
 * accept either ledger.
 */
type Ledger = ReturnType<typeof compileCancelExchangeLedger>;

/**
 * Receivable flows and receipts go through the shared `bookedMoney`; asset flows and allocations
 * are reduced here, to signed values.
 */
const money = ({ assetFlows, allocations, ...rows }: Ledger) => ({
  ...bookedMoney(rows),
  assets: assetFlows.map(({ flowType, delta, referenceType }) => [flowType, delta, referenceType]),
  allocations: allocations.map(({ orderBillNo, action, amount }) => [orderBillNo, action, amount]),
});

const stock = ({ stockMovements }: Ledger) =>
  stockMovements.map(({ skuBusinessId, type, quantity, totalCost, referenceType }) => [
    skuBusinessId,
    type,
    quantity,
    totalCost,
    referenceType,
  ]);

/**
 * The expected money of a ledger without any; a case spreads it and overrides the lists it fills.
 */
const nothing = { ar: [], receipts: [], assets: [], allocations: [] };

describe('an exchange', () => {
  // Worth 2 × 50 = 100. The original line cost 100 for 3 units, so the 2 that come back cost
  // 66.67.
  const returned = line({
    skuBusinessId: 's1',
    quantity: 2,
    unitPrice: 50,
    originalDetailId: 'd1',
    originalLineCost: { totalCost: 100, baseQty: 3 },
  });
  // Worth 3 × 62 = 186. The stock holds 9 units for 90, so 3 units leave at a cost of 30.
  const out = line({
    skuBusinessId: 's2',
    quantity: 3,
    unitPrice: 62,
    preciseCost: { inventoryValue: 90, inventoryQty: 9 },
  });

  // The net is 186 - (100 + 6) = 80 and is paid in full, so the two receivable flows, 80 and -80,
  // cancel out. The total quantity of 5 counts both directions without a sign.
  it('takes goods back at the cost they left with and hands others out', () => {
    const ledger = compileExchangeLedger(
      exchange({
        returnItems: [returned],
        outItems: [out],
        discountAmount: 6,
        paidAmount: 80,
        remark: '换大',
      }),
    );
    expect(ledger.totals).toStrictEqual({
      totalReturnAmount: 100,
      totalOutAmount: 186,
      netAmount: 80,
      discountAmount: 6,
      paidAmount: 80,
      totalQuantity: 5,
    });
    expect(ledger.paymentMethod).toBe('cash');
    expect(ledger.returnDetails).toMatchObject([{ lineIndex: 1, originalDetailId: 'd1', totalCost: 66.67 }]);
    expect(stock(ledger)).toStrictEqual([
      ['s1', 'sale_return', 2, 66.67, 'sales_exchange_in'],
      ['s2', 'sale', -3, -30, 'sales_exchange_out'],
    ]);
    expect(money(ledger)).toStrictEqual({
      ...nothing,
      ar: [
        ['receivable', 80, 'sales_exchange_in', '销售退换货 EX-1 债权调整'],
        ['receipt', -80, 'sales_exchange_out', '销售退换货 EX-1 补款冲销'],
      ],
      receipts: [['RCT-EX-1', 80, 'sales_exchange_out', '换大']],
    });
  });

  // 9.999 becomes 10.00 before it's booked, and the receivable flow takes off the same rounded
  // amount; otherwise receipt and account would drift apart.
  it('books what was paid in whole cents', () => {
    const { receipts, arFlows } = compileExchangeLedger(exchange({ outItems: [out], paidAmount: 9.999 }));
    expect([receipts[0]?.amount, arFlows[1]?.amount]).toEqual([10, -10]);
  });

  // The shop owes 100 and pays out 30. The flows of -100 and 30 leave a credit of 70 on the
  // account, which is just what the allocation gives to SO-1.
  it('leaves what it does not refund to the open documents of the customer', () => {
    const credit = { orderTable: 'sales_orders', orderBillNo: 'SO-1', allocatedAmount: 70 };
    const ledger = compileExchangeLedger(
      exchange({ returnItems: [returned], paidAmount: -30, returnCreditAllocations: [credit] }),
    );
    expect(money(ledger)).toStrictEqual({
      ar: [
        ['receipt', -100, 'sales_exchange_in', '销售退换货 EX-1 债权调整'],
        ['receivable', 30, 'sales_exchange_out', '销售退换货 EX-1 退差价冲销'],
      ],
      receipts: [['RCT-EX-1', -30, 'sales_exchange_out', '']],
      assets: [],
      allocations: [['SO-1', 'create', 70]],
    });
    expect(ledger.allocations[0]).toMatchObject({
      sourceType: 'sales_exchange_return',
      sourceBillNo: 'EX-1',
    });
  });

  // The balance of 200 covers one `out` line at 186 but not two at 372.
  const retail = { retailEnabled: true, paymentMethod: 'balance', storedValueBalance: 200 };

  // In the third case the two sides are worth the same, so stored value doesn't move. In the last
  // one the original sale is unknown: the 200 refunded and 50 clawed-back points are dropped,
  // while the 8 points earned by the new goods stay.
  it.each([
    [{ outItems: [out], paidAmount: 186 }, [['redeem', -186, 'sales_exchange_out']]],
    [
      {
        returnItems: [returned],
        paidAmount: -100,
        originalOrderMethod: 'balance',
        pointsRefunded: 200,
        pointsClawback: 50,
      },
      [
        ['refund', 100, 'sales_exchange_in'],
        ['refund', 200, 'sales_exchange_in'],
        ['clawback', -50, 'sales_exchange_in'],
      ],
    ],
    [{ returnItems: [returned], outItems: [line()] }, []],
    [
      {
        hasOriginalOrder: false,
        returnItems: [returned],
        outItems: [line()],
        pointsRefunded: 200,
        pointsClawback: 50,
        pointsEarned: 8,
      },
      [['grant', 8, 'sales_exchange_out']],
    ],
  ])('settled from stored value with %o moves only the assets %j', (fields, assets) => {
    // Spreading `nothing` also asserts that a stored-value settlement books no receivable flow and
    // no receipt.
    expect(money(compileExchangeLedger(exchange({ ...retail, ...fields })))).toStrictEqual({
      ...nothing,
      assets,
    });
  });

  // The cases fail in turn on a partial payment of 100 out of 186, on 372 against a balance of
  // 200, on stored-value spending being switched off, on a refund to a walk-in customer, and on a
  // refund method that differs from the original order's. The last case doesn't spread `retail`:
  // `storedValueEverEnabled` brings the refund rule in.
  it.each([
    [{ ...retail, outItems: [out], paidAmount: 100 }, '零售单据须全额结清'],
    [{ ...retail, outItems: [out, out], paidAmount: 372 }, '储值余额不足'],
    [{ ...retail, retailEnabled: false, outItems: [out], paidAmount: 186 }, '当前已关闭储值消费'],
    [{ ...retail, returnItems: [returned], paidAmount: -100, walkIn: true }, '散户退款需要可核实的原单'],
    [
      {
        returnItems: [returned],
        paidAmount: -100,
        storedValueEverEnabled: true,
        originalOrderMethod: 'wechat',
      },
      '退款方式与原单不一致',
    ],
  ])('with %o is refused: %s', (fields, message) => {
    expect(() => compileExchangeLedger(exchange(fields))).toThrow(message);
  });
});

describe('the cancellation of an exchange', () => {
  // The stored lines differ on purpose: the returned one has a total cost, negative here, and the
  // outgoing one has just a unit cost.
  const cancellation = {
    tenantId: 't1',
    shopId: 'shop1',
    billNo: 'EX-1',
    customerId: 'c1',
    customerName: '张三',
    cancelledBy: 'u2',
    cancelledAt: new Date('2024-03-07T02:00:00Z'),
    netAmount: 80,
    paidAmount: 80,
    storedValueBalance: 0,
    returnDetails: [{ skuBusinessId: 's1', quantity: 2, totalCost: -66.67 }],
    outDetails: [{ skuBusinessId: 's2', quantity: 1, unitCost: 3.335 }],
  };
  const remark = '[作废红冲] 销售退换货 EX-1 ';
  const receiptRemark = '[作废红冲] 销售换货作废 (单号：EX-1)';

  // The sign of the stored cost doesn't decide the result: -66.67 is booked as -66.67 because the
  // goods leave again. Without a total, 1 × 3.335 is rounded to 3.34.
  it('moves the goods the other way', () => {
    expect(stock(compileCancelExchangeLedger(cancellation))).toStrictEqual([
      ['s1', 'sale', -2, -66.67, 'sales_exchange_in_cancel'],
      ['s2', 'sale_return', 1, 3.34, 'sales_exchange_out_cancel'],
    ]);
  });

  // In the second case a refund of 20 comes back as a receipt of 20, and the empty remark is kept
  // instead of being replaced by the default. The third shows that a net of zero still books one
  // receivable flow, with a plain 0, but no receipt.
  it.each([
    [
      { netAmount: 80, paidAmount: 80 },
      [
        ['receipt', -80, 'sales_exchange_in_cancel', `${remark}债权恢复`],
        ['receivable', 80, 'sales_exchange_out_cancel', `${remark}退款回退`],
      ],
      [['RCT-CAN-EX-1', -80, 'sales_exchange_out_cancel', receiptRemark]],
    ],
    [
      { netAmount: -50, paidAmount: -20, receiptRemark: '' },
      [
        ['receivable', 50, 'sales_exchange_in_cancel', `${remark}债权恢复`],
        ['receipt', -20, 'sales_exchange_out_cancel', `${remark}实收回退`],
      ],
      [['RCT-CAN-EX-1', 20, 'sales_exchange_out_cancel', '']],
    ],
    [
      { netAmount: 0, paidAmount: 0 },
      [['receivable', 0, 'sales_exchange_in_cancel', `${remark}债权恢复`]],
      [],
    ],
  ])('with %o reverses its money', (amounts, ar, receipts) => {
    expect(money(compileCancelExchangeLedger({ ...cancellation, ...amounts }))).toStrictEqual({
      ...nothing,
      ar,
      receipts,
    });
  });

  // The credit of 12.5 comes back as -12.5 whatever the payment method, and the zero for SO-2
  // leaves no row. A net of 0 owed the customer nothing, so the deallocations passed in are
  // ignored.
  it.each([
    [-80, 'cash', [['SO-1', 'cancel', -12.5]]],
    [-80, 'balance', [['SO-1', 'cancel', -12.5]]],
    [0, 'cash', []],
  ])('of net %s paid by %s takes back the return credit %j', (netAmount, paymentMethod, allocations) => {
    const orderTable = 'sales_orders';
    const returnCreditDeallocations = [
      { orderTable, orderBillNo: 'SO-1', allocatedAmount: 12.5 },
      { orderTable, orderBillNo: 'SO-2', allocatedAmount: 0 },
    ];
    // A balance of 80 is exactly enough to undo the 80 refunded in the `balance` case, so the
    // check on stored value passes.
    const fields = {
      netAmount,
      paymentMethod,
      paidAmount: 0,
      storedValueBalance: 80,
      returnCreditDeallocations,
    };
    expect(money(compileCancelExchangeLedger({ ...cancellation, ...fields })).allocations).toStrictEqual(
      allocations,
    );
  });

  // Taking back 30 from a balance of 20 would leave -10 and is refused; from 30 it leaves 0 and
  // passes. Even then no money or asset row is written.
  it('needs the stored value that the exchange refunded', () => {
    const refund = { ...cancellation, paymentMethod: 'balance', netAmount: -30, paidAmount: -30 };
    expect(() => compileCancelExchangeLedger({ ...refund, storedValueBalance: 20 })).toThrow('储值余额不足');
    expect(money(compileCancelExchangeLedger({ ...refund, storedValueBalance: 30 }))).toStrictEqual(nothing);
  });
});
