/*
 * Settles money against documents that the caller names. Receipts and payments both check the
 * number of documents and obtain the offline permit first. The transaction's read step then checks
 * the partner, reloads the documents, compares them with what the user saw and spreads the amount.
 * Only documents that got a share reach the write step as served. There a receipt is written from
 * a compiled ledger, while a payment joins the money service's rows with allocation operations.
 */
import { generateId } from '@marwinto/object-store';
import { buildPaymentBillNo } from '@marwinto/shared/documents';
import { DEFAULT_PAYMENT_METHOD, RETAIL_RECEIPT_DISABLED_MESSAGE } from '@marwinto/shared/finance';
import { compileLinkedReceiptLedger } from '@marwinto/shared/ledger';
import { safeSubtract } from '@marwinto/shared/money';
import { dbWriteTransaction, ValidationError } from '../../database/index.ts';
import { assertAccountHolder } from '../../documents/index.ts';
import { documentAmountOf, queryPartnerAccountBalance } from '../../reads/index.ts';
import { loadActiveLinkedSalesExchanges } from '../../return-sources/index.ts';
import { confirmedRetailMode } from '../../tenant-settings/index.ts';
import { buildAllocationOpsWithFacts } from '../allocation-targets.ts';
import { type LinkedOrder, splitLinkedReceiptAllocations } from '../flow-builders/index.ts';
import { applyCompiledLedgerToWdb } from '../ledger-writer.ts';
import { authorizeMoneyWrite } from '../money-access.ts';
import type { MoneyFlowService } from '../money-flow-service.ts';
import type { PaymentParams, ReceiptParams } from '../settlement-params.ts';
import { buildManualSettlementSummary, type SettlementSummary } from '../settlement-summary.ts';
import {
  assertSingleDocument,
  assertUnchanged,
  distribute,
  effectivePaidOf,
  type LinkedDocument,
  liveUnpaidOf,
  readLinkedDocuments,
  type SingleDocumentCheck,
} from './linked-documents.ts';

/**
 * The unpaidAmount that comes with a linked order doesn't decide its share, as distribute
 * overwrites it with the live debt.
 */
interface Linked {
  /** The documents to settle in this order, each up to what it owes. */
  readonly linkedOrders: readonly LinkedOrder[];
}

/** Receives money for given sales and exchanges. */
export async function executeLinkedReceipt({
  money,
  params,
  ...check
}: SingleDocumentCheck & {
  readonly money: MoneyFlowService;
  readonly params: ReceiptParams & Linked;
}): Promise<SettlementSummary> {
  const { database } = money;
  const { tenantId, customerId, customerName, linkedOrders, amount } = params;
  // Looks only at the arguments, so a wrong number of documents is refused before a permit is
  // requested.
  assertSingleDocument(check, linkedOrders);
  const permit = await money.offlineWrites.assertOfflineWriteAllowed('finance.receipt.create');
  if (confirmedRetailMode(tenantId)) throw new ValidationError(RETAIL_RECEIPT_DISABLED_MESSAGE);

  const write = await money.resolveWriteTransaction(
    { kind: 'linked-receipt', retail: false },
    params,
    params,
  );
  // The balance is read before the write and goes into the summary as it was then.
  return write(database, {
    read: () => {
      const scope = { ...params, partnerType: 'customer', partnerId: customerId } as const;
      assertAccountHolder({ ...scope, database, partnerName: customerName });
      const partnerBalance = queryPartnerAccountBalance(database, scope);
      // Sorts the linked orders by kind, so that each group is read from its own table. The linked
      // orders stand in for allocations here, since the amount isn't spread until the documents
      // are read.
      const { salesAllocations, exchangeAllocations } = splitLinkedReceiptAllocations(
        linkedOrders,
        linkedOrders,
      );
      // Sales come before exchanges in this list, but the money doesn't follow it: distribute goes
      // through linkedOrders in the caller's order.
      const documents = [
        ...readLinkedDocuments(database, 'sales_orders', params, customerId, salesAllocations),
        ...readLinkedDocuments(database, 'sales_exchanges', params, customerId, exchangeAllocations),
      ];
      assertUnchanged(check, documents, params, {
        amount,
        changedMessage: '当前单据未结金额已变化，请重新打开确认',
        // Passed as a function so that the exchange lookup runs only when a document target is
        // checked. One active exchange linked to a sale is enough to refuse that target.
        blocked: () =>
          salesAllocations.some(
            ({ billNo }) => loadActiveLinkedSalesExchanges(database, { tenantId, billNo }).length > 0,
          ),
      });
      return { partnerBalance, served: distribute(documents, linkedOrders, amount) };
    },
    authority: authorizeMoneyWrite(permit, params),
    writeSync: ({ partnerBalance, served }, transaction) => {
      // One moment serves as the operation time of the ledger and of its write, and as the bill
      // date when the caller gives none.
      const operatedAt = new Date();
      // The served documents replace the linked orders from params, so the ledger sees live
      // amounts and no document without a share. An empty payment method takes the default,
      // because `||` is used there, whereas the bill date falls back only on null or undefined.
      const { receipt, allocationSummaries, ...ledger } = compileLinkedReceiptLedger({
        ...params,
        billDate: params.billDate ?? operatedAt,
        operatedAt,
        paymentMethod: params.paymentMethod || DEFAULT_PAYMENT_METHOD,
        retailEnabled: false,
        linkedOrders: served.map(toLedgerOrder),
      });
      // The receipt was taken out of the compiled ledger for the summary, so it has to be put back
      // here as the single entry of receipts.
      transaction.add(
        applyCompiledLedgerToWdb(
          database,
          { ...ledger, receipts: [receipt] },
          { operatedAt, operationId: generateId() },
        ),
      );
      // Keyed by bill number to join the debts with the ledger's allocation summaries, from which
      // only the number and the share are used.
      const unpaidBefore = new Map(
        served.map((document) => [document.state.currentState.billNo, liveUnpaidOf(document)]),
      );
      // A debt of 80 with 30 allocated is reported as 80 before and 50 after. The rest never goes
      // below 0, and a number that isn't among the served documents counts as owing 0 before.
      const allocations = allocationSummaries.map(({ billNo, allocatedAmount }) => {
        const before = unpaidBefore.get(billNo) ?? 0;
        const unpaidAfter = Math.max(0, safeSubtract(before, allocatedAmount));
        return { billNo, unpaidBefore: before, allocatedAmount, unpaidAfter };
      });
      // Taken from the compiled receipt, so the summary shows the number that was written.
      const billNo = receipt.billNo;
      return buildManualSettlementSummary({ billNo, amount, partnerBalance, allocations });
    },
  });
}

/**
 * Passes on the total and what is paid, not the share from distribute; the ledger compiler returns
 * its own split in allocationSummaries.
 */
function toLedgerOrder(document: LinkedDocument) {
  const { id, billNo, raw } = document.state.currentState;
  return {
    id,
    orderTable: document.table,
    billNo,
    finalAmount: documentAmountOf(raw),
    effectivePaidAmount: effectivePaidOf(document),
  };
}

/** Pays given purchase orders. */
export async function executeLinkedPayment({
  money,
  params,
  ...check
}: Omit<SingleDocumentCheck, 'expectedUnpaid'> & {
  readonly money: MoneyFlowService;
  readonly params: PaymentParams & Linked;
}): Promise<SettlementSummary> {
  const { database } = money;
  const { supplierId, supplierName, linkedOrders, amount, operatedBy } = params;
  assertSingleDocument(check, linkedOrders);
  const permit = await money.offlineWrites.assertOfflineWriteAllowed('finance.payment.create');
  return dbWriteTransaction(database, {
    read: () => {
      const scope = { ...params, partnerType: 'supplier', partnerId: supplierId } as const;
      assertAccountHolder({ ...scope, database, partnerName: supplierName });
      const partnerBalance = queryPartnerAccountBalance(database, scope);
      // Payments read from a single table, so no split by kind is needed.
      const documents = readLinkedDocuments(database, 'purchase_orders', params, supplierId, linkedOrders);
      // By its type, check has no expectedUnpaid of its own here, so the strict option compares
      // only the amount with the debt. A document target still brings its own expected debt. No
      // blocked callback is given, which counts as not blocked.
      assertUnchanged(check, documents, params, {
        amount,
        changedMessage: '当前单据未付金额已变化，请重新打开确认',
      });
      return { partnerBalance, served: distribute(documents, linkedOrders, amount) };
    },
    authority: authorizeMoneyWrite(permit, params),
    writeSync: ({ partnerBalance, served }, transaction) => {
      // Gives both the operations to store and the applied allocations, which the summary reports
      // as they are.
      const { ops, applied: allocations } = buildAllocationOpsWithFacts({
        database,
        table: 'purchase_orders',
        states: served.map(({ state }) => state),
        operatedBy,
        sourceBillNo: params.billNo,
      });
      // The money rows are built from the caller's parameters and the allocation operations from
      // the served documents; adding them together puts both into the same transaction.
      transaction.add(money.prepareLinkedPaymentFinancialOps(params), ops);
      const billNo = buildPaymentBillNo(params.billNo);
      return buildManualSettlementSummary({ billNo, amount, partnerBalance, allocations });
    },
  });
}
