/*
 * Settles a receipt or a payment against the partner's open documents when the caller names no
 * linked orders. Both entry points obtain an offline write permit first and then give a
 * transaction one shared specification. Its read step checks the partner, plans the split and
 * loads the state of the planned documents; its write step adds the money rows and then the
 * allocation rows for those same documents. What differs between customer and supplier is passed
 * in as callbacks, which run in the write step.
 */
import { generateId, type Model } from '@marwinto/object-store';
import { buildPaymentBillNo, buildReceiptBillNo } from '@marwinto/shared/documents';
import {
  RETAIL_RECEIPT_DISABLED_MESSAGE,
  type SettlementAllocationPlan,
  type SettlementOrderTable,
  type SettlementSelection,
} from '@marwinto/shared/finance';
import { type DbWriteSpec, dbWriteTransaction, ValidationError } from '../../database/index.ts';
import { assertAccountHolder } from '../../documents/index.ts';
import { queryPartnerAccountBalance, type SettledDocument } from '../../reads/index.ts';
import { confirmedRetailMode } from '../../tenant-settings/index.ts';
import type { AllocationTargetState } from '../allocation-rows.ts';
import { buildAllocationOpsWithFacts, readAllocationStates } from '../allocation-targets.ts';
import type { LinkedOrder } from '../flow-builders/index.ts';
import { authorizeMoneyWrite } from '../money-access.ts';
import type { MoneyFlowService } from '../money-flow-service.ts';
import { loadPartnerUnsettledOrderCandidates, type PartnerInShop } from '../reconciliation/index.ts';
import type { PaymentParams, ReceiptParams } from '../settlement-params.ts';
import { type SettlementSummary, summarizePlan } from '../settlement-summary.ts';
import type { ReceiptIntent } from '../standalone-receipts.ts';
import { planFinancialSettlement } from './planning.ts';

/**
 * With a selection, the plan is made from it and the summary is marked 'manual'. Without one, the
 * planner picks the documents and the summary says 'auto'.
 */
interface Selectable {
  readonly settlementSelection?: SettlementSelection | undefined;
}

/** Receives money for whatever the customer owes, the oldest first. */
export async function executeAutoAllocatedReceipt({
  money,
  receipt,
}: {
  readonly money: MoneyFlowService;
  readonly receipt: ReceiptParams & Selectable & { readonly receiptIntent?: ReceiptIntent | undefined };
}): Promise<SettlementSummary> {
  const { database } = money;
  const { tenantId, customerId, customerName } = receipt;
  const permit = await money.offlineWrites.assertOfflineWriteAllowed('finance.receipt.create');
  // Comes before the retail check, so a top-up gets the message that names the stored-value entry
  // even where retail mode would refuse the receipt as well.
  if (receipt.receiptIntent === 'stored_value_top_up') {
    throw new ValidationError('经营模式已变更，充值请使用储值充值入口');
  }
  if (confirmedRetailMode(tenantId)) throw new ValidationError(RETAIL_RECEIPT_DISABLED_MESSAGE);

  const write = await money.resolveWriteTransaction(
    { kind: 'linked-receipt', retail: false },
    receipt,
    receipt,
  );
  // The spread receipt supplies the tenant and shop of the partner's scope. The database and the
  // customer's identity follow the spread, so they win over fields of the same name.
  return write(database, {
    ...settleOldestFirst({ ...receipt, database, partnerType: 'customer', partnerId: customerId }, receipt, {
      partnerName: customerName,
      prepareLinked: (linkedOrders) => money.prepareLinkedReceiptFinancialOps({ ...receipt, linkedOrders }),
      preparePlain: () => money.manualReceiptMoneyFlow(receipt),
      billNo: buildReceiptBillNo(receipt.billNo),
    }),
    authority: authorizeMoneyWrite(permit, receipt),
  });
}

/** Pays whatever the shop owes the supplier, the oldest first. */
export async function executeAutoAllocatedPayment({
  money,
  payment,
}: {
  readonly money: MoneyFlowService;
  readonly payment: PaymentParams & Selectable;
}): Promise<SettlementSummary> {
  const { database } = money;
  const { supplierId, supplierName } = payment;
  const permit = await money.offlineWrites.assertOfflineWriteAllowed('finance.payment.create');
  return dbWriteTransaction(database, {
    ...settleOldestFirst({ ...payment, database, partnerType: 'supplier', partnerId: supplierId }, payment, {
      partnerName: supplierName,
      prepareLinked: (linkedOrders) => money.prepareLinkedPaymentFinancialOps({ ...payment, linkedOrders }),
      preparePlain: () => money.manualPaymentMoneyFlow(payment),
      billNo: buildPaymentBillNo(payment.billNo),
    }),
    authority: authorizeMoneyWrite(permit, payment),
  });
}

/**
 * What a receipt and a payment do differently. The prepare callbacks return models for the
 * transaction, so they are called in writeSync and not while the specification is built.
 */
interface SettlementSide {
  readonly partnerName: string | null | undefined;
  /**
   * Called when the plan has at least one allocation, with the documents in plan order.
   */
  readonly prepareLinked: (linkedOrders: readonly LinkedOrder[]) => Model[];
  /** Prepares the rows of money that no document takes. */
  readonly preparePlain: () => Model[];
  /** The number of the stored receipt or payment. */
  readonly billNo: string;
}

/**
 * What the read step hands to the write step. The states are grouped by table because allocation
 * operations are built for one table at a time.
 */
interface PlannedDocuments {
  readonly plan: SettlementAllocationPlan;
  readonly states: ReadonlyMap<SettlementOrderTable, AllocationTargetState<SettledDocument>[]>;
}

/**
 * Builds the specification without its authority, which each caller adds from its own permit. A
 * plan with two sales orders and one exchange gives three linked orders, one call of prepareLinked
 * and two rounds of the allocation loop.
 */
function settleOldestFirst(
  partner: PartnerInShop,
  settlement: (ReceiptParams | PaymentParams) & Selectable,
  side: SettlementSide,
): Omit<DbWriteSpec<SettlementSummary, PlannedDocuments>, 'authority'> {
  const { database } = partner;
  const { amount, settlementSelection: selection, billNo: sourceBillNo, operatedBy } = settlement;
  return {
    read: () => {
      assertAccountHolder({ ...partner, partnerName: side.partnerName });
      // The balance and the candidates are read inside the transaction's read step, so the plan
      // rests on the data found there. A selection that can't be submitted throws here, before any
      // states are read.
      const plan = planFinancialSettlement({
        selection,
        amount,
        partnerBalance: queryPartnerAccountBalance(database, partner),
        candidates: loadPartnerUnsettledOrderCandidates(partner),
      });
      return { plan, states: readPlannedStates(partner, plan) };
    },
    writeSync: ({ plan, states }, transaction) => {
      // The linked orders carry what was owed before this settlement, not the share that the plan
      // gives them.
      const linkedOrders = plan.allocations.map(({ id, billNo, unpaidBefore }) => ({
        orderId: id,
        billNo,
        unpaidAmount: unpaidBefore,
      }));
      // When the plan allocates nothing, the money is stored as plain money and the loop below has
      // no rounds, since the states come from the same empty plan.
      transaction.add(linkedOrders.length > 0 ? side.prepareLinked(linkedOrders) : side.preparePlain());
      // Generated outside the loop so that the allocations of all tables in this settlement share
      // one operation id.
      const operationId = generateId();
      for (const [table, ofTable] of states) {
        const allocations = { database, table, states: ofTable, operatedBy, sourceBillNo, operationId };
        transaction.add(buildAllocationOpsWithFacts(allocations).ops);
      }
      return summarizePlan(side.billNo, selection ? 'manual' : 'auto', plan);
    },
  };
}

function readPlannedStates(
  { database, tenantId, shopId, partnerId }: PartnerInShop,
  { allocations }: SettlementAllocationPlan,
): PlannedDocuments['states'] {
  // Groups keep the order in which their tables first appear in the plan. A table without
  // allocations gets no entry and so isn't read.
  const tables = Map.groupBy(allocations, ({ orderTable }) => orderTable);
  const expectedScope = { shopId, partnerId };
  return new Map(
    Array.from(tables, ([table, ofTable]) => [
      table,
      readAllocationStates({ database, table, tenantId, allocations: ofTable, expectedScope }),
    ]),
  );
}
