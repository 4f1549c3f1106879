/*
 * Books money that moves apart from buying and selling: receipts from customers, payments to
 * suppliers and running expenses. Receipts and payments start from a partner with open documents,
 * settle on an amount and spread it over those documents. Expenses touch no partner at all. All
 * three remember their bill with a function that writes the opposite entries, holding on to the
 * amount, method and allocations drawn at booking so that both sides match.
 */
import { Expense } from '@marwinto/client-core/database';
import { type Bill, row, type ShopRow } from '@marwinto/local-server/books';
import { buildExpenseReverseBillNo } from '@marwinto/shared/documents';
import {
  allocatePaymentToOrders,
  buildFinanceLinkedPaymentDisplayRemark,
  cancelAwareRefType,
  type FlowAction,
  formatBoundedLinkedReferenceNo,
  withCancel,
} from '@marwinto/shared/finance';
import {
  type CompiledLedger,
  compileCancelReceiptLedger,
  compileLinkedReceiptLedger,
} from '@marwinto/shared/ledger';
import { lineAmount, safeAdd } from '@marwinto/shared/money';
import { PAYMENT_METHODS, REFERENCE_TYPES } from '@marwinto/shared/vocabulary';
import type { Business, ShopEvent } from './business.ts';
import { type OpenDocument, toCandidate, unpaidAmountOf } from './open-documents.ts';
import type { Random } from './random.ts';
import { accountRow, allocationsOf, paymentRow } from './supplier-money.ts';
import { EXPENSES } from './words.ts';

const METHODS = Object.values(PAYMENT_METHODS);

/** A customer pays for earlier documents, sometimes together with the balance of before. */
export function collectReceipt(business: Business): ShopEvent | undefined {
  const { random, books, isRetail } = business;
  // Retail sales are paid at once, so only wholesale customers are asked for money. With nothing
  // open there is no receipt.
  const picked = isRetail ? undefined : books.receivables.pick(random);
  if (!picked) return undefined;
  const { shopId, partner: customer } = picked;
  // Takes all open documents of this customer in this shop, not just the one that was picked.
  const open = books.receivables.of(shopId, customer.id);
  const bill = business.bill('RC', shopId);
  // What has been settled so far counts as paid, so the receipt is spread over the remainder of
  // each document alone.
  const ledger = compileLinkedReceiptLedger({
    ...bill,
    customerId: customer.id,
    customerName: customer.name,
    paymentMethod: random.pick(METHODS),
    amount: amountPaid(random, open, books.accountBalance(shopId, customer.id)),
    retailEnabled: false,
    linkedOrders: open.map((document) => ({ ...document, effectivePaidAmount: document.settledAmount })),
  });
  return { kind: 'receipt', rows: bookReceipt(business, bill, ledger) };
}

/** Writes down what a customer has paid, and how to take it back. */
export function bookReceipt(
  business: Business,
  bill: Bill,
  ledger: Pick<CompiledLedger, 'receipt'> & Partial<CompiledLedger>,
): readonly ShopRow[] {
  const { books, write } = business;
  // A ledger without linked orders has no summaries; the empty list then gives a cancellation with
  // nothing to release.
  const { receipt, allocationSummaries = [] } = ledger;
  const { customerId, customerName, paymentMethod, amount, receiptKind } = receipt;
  const rows = write.ledger(bill, ledger);
  // The stored value balance is read when the cancellation is written, not when the receipt is
  // booked, because other bills may have changed it in between. The customer, amount and summaries
  // are those of the booking.
  const reverse = (cancellation: Bill) =>
    write.ledger(
      cancellation,
      compileCancelReceiptLedger({
        ...cancellation,
        customerId,
        customerName,
        paymentMethod,
        amount,
        receiptKind,
        sourceBillNo: bill.billNo,
        storedValueBalance: books.assetBalance('stored_value', bill.shopId, customerId),
        deallocations: allocationSummaries.map((summary) => ({ ...summary, orderBillNo: summary.billNo })),
      }),
    );
  business.remember({ bill, rows, reverse });
  return rows;
}

export function paySupplier(business: Business): ShopEvent | undefined {
  const { random, books, write } = business;
  const picked = books.payables.pick(random);
  if (!picked) return undefined;
  const { shopId, partner: supplier } = picked;
  const open = books.payables.of(shopId, supplier.id);
  // Debts to suppliers stand in the books as negative balances, so the sign is turned: -3000 is
  // passed on as 3000 owed.
  const paid = amountPaid(random, open, -books.accountBalance(shopId, supplier.id));
  const allocations = allocatePaymentToOrders(open.map(toCandidate), paid);
  // Documents that got nothing from this payment are left out of its remark and reference number.
  const billNos = allocations
    .filter(({ allocatedAmount }) => allocatedAmount > 0)
    .map(({ billNo }) => billNo);
  const paymentMethod = random.pick(METHODS);

  // Serves both directions, so that a cancellation has the same rows as the payment. Only a new
  // payment names the documents it covers; a cancellation refers to its own bill number and has an
  // empty remark, for which the account row falls back to a text with the supplier's name.
  const moneyRows = (entry: Bill, action: FlowAction): ShopRow[] => {
    const amount = withCancel(paid, action);
    const referenceType = cancelAwareRefType(REFERENCE_TYPES.MANUAL_PAYMENT, action);
    const remark = action === 'create' ? buildFinanceLinkedPaymentDisplayRemark(billNos) : '';
    const referenceNo =
      action === 'create' ? formatBoundedLinkedReferenceNo(billNos, entry.billNo) : entry.billNo;
    return [
      paymentRow(write, entry, action, {
        supplier,
        amount,
        paymentMethod,
        referenceType,
        referenceNo,
        remark,
      }),
      accountRow(write, entry, supplier, {
        flowType: 'payment',
        amount,
        referenceType,
        remark: remark || `手动付款: ${supplier.name}`,
      }),
      ...write.allocations(entry, allocationsOf(entry, action, allocations)),
    ];
  };
  const bill = business.bill('PM', shopId);
  const rows = moneyRows(bill, 'create');
  business.remember({ bill, rows, reverse: (cancellation) => moneyRows(cancellation, 'cancel') });
  return { kind: 'payment', rows };
}

export function spend(business: Business): ShopEvent {
  const { random, write } = business;
  const expense = random.pick(EXPENSES);
  const amount = random.between(...expense.amount);
  const paymentMethod = random.pick(METHODS);
  // The bill number comes as a parameter of its own, because a cancellation carries one derived
  // from the original expense instead of that of its own bill.
  const expenseRow = (entry: Bill, billNo: string, action: FlowAction) =>
    row(Expense, {
      ...write.stamp(entry),
      shop_id: entry.shopId,
      bill_no: billNo,
      expense_date: entry.billDate.getTime(),
      expense_type: expense.type,
      amount: withCancel(amount, action),
      payment_method: paymentMethod,
      payee: expense.payee,
      description: expense.description,
    });

  const bill = business.bill('EXP');
  const rows = [expenseRow(bill, bill.billNo, 'create')];
  const reverse = (cancellation: Bill) => [
    expenseRow(cancellation, buildExpenseReverseBillNo(bill.billNo), 'cancel'),
  ];
  business.remember({ bill, rows, reverse });
  return { kind: 'expense', rows };
}

/** The amount of a payment: mostly all that is open, else half of it, now and then the whole balance. */
function amountPaid(random: Random, open: readonly OpenDocument<unknown>[], balance: number): number {
  // With 300 and 500 open, 800 is unpaid. The books may show more, say 1000, when a balance from
  // the opening has no document behind it.
  const unpaid = safeAdd(...open.map(unpaidAmountOf));
  // In that example 1000 is paid in 30% of the cases, 800 in 49% and 400 in 21%. Where the balance
  // is no higher than the unpaid sum, this draw is skipped.
  if (balance > unpaid && random.chance(0.3)) return balance;
  return random.chance(0.7) ? unpaid : lineAmount(unpaid, 0.5);
}
