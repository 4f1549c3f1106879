/*
 * Runs one sale, one exchange, one refund and one wallet deposit through building, summing and
 * sharing, then compares the shared form with the customer's wording.
 */
import { expect, it } from 'vitest';
import { customerStatementSnapshotSchema } from '../server-api/index.ts';
import {
  buildCustomerStatementSnapshotFromSummary,
  buildPartnerStatementItems,
  summarizePartnerStatementItems,
} from './index.ts';

it('tells a customer his statement in his own words', () => {
  const version = { eventType: 'created', sequence: 1, isLatest: true, billDate: new Date(2026, 0, 2) };
  const periodItems = buildPartnerStatementItems({
    partnerType: 'customer',
    salesOrders: [{ ...version, billNo: 'SO-1', finalAmount: 100, paidAmount: 30, totalQuantity: 2 }],
    salesExchanges: [
      { ...version, billNo: 'EX-1', netAmount: -40, returnTotalAmount: 40, outTotalAmount: 0, paidAmount: 0 },
    ],
    receipts: [{ id: 'r', billNo: 'RCT-7', amount: -5, receiptDate: new Date(2026, 0, 1) }],
    walletFlows: [{ id: 'w', flowType: 'deposit', amount: 9 }],
    arFlows: [],
    headerBakedLinkedByBillNo: new Map(),
  });
  const totals = summarizePartnerStatementItems(periodItems);
  // The balances 1 and 2 don't follow from the items, so the expectation below shows that the
  // snapshot copies them and doesn't work them out.
  const summary = { openingBalance: 1, closingBalance: 2, periodItems, ...totals };
  const meta = {
    customerName: '张三',
    shopName: '总店',
    periodStart: '2026-01-01',
    periodEnd: '2026-01-31',
    generatedAt: '2026-02-01T08:00:00+08:00',
  };
  const snapshot = buildCustomerStatementSnapshotFromSummary({ summary, meta });
  // Parsing must give back an equal value, so a field that the schema rejects, drops or changes
  // fails here.
  expect(customerStatementSnapshotSchema.parse(snapshot)).toEqual(snapshot);
  // The increase is 100 from the sale plus 5 paid back; the decrease is 30 paid, 40 returned and 9
  // deposited. The arrays must match in length, so three sections and three documents also prove
  // that the deposit shows up in the balances alone.
  expect(snapshot).toMatchObject({
    balances: { openingBalance: 1, periodIncrease: 105, periodDecrease: 79, closingBalance: 2 },
    sections: [
      { label: '发货记录', count: 1, arDelta: 70 },
      { label: '付款记录', arDelta: 5 },
      { label: '退换货记录', arDelta: -40, returnAmount: 40 },
    ],
    documents: [
      {
        eventNo: 'SO-1',
        eventDate: '2026-01-02',
        description: '未结 ¥70',
        accountImpact: { label: '账款增加', amount: 100, direction: 'increase' },
        moneyImpact: { label: '付款', amount: 30, direction: 'in' },
        goodsImpact: { label: '发货', quantity: 2, direction: 'out' },
      },
      { description: '应退 ¥40', goodsImpact: { label: '退货入库' } },
      { moneyImpact: { label: '退款', amount: 5, direction: 'out' } },
    ],
  });
});
