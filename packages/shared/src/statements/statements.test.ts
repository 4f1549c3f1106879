/*
 * Checks the statement items of customers and suppliers, and their totals, through the public
 * functions. Small factories make records with harmless defaults, and each test overrides only
 * what it is about. The ledger helper derives both settlement views from one list of links, so
 * that documents and the money that paid them can't disagree. Customer cases mostly expect a
 * single item, while the supplier cases also follow the amounts into the period totals.
 */
import { describe, expect, it } from 'vitest';
import {
  buildPartnerStatementItems,
  type CustomerStatementInput,
  indexSettlementAllocationsBySource,
  type PurchaseOrderVersion,
  type SalesExchangeVersion,
  type SalesOrderVersion,
  type StatementFlowRow,
  type StatementReceipt,
  type SupplierStatementInput,
  summarizePartnerStatementItems,
} from './index.ts';

/**
 * All records fall on one day, so the hour alone decides which is newer.
 */
const at = (hour: number) => new Date(2026, 0, 1, hour);

/**
 * A document that was never changed: its first version is also its latest. A changed one needs two
 * rows, the first with isLatest false and a later one with a higher sequence.
 */
const version = {
  eventType: 'created',
  sequence: 1,
  isLatest: true,
  billDate: at(9),
  totalQuantity: 2,
} as const;

const sale = (billNo: string, total: number, change: Partial<SalesOrderVersion> = {}): SalesOrderVersion => ({
  ...version,
  billNo,
  finalAmount: total,
  paidAmount: 0,
  ...change,
});

/**
 * The net amount follows from the two totals: 0 out and 50 returned give -50, a credit for the
 * customer, and 50 against 50 gives 0. A change is applied afterwards and doesn't adjust it.
 */
const exchange = (out: number, returned: number, change: Partial<SalesExchangeVersion> = {}) => ({
  ...version,
  billNo: 'EX-1',
  netAmount: out - returned,
  returnTotalAmount: returned,
  outTotalAmount: out,
  paidAmount: 0,
  ...change,
});

const receipt = (
  billNo: string,
  amount: number,
  change: Partial<StatementReceipt> = {},
): StatementReceipt => ({ id: billNo, billNo, amount, receiptDate: at(10), ...change });

/**
 * With a positive amount this is a deposit; the cancellation and the opening prepayment below pass
 * negative ones.
 */
const flow = (amount: number, change: Partial<StatementFlowRow> = {}): StatementFlowRow => ({
  id: 'f',
  flowType: 'deposit',
  amount,
  occurredAt: at(11),
  ...change,
});

/** Ledger entries: how much a source pays of a document. */
const settledBy = (...links: readonly (readonly [source: string, billNo: string, amount: number])[]) => {
  // Groups the links by the document that is paid, as the ledger does. The links from 7 to SO-1
  // (40) and from 7 to EX-2 (20) give two breakdowns, which the index below turns back into one
  // source with two documents. Sources are written in their normalized form: receipt RCT-7 is
  // found under 7, payment PMT-PM-7 under PM-7.
  const breakdowns = new Map(
    Array.from(
      Map.groupBy(links, ([, billNo]) => billNo),
      ([billNo, ofBill]) => {
        const linkedAllocations = ofBill.map(([sourceBillNo, , amount]) => ({
          sourceBillNo,
          amount,
          kind: 'receipt' as const,
        }));
        // The total can stay 0, since the index and settlementOf read only linkedAllocations.
        return [billNo, { linkedAllocations, linkedTotal: 0 }] as const;
      },
    ),
  );
  return {
    orderSettlementBreakdowns: breakdowns,
    settlementAllocationsBySource: indexSettlementAllocationsBySource(breakdowns),
  };
};

/**
 * The input comes last, so a case replaces just the lists it names and the others stay empty.
 */
const customerItems = (input: Partial<CustomerStatementInput>) =>
  buildPartnerStatementItems({
    partnerType: 'customer',
    salesOrders: [],
    salesExchanges: [],
    receipts: [],
    walletFlows: [],
    arFlows: [],
    headerBakedLinkedByBillNo: new Map(),
    ...input,
  });

const supplierItems = (input: Partial<SupplierStatementInput>) =>
  buildPartnerStatementItems({
    partnerType: 'supplier',
    purchaseOrders: [],
    purchaseReturns: [],
    payments: [],
    walletFlows: [],
    arFlows: [],
    headerBakedLinkedByBillNo: new Map(),
    ...input,
  });

describe('the statement of a customer', () => {
  // Each row holds a name, the records and the part of the item that matters. In the changed sale,
  // the impact keeps the 100 it was made with while the open amount is the current 80; as 80 is
  // less than 100, the status is partial. The receipt for several sales names SO-9, but the
  // ledger's allocations to SO-1 and EX-2 take its place. Where the only linked sale is cancelled,
  // that message wins over the remark 定金.
  it.each<[string, Partial<CustomerStatementInput>, object]>([
    [
      'a sale with the cash that was taken for it',
      {
        salesOrders: [sale('SO-1', 100, { paidAmount: 30 })],
        receipts: [receipt('RCT-SO-1', 30, { referenceNo: 'SO-1' })],
      },
      {
        id: 'sales_order:SO-1',
        title: '销售单 SO-1',
        description: '待收 ¥70',
        settlementStatusLabel: '部分结',
        accountImpact: { label: '账增加', amount: 100, direction: 'increase' },
        moneyImpact: { label: '钱收入', amount: 30 },
        arDelta: 70,
        dominantAmount: 100,
      },
    ],
    [
      'a sale that was changed later, as it was made',
      {
        salesOrders: [
          sale('SO-1', 80, { eventType: 'modified', sequence: 2 }),
          sale('SO-1', 100, { isLatest: false }),
        ],
      },
      { accountImpact: { amount: 100 }, description: '待收 ¥80', settlementStatus: 'partial' },
    ],
    [
      'a sale paid from stored value',
      { salesOrders: [sale('SO-1', 88, { paidAmount: 88, paymentMethod: 'balance' })] },
      { description: '已结清', arDelta: 0, storedValueDelta: -88, balanceSettled: 88, dominantAmount: 88 },
    ],
    [
      'goods that came back, whose credit paid a part of a sale',
      { salesExchanges: [exchange(0, 50)], ...settledBy(['EX-1', 'SO-1', 30]) },
      {
        description: '应退 ¥20',
        settlementStatus: 'partial',
        linkedDocuments: [{ billNo: 'SO-1', label: '销售单', amount: 30 }],
        goodsImpact: { label: '退货入库', direction: 'in', returnQuantity: 0, returnAmount: 50 },
      },
    ],
    [
      'goods that came back, whose credit is used up',
      { salesExchanges: [exchange(0, 50)], ...settledBy(['EX-1', 'SO-1', 50]) },
      { description: '已冲抵欠款', settlementStatus: 'settled' },
    ],
    [
      'an exchange of equal value',
      { salesExchanges: [exchange(50, 50)] },
      { description: '退货并换出', settlementStatusLabel: '无结算', accountImpact: undefined },
    ],
    [
      'a receipt for several sales, as they were settled',
      {
        receipts: [receipt('RCT-7', 60, { referenceNo: 'SO-9' })],
        ...settledBy(['7', 'SO-1', 40], ['7', 'EX-2', 20]),
      },
      {
        description: '关联 2 笔单据',
        linkedDocuments: [
          { billNo: 'SO-1', label: '销售单', amount: 40 },
          { billNo: 'EX-2', label: '退换货单', amount: 20 },
        ],
        arDelta: -60,
      },
    ],
    [
      'a receipt whose sale was cancelled',
      {
        receipts: [receipt('RCT-7', 60, { referenceNo: 'SO-1', remark: '定金' })],
        cancelledLinkedBillNos: new Set(['SO-1']),
      },
      { description: '关联单据已作废', linkedDocuments: [] },
    ],
    [
      'stored value that was taken back',
      { receipts: [receipt('RCT-7', -200, { receiptKind: 'stored_value_top_up' })] },
      {
        badgeLabel: '充值作废',
        description: '储值充值作废',
        moneyImpact: { label: '钱支出', amount: 200, tone: 'danger' },
        accountImpact: undefined,
        arDelta: 0,
        storedValueDelta: -200,
      },
    ],
    [
      'a cancelled deposit',
      { walletFlows: [flow(-500, { flowType: 'adjust', referenceType: 'deposit_cancellation' })] },
      { eventType: 'prepayment', badgeLabel: '预收作废', description: '储值作废', arDelta: 500 },
    ],
    [
      'money that was prepaid before the customer was taken on',
      { arFlows: [flow(-300, { referenceType: 'balance_adjust', referenceNo: 'OPEN' })] },
      {
        title: '期初预收',
        description: '预收 ¥300',
        eventNo: '',
        accountImpact: { label: '预收', amount: 300, direction: 'decrease' },
        arDelta: -300,
      },
    ],
  ])('tells %s', (_, input, expected) => {
    const items = customerItems(input);
    // A single item also proves that cash taken with a sale, or a second version of it, doesn't
    // get an entry of its own.
    expect(items).toHaveLength(1);
    // toMatchObject fails when an expected key is absent, even if undefined is expected. The
    // default supplies the key for items without an account impact; a real impact overwrites it.
    expect({ accountImpact: undefined, ...items[0] }).toMatchObject(expected);
  });

  it('leaves out what was cancelled, and what others tell already', () => {
    // Both receipts carry numbers derived from SO-1, so they belong to the cancelled sale and must
    // not turn up as standalone money. The deleted receipt goes too. Neither flow gives an item,
    // although a balance_adjust flow with the same number OPEN does in the table above.
    const items = customerItems({
      salesOrders: [sale('SO-1', 100, { status: 'cancelled' })],
      receipts: [
        receipt('RCT-SO-1', 30, { referenceNo: 'SO-1' }),
        receipt('RCT-CAN-SO-1', -30, { referenceNo: 'SO-1' }),
        receipt('RCT-8', 5, { isDeleted: true }),
      ],
      arFlows: [
        flow(100, { flowType: 'receivable', referenceType: 'sales' }),
        flow(9, { referenceType: 'adjustment', referenceNo: 'OPEN' }),
      ],
    });
    expect(items).toEqual([]);
  });

  it('is sorted, searched and cut in this order', () => {
    // By hour: SO-2 at 12, the flow at 11, SO-1 and RCT-7 both at 9. At the same time, the sale is
    // expected before the receipt.
    const input = {
      salesOrders: [sale('SO-1', 100), sale('SO-2', 20, { billDate: at(12), customerName: '张三 A' })],
      receipts: [receipt('RCT-7', 60, { receiptDate: at(9) })],
      walletFlows: [flow(5)],
    };
    const numbers = (selection: Partial<CustomerStatementInput>) =>
      customerItems({ ...input, ...selection }).map(({ eventNo }) => eventNo);
    expect(numbers({})).toEqual(['SO-2', 'f', 'SO-1', 'RCT-7']);
    // The limit cuts the sorted list, so the newest item is the one that stays. A search text of
    // blanks must not empty the result.
    expect(numbers({ limit: 1, filters: { viewMode: 'account', maxAmount: 100 }, searchText: ' ' })).toEqual([
      'SO-2',
    ]);
    // The match is on the customer's name, regardless of case and of the blank in front.
    expect(numbers({ searchText: ' 张三 a' })).toEqual(['SO-2']);
    // Both bounds are inclusive, as the flow lies on the end and SO-1 on the start. SO-2 is an
    // hour too late; RCT-7 is within the range but has nothing outstanding.
    expect(numbers({ filters: { outstandingOnly: true, startDate: at(9), endDate: at(11) } })).toEqual([
      'f',
      'SO-1',
    ]);
  });
});

describe('the statement of a supplier', () => {
  // A purchase order has the fields of a sale that matter here, so the sale factory serves for
  // both.
  const order = (change: Partial<PurchaseOrderVersion> = {}): PurchaseOrderVersion => ({
    ...sale('PO-1', 1000, { paidAmount: 300 }),
    ...change,
  });
  const payment = (billNo: string, amount: number, referenceNo?: string) => ({
    id: billNo,
    billNo,
    amount,
    referenceNo,
    paymentDate: at(10),
  });

  it('adds up what was delivered, paid and sent back', () => {
    // PMT-PO-1 was written with the order and appears inside it; PMT-PM-7 stands alone and reaches
    // the order through the ledger. So 1000 - 300 - 500 leaves 200 open, but the order's arDelta
    // is 700, because the 500 is already told by the payment's own item.
    const items = supplierItems({
      purchaseOrders: [order()],
      payments: [payment('PMT-PO-1', 300, 'PO-1'), payment('PMT-PM-7', 500)],
      purchaseReturns: [{ ...version, billNo: 'PR-2', totalAmount: 120, billDate: at(11) }],
      ...settledBy(['PM-7', 'PO-1', 500]),
    });
    expect(items).toMatchObject([
      { description: '冲减应付 ¥120', arDelta: -120 },
      { description: '关联 1 笔单据', arDelta: -500, linkedDocuments: [{ billNo: 'PO-1', amount: 500 }] },
      { description: '待付 ¥200', arDelta: 700, moneyImpact: { label: '钱支出', amount: 300 } },
    ]);
    const nothing = { accountIncrease: 0, moneyIn: 0, moneyOut: 0, count: 1 };
    // The decrease of 920 is 300 paid with the order, 500 paid later and 120 returned. The kinds
    // are listed by rank, here the reverse of the items, which run from the newest.
    expect(summarizePartnerStatementItems(items)).toEqual({
      periodAccountIncrease: 1000,
      periodAccountDecrease: 920,
      periodMoneyIn: 0,
      periodMoneyOut: 800,
      eventTypeBreakdown: [
        {
          ...nothing,
          eventType: 'purchase_order',
          label: '进货',
          accountIncrease: 1000,
          accountDecrease: 300,
          moneyOut: 300,
        },
        { ...nothing, eventType: 'payment', label: '付款', accountDecrease: 500, moneyOut: 500 },
        { ...nothing, eventType: 'purchase_return', label: '采购退货', accountDecrease: 120 },
      ],
    });
  });

  it('sets money that came back against what was paid', () => {
    // The 30 that came back lowers the account decrease from 100 to 70 and adds no increase. Money
    // in and money out stay separate, at 30 and 100.
    const items = supplierItems({ payments: [payment('PMT-1', 100), payment('PMT-CAN-1', -30)] });
    expect(items[1]).toMatchObject({ badgeLabel: '收回付款', accountImpact: { label: '账增加' } });
    expect(summarizePartnerStatementItems(items)).toMatchObject({
      periodAccountIncrease: 0,
      periodAccountDecrease: 70,
      periodMoneyIn: 30,
      periodMoneyOut: 100,
    });
  });
});
