/*
 * Builds the print options of receipts, payments and expenses from their rows, and finds out
 * whether such a document was reversed. A receipt follows one of two paths, depending on whether
 * it belongs to a sales document or stands alone, and either path can add the customer's debt
 * before and after. Standalone receipts and payments share the lookup of the documents that their
 * money was allocated to. The three builders take isVoided from the caller and don't work it out
 * themselves; of the three, the receipt alone also passes through markVoidedPrint.
 */
import { type Database, eq, type ModelClass, oneOf, type RowOf } from '@marwinto/object-store';
import {
  buildReverseFlowBillNo,
  isPaymentSelfLink,
  resolveReceiptLinkedBillNos,
} from '@marwinto/shared/documents';
import {
  buildEmbeddedReceiptOpening,
  type DocumentDebtRequest,
  type EmbeddedReceiptSource,
  type EmbeddedReceiptTable,
  embeddedFinancialSourceTable,
  embeddedReceiptSourceTable,
  resolveDocumentPrintPolicy,
  stripLinkedSettlementProtocolRemark,
} from '@marwinto/shared/finance';
import { STORED_VALUE_TOP_UP } from '@marwinto/shared/retail';
import { getReversedFlowVoidedRule, type SettlementDirection } from '@marwinto/shared/tables';
import { formatExpenseTypeLabel, REFERENCE_TYPES } from '@marwinto/shared/vocabulary';
import {
  type Expense,
  listHistoryByBillNo,
  type Payment,
  type Receipt,
  SalesExchange,
  SalesOrder,
} from '../../database/index.ts';
import { readDocumentDebt } from '../../partner-reports/index.ts';
import {
  queryDocumentAssetAfter,
  queryEffectiveLinkedOrdersWithPresenceBySource,
} from '../../reads/index.ts';
import type { ExpensePrintOptions, PaymentPrintOptions, ReceiptPrintOptions } from '../formatters/index.ts';
import { findTicketCustomer } from './customer.ts';
import { isPartnerDeleted, markVoidedPrint, resolveRequiredPrintBillDate } from './frame.ts';

type ReceiptRow = RowOf<Receipt>;
type ReceiptFacts = Partial<ReceiptPrintOptions>;

/**
 * The caller's isVoided shapes the print policy, while markVoidedPrint checks the stored row again
 * at the end and can still mark the print as voided and remove the debts.
 */
export function prepareReceiptPrint(
  database: Database,
  receipt: ReceiptRow,
  { retailMode, isVoided }: { readonly retailMode: boolean; readonly isVoided: boolean },
): ReceiptPrintOptions {
  const { tenant_id: tenantId, bill_no: billNo, receipt_kind: receiptKind, amount } = receipt;
  const policy = resolveDocumentPrintPolicy({ retailMode, receiptKind, isVoided });
  const table = embeddedReceiptSourceTable(amount, receipt.reference_type);
  // A source table means that the receipt was taken with a sale or an exchange. Without one, the
  // receipt is treated as a document of its own, and the policy decides whether its stored value
  // balance may be shown.
  const facts = table
    ? embeddedReceiptFacts(database, table, receipt)
    : independentReceiptFacts(database, receipt, policy.allowStoredValueBalance);
  return markVoidedPrint(
    database,
    'receipts',
    { tenantId, billNo },
    {
      billNo,
      billDate: resolveRequiredPrintBillDate(receipt.receipt_date, undefined),
      isVoided,
      customerName: receipt.customer_name || '散客',
      partnerDeleted: isPartnerDeleted(database, 'receipts', tenantId, receipt.customer_id),
      receiptKind: receiptKind ?? undefined,
      paymentMethod: receipt.payment_method,
      amount,
      remark: stripLinkedSettlementProtocolRemark(receipt.remark),
      legacySignedDebt: policy.legacySignedDebtLabels,
      ...facts,
    },
  );
}

/** The facts of a receipt that was taken together with a document, which is shown as it was made. */
function embeddedReceiptFacts(
  database: Database,
  table: EmbeddedReceiptTable,
  receipt: ReceiptRow,
): ReceiptFacts & { readonly embeddedSource: EmbeddedReceiptSource } {
  const {
    tenant_id: tenantId,
    shop_id: shopId,
    customer_id: customerId,
    reference_no: referenceNo,
  } = receipt;
  // Anything other than sales_orders is read as an exchange, so a further kind of source table
  // would need its own branch here.
  const model: ModelClass<SalesOrder | SalesExchange> = table === 'sales_orders' ? SalesOrder : SalesExchange;
  // Without a reference number there is nothing to look up, and the opening is built from an empty
  // history instead of failing.
  const history = referenceNo ? listHistoryByBillNo(database, model, { tenantId, billNo: referenceNo }) : [];
  // Orders carry final_amount and exchanges net_amount. Both are mapped to one shape, with null
  // for the column that a row doesn't have, so the shared function can handle either history.
  const { source, debtRequest } = buildEmbeddedReceiptOpening(
    table,
    { referenceNo, customerId, shopId },
    history.map((row) => ({
      eventType: row.event_type,
      isDeleted: row.is_deleted,
      shopId: row.shop_id,
      customerId: row.customer_id,
      finalAmount: 'final_amount' in row ? row.final_amount : null,
      netAmount: 'net_amount' in row ? row.net_amount : null,
      paidAmount: row.paid_amount,
      billDate: row.bill_date,
      createdAt: row.created_at,
    })),
  );
  // Debts are read only if the opening yields a request for them. Otherwise the spread adds
  // nothing and the ticket has no debt fields.
  return { embeddedSource: source, ...(debtRequest && readDebts(database, receipt, debtRequest)) };
}

function independentReceiptFacts(
  database: Database,
  receipt: ReceiptRow,
  showsStoredValue: boolean,
): ReceiptFacts {
  const { tenant_id: tenantId, shop_id: shopId, customer_id: customerId, bill_no: billNo } = receipt;
  // The receipt's own date is handed over as the fallback cutoff for the debt calculation.
  const debts = readDebts(database, receipt, {
    kind: 'receipt',
    billNo,
    amount: receipt.amount,
    fallbackCutoff: new Date(receipt.receipt_date),
  });
  // A stored value top-up skips the search for settled documents and reports a balance instead.
  // Other receipts get the related numbers and no stored value.
  if (receipt.receipt_kind !== STORED_VALUE_TOP_UP) {
    return { ...debts, relatedBillNos: findSettledBillNos(database, receipt) };
  }
  const document = { tenantId, shopId, customerId, referenceNo: billNo };
  // The balance is looked up under the receipt's own number and reference type. A receipt without
  // a reference type is looked up as a manual receipt. If the policy hides the balance, the query
  // isn't run.
  return {
    ...debts,
    storedValueAfter: showsStoredValue
      ? queryDocumentAssetAfter(database, {
          ...document,
          assetType: 'stored_value',
          referenceType: receipt.reference_type || REFERENCE_TYPES.MANUAL_RECEIPT,
        })
      : undefined,
  };
}

function readDebts(database: Database, receipt: ReceiptRow, request: DocumentDebtRequest): ReceiptFacts {
  const { tenant_id: tenantId, shop_id: shopId } = receipt;
  const { accountId } = findTicketCustomer(database, tenantId, receipt.customer_id);
  // The walk-in customer and receipts without a customer have no account to read, so the result is
  // empty rather than a debt of zero.
  if (!accountId) return {};
  const { previousDebt, totalDebt } = readDocumentDebt(
    database,
    { tenantId, shopId, customerId: accountId },
    request,
  );
  return { previousDebt, totalDebt };
}

/** Receipts from before allocations were recorded list their documents in the reference. */
function findSettledBillNos(database: Database, receipt: ReceiptRow): readonly string[] {
  const { bill_no: billNo, reference_no: referenceNo } = receipt;
  // An empty list of allocations is still an answer and is kept. The older reference is consulted
  // only when the lookup returns undefined.
  return (
    findAllocatedBillNos(database, 'receipt', receipt) ?? resolveReceiptLinkedBillNos(billNo, referenceNo)
  );
}

/** The documents that the money settles by now; undefined when no allocation was ever recorded. */
function findAllocatedBillNos(
  database: Database,
  direction: SettlementDirection,
  { tenant_id: tenantId, bill_no: sourceBillNo }: Pick<ReceiptRow, 'tenant_id' | 'bill_no'>,
): readonly string[] | undefined {
  const source = { database, tenantId, direction, sourceBillNo };
  const { hasLedgerRows, links } = queryEffectiveLinkedOrdersWithPresenceBySource(source);
  // Keeps two cases apart: ledger rows without effective links give an empty list, and no ledger
  // rows give undefined. Callers rely on this, because ?? falls back for undefined but not for an
  // empty list.
  return hasLedgerRows ? links.map((link) => link.orderBillNo) : undefined;
}

export function preparePaymentPrint(
  database: Database,
  payment: RowOf<Payment>,
  { isVoided }: { readonly isVoided: boolean },
): PaymentPrintOptions {
  const { bill_no: billNo, reference_no: referenceNo } = payment;
  // The number of a payment that was made with a purchase is that of the purchase.
  const isOfPurchase = embeddedFinancialSourceTable('payments', payment.reference_type) !== null;
  // A standalone payment whose reference points to itself has no related document to show. A
  // payment made with a purchase is exempt, since there the reference is worth printing even
  // though the numbers match.
  const namesItself = !isOfPurchase && isPaymentSelfLink(billNo, undefined, referenceNo);
  // Several numbers are joined, as in "A, B". An empty list joins to an empty string, which isn't
  // nullish, so in that case the old reference stays off the print.
  const allocated = findAllocatedBillNos(database, 'payment', payment)?.join(', ');
  return {
    billNo,
    billDate: resolveRequiredPrintBillDate(payment.payment_date, undefined),
    isVoided,
    supplierName: payment.supplier_name || '未知供应商',
    partnerDeleted: isPartnerDeleted(database, 'payments', payment.tenant_id, payment.supplier_id),
    amount: payment.amount,
    relatedBillNo: allocated ?? (namesItself ? undefined : referenceNo),
    remark: stripLinkedSettlementProtocolRemark(payment.remark),
  };
}

/**
 * The payee stands in for a missing description and is also named in the remark. An expense
 * without a payee gets no payee label.
 */
export function prepareExpensePrint(
  expense: RowOf<Expense>,
  { isVoided }: { readonly isVoided: boolean },
): ExpensePrintOptions {
  return {
    billNo: expense.bill_no,
    billDate: resolveRequiredPrintBillDate(expense.expense_date, undefined),
    isVoided,
    category: formatExpenseTypeLabel(expense.expense_type),
    amount: expense.amount,
    description: expense.description || expense.payee,
    remark: expense.payee && `收款人: ${expense.payee}`,
  };
}

/** Whether another row took the money back. The oldest of those rows bear the number of the source itself. */
export function isFinanceDocumentVoided(
  database: Database,
  table: 'receipts' | 'payments' | 'expenses',
  {
    tenant_id: tenantId,
    shop_id: shopId,
    bill_no: billNo,
  }: Pick<ReceiptRow, 'tenant_id' | 'shop_id' | 'bill_no'>,
): boolean {
  const rule = getReversedFlowVoidedRule(table);
  // A table without a rule for reversed flows can't be judged here, so its documents count as not
  // voided.
  if (!rule) return false;
  const reverseBillNo = buildReverseFlowBillNo(rule, billNo);
  // Cutting the prefix off the reverse number leaves the source number in the form that the
  // reverse number contains. With a prefix of two characters, the first two are dropped.
  const sourceBillNo = reverseBillNo.slice(rule.reversePrefix.length);
  const rows = database
    .collectionNamed(table)
    .query(
      eq('tenant_id', tenantId),
      eq('shop_id', shopId),
      eq('is_deleted', false),
      oneOf('bill_no', [reverseBillNo, sourceBillNo]),
    )
    .rows();
  // A row under the reverse number voids the document whatever its amount. The source row itself
  // is usually among the results, so a row under the source number counts just when its amount is
  // negative: 100 leaves the document standing, -100 voids it.
  return rows.some((row) => row.bill_no === reverseBillNo || Number(row.amount) < 0);
}
