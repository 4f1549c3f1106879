/*
 * Checks which rows each money operation prepares, in which order and with which signs. A table of
 * cases calls the operations on one temporary database and compares a short summary of the rows
 * with the expected one. Separate tests cover settlements that name many documents, the split
 * between sales and exchanges, and the refusal of a wrong sign.
 */
import type { Model } from '@marwinto/object-store';
import { afterAll, describe, expect, it } from 'vitest';
import { CUSTOMER, openTemporaryDatabase, SELLER, SHOP, TENANT } from '../../database/testing/shop.ts';
import {
  DepositOperations,
  ManualOperations,
  PurchaseFlowOperations,
  SalesFlowOperations,
  splitLinkedReceiptAllocations,
} from './index.ts';

/**
 * Opened while the module loads and not in a hook, because the arguments of it.each below already
 * call the operations then.
 */
const { database, close } = openTemporaryDatabase();
afterAll(close);

const sales = new SalesFlowOperations(database);
const purchases = new PurchaseFlowOperations(database);
const deposits = new DepositOperations(database);
const manual = new ManualOperations(database);

/**
 * The bare number B-1 lets the expectations show the prefix that each kind of row adds, such as
 * RCT-, RCT-CAN-, PMT- or REV-.
 */
const base = { tenantId: TENANT, shopId: SHOP, billNo: 'B-1', operatedBy: SELLER };
const customer = { ...base, customerId: CUSTOMER, customerName: '张三' };
const supplier = { ...base, supplierId: 'supplier', supplierName: '布行' };
/**
 * The literal type that as const keeps is needed for partnerType, which would otherwise widen to
 * string.
 */
const wallet = { ...base, partnerType: 'customer', partnerId: CUSTOMER } as const;

/** Each row as its kind, amount, bill or reference type, and remark. */
function summaryOf(rows: readonly Model[]): unknown[] {
  // Only flows have a flow_type, so other rows show their table name and bill number. Stored value
  // flows keep their amount in delta, and expenses their text in description.
  return rows.map(({ raw, collection }) => [
    raw.flow_type ?? collection.table.name,
    raw.amount ?? raw.delta,
    raw.flow_type ? raw.reference_type : raw.bill_no,
    raw.remark ?? raw.description,
  ]);
}

// Signs follow the partner's balance. A sale on credit adds 100 to what the customer owes, and
// money received lowers it, so a receipt of 50 comes with a flow of -50. For suppliers the debt is
// negative: a purchase of 200 with 50 paid gives -200 and 50, which leaves -150. A cancellation
// turns each sign around.
it.each<[string, readonly Model[], unknown[]]>([
  [
    'a sale on credit',
    sales.prepareSaleMoneyFlow({ ...customer, finalAmount: 100 }),
    [['receivable', 100, 'sales', '销售单 B-1 应收增加']],
  ],
  [
    'a sale that is taken back',
    sales.prepareSaleMoneyFlow({
      ...customer,
      finalAmount: 100,
      paidAmount: 30,
      remark: '急',
      action: 'cancel',
    }),
    [
      ['receivable', -100, 'sales_cancellation', '[作废红冲] 销售单 B-1 应收减少'],
      ['receipts', -30, 'RCT-CAN-B-1', '[作废红冲] 急'],
      ['receipt', 30, 'sales_cancellation', '[作废红冲] 销售单 B-1 实收回退'],
    ],
  ],
  [
    'a sale paid from stored value',
    sales.prepareSaleMoneyFlow({ ...customer, finalAmount: 88.5, paymentMethod: 'balance' }),
    [['redeem', -88.5, 'sales', '销售单 B-1 储值消费']],
  ],
  [
    'an exchange with money back',
    sales.prepareSalesExchangeMoneyFlow({ ...customer, netAmount: -20, paidAmount: -20 }),
    [
      ['receipt', -20, 'sales_exchange_in', '销售退换货 B-1 债权调整'],
      ['receipts', -20, 'RCT-B-1', ''],
      ['receivable', 20, 'sales_exchange_out', '销售退换货 B-1 退差价冲销'],
    ],
  ],
  [
    'a receipt that is taken back',
    sales.prepareManualReceiptMoneyFlow({ ...customer, amount: 50, action: 'cancel' }),
    [
      ['receipts', -50, 'RCT-CAN-B-1', ''],
      ['receipt', 50, 'manual_receipt_cancellation', '手动收款: 张三'],
    ],
  ],
  [
    'a top-up',
    sales.prepareManualReceiptMoneyFlow({ ...customer, amount: 50, receiptKind: 'stored_value_top_up' }),
    [
      ['receipts', 50, 'RCT-B-1', ''],
      ['grant', 50, 'manual_receipt', '储值充值: 张三'],
    ],
  ],
  [
    'a purchase paid in part',
    purchases.preparePurchaseMoneyFlow({ ...supplier, finalAmount: 200, paidAmount: 50 }),
    [
      ['payable', -200, 'purchase', '进货单 B-1 应付增加'],
      ['payments', 50, 'PMT-B-1', ''],
      ['payment', 50, 'purchase', '进货单 B-1 实付冲销'],
    ],
  ],
  [
    'a purchase return that is taken back',
    purchases.preparePurchaseReturnMoneyFlow({ ...supplier, totalAmount: 80, action: 'cancel' }),
    [['payment', -80, 'purchase_return_cancellation', '[作废红冲] 采购退货单 B-1 应付恢复']],
  ],
  [
    'a payment',
    purchases.prepareManualPaymentMoneyFlow({ ...supplier, amount: 60 }),
    [
      ['payments', 60, 'PMT-B-1', ''],
      ['payment', 60, 'manual_payment', '手动付款: 布行'],
    ],
  ],
  [
    'a deposit with credit that is taken back',
    deposits.prepareDepositMoneyFlow({ ...wallet, depositAmount: 100, creditAmount: 20, action: 'cancel' }),
    [
      ['receipts', -100, 'RCT-CAN-B-1', ''],
      ['adjust', -120, 'deposit_cancellation', '客户充值'],
    ],
  ],
  [
    'an expense that is taken back',
    manual.prepareExpenseMoneyFlow({
      ...base,
      expenseType: 'rent',
      amount: 9,
      description: '房租',
      action: 'cancel',
    }),
    [['expenses', -9, 'REV-B-1', '房租']],
  ],
  [
    'a document paid from the wallet',
    manual.prepareBalanceConsumeMoneyFlow({ ...wallet, amount: 40, referenceType: 'sales' }),
    [
      ['receipts', 40, 'RCT-B-1', '余额消费'],
      ['consume', -40, 'sales', '余额消费'],
    ],
  ],
  [
    'money that goes back to a supplier wallet',
    manual.prepareBalanceRefundMoneyFlow({
      ...wallet,
      partnerType: 'supplier',
      amount: 40,
      referenceType: 'purchase_return',
    }),
    [
      ['payments', -40, 'PMT-B-1', '退款转预付'],
      ['refund_in', 40, 'purchase_return', '退款转入余额'],
    ],
  ],
])('%s', (_, rows, expected) => {
  // The comparison covers the order of the rows as well as their contents.
  expect(summaryOf(rows)).toEqual(expected);
});

describe('linked settlements', () => {
  // Thirty numbers of 22 characters make a long list, which exercises the bounded reference
  // number.
  const linkedOrders = Array.from({ length: 30 }, (_, index) => ({
    orderId: String(index),
    billNo: `SO-20260101-120000-${String(index).padStart(3, '0')}`,
    unpaidAmount: 10,
  }));

  it('name as many documents as fit, and serve them in their order', () => {
    const params = { ...customer, amount: 25, linkedOrders };
    const [receipt, flow] = sales.prepareLinkedReceiptFinancialOps(params);
    // If the receipt were missing, this would give the single text "undefined", and the next
    // comparison would fail.
    const billNos = String(receipt?.raw.reference_no).split(',');
    // Compares with a prefix of the same length, so the test doesn't depend on how many numbers
    // fit.
    expect(billNos).toEqual(linkedOrders.slice(0, billNos.length).map(({ billNo }) => billNo));
    expect(receipt?.raw.remark).toMatch(/^关联收款: SO-.* 等30单$/);
    // The flow keeps the receipt's own number as its reference, while the receipt lists the
    // documents it pays.
    expect(flow?.raw).toMatchObject({ amount: -25, reference_no: 'B-1', remark: receipt?.raw.remark });

    const allocated = sales.computeLinkedReceiptAllocations(params).map((line) => line.allocatedAmount);
    // An amount of 25 fills two documents of 10 and leaves 5 for the third; the fourth still has a
    // line, with 0.
    expect(allocated.slice(0, 4)).toEqual([10, 10, 5, 0]);
  });

  it('part sales from exchanges', () => {
    // SO-1 is linked without a type and SO-2 isn't linked at all, and both count as sales.
    const lines = ['SO-1', 'EX-1', 'SO-2'].map((billNo) => ({ billNo }));
    expect(
      splitLinkedReceiptAllocations(lines, [
        { billNo: 'EX-1', documentType: 'sales_exchange' },
        { billNo: 'SO-1' },
      ]),
    ).toEqual({ salesAllocations: [lines[0], lines[2]], exchangeAllocations: [lines[1]] });
  });
});

it('refuses amounts whose sign contradicts the flow', () => {
  // The amount -5 turns into a flow of 5, which would raise the customer's debt, so preparing the
  // flow throws and the caller gets no rows.
  expect(() => sales.prepareManualReceiptMoneyFlow({ ...customer, amount: -5 })).toThrow(
    '[Invariant Violation] Customer receipt amount must be negative (AR decrease)',
  );
});
