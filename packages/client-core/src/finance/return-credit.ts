/*
 * Puts the credit of a return on the partner's other open documents and takes it back when the
 * return is cancelled. The read functions plan the split and return one item per credited
 * document, without writing. The build functions turn items or rollback targets into allocation
 * rows, which the caller has to store. Between the two, an item carries the document state that
 * the plan was based on.
 */
import type { Database } from '@marwinto/object-store';
import { isDocumentTerminalCancelled } from '@marwinto/shared/documents';
import { planReturnCreditAllocation, type SettlementOrderTable } from '@marwinto/shared/finance';
import type { SettlementAllocation } from '../database/index.ts';
import { type LinkedCancelRollbackTarget, SETTLED_DOCUMENTS, type SettledDocument } from '../reads/index.ts';
import {
  buildChainedOrderAllocationOps,
  prepareSettlementAllocationRow,
  type SettlementStep,
} from './allocation-rows.ts';
import { type OpenDocument, readOpenDocuments, toSettlementCandidate } from './open-documents.ts';

/** The credit that one document gets from a return. */
export interface ReturnCreditAllocationItem {
  readonly orderTable: SettlementOrderTable;
  readonly orderBillNo: string;
  /**
   * The document as a model, not as a raw row; the builder takes it as the current state.
   */
  readonly head: SettledDocument;
  readonly totalOrderAmount: number;
  /**
   * What was already paid when the plan was made, without the credit of this step.
   */
  readonly effectivePaidAmount: number;
  readonly step: SettlementStep;
}

interface ReturnCredit {
  readonly database: Database;
  readonly tenantId: string;
  readonly shopId: string;
  /** The number of the return itself. */
  readonly sourceBillNo: string;
  readonly creditAmount: number;
  /** The document that the goods came with: it is credited first. */
  readonly preferredOrderBillNo?: string | null | undefined;
  /** A document that never gets the credit. */
  readonly excludeBillNo?: string | undefined;
}

/** Spreads the credit that a return leaves the customer over his unpaid sales and exchanges. */
export function readCustomerReturnCreditAllocations({
  customerId,
  ...credit
}: ReturnCredit & { readonly customerId: string | null | undefined }): ReturnCreditAllocationItem[] {
  // Both tables form one pool, so a single credit can be split between sales and exchanges.
  return readAllocations(['sales_orders', 'sales_exchanges'], credit, customerId);
}

/** Spreads the credit that a return leaves the shop over the supplier's unpaid orders. */
export function readSupplierReturnCreditAllocations({
  supplierId,
  ...credit
}: ReturnCredit & { readonly supplierId: string | null | undefined }): ReturnCreditAllocationItem[] {
  return readAllocations(['purchase_orders'], credit, supplierId);
}

function readAllocations(
  tables: readonly SettlementOrderTable[],
  credit: ReturnCredit,
  partnerId: string | null | undefined,
): ReturnCreditAllocationItem[] {
  const { database, creditAmount, preferredOrderBillNo, sourceBillNo, excludeBillNo } = credit;
  // Without a partner there are no documents to look for, and a credit of zero or less has nothing
  // to spread.
  if (!partnerId || creditAmount <= 0) return [];
  // The return itself and the excluded document are removed before planning. Removed afterwards,
  // they would already have used up part of the credit, and that part would be lost to the other
  // documents.
  const documents = tables
    .flatMap((table) => readOpenDocuments(table, { ...credit, partnerId }))
    .filter(({ head }) => head.bill_no !== sourceBillNo && head.bill_no !== excludeBillNo);
  const plan = planReturnCreditAllocation({
    creditAmount,
    preferredOrderBillNo,
    candidates: documents.map(toSettlementCandidate),
  });
  // The plan names documents by bill number alone, so a number must not occur in both tables: the
  // map would keep only the later document.
  const byBillNo = new Map(documents.map((document) => [document.head.bill_no, document]));
  // The planner returns numbers and amounts only, so each allocation is joined to its document
  // again. The amount becomes a step whose source is the return.
  return plan.allocations.flatMap(({ billNo, allocatedAmount: amount }) => {
    const document = byBillNo.get(billNo);
    return document ? [toItem(database, document, { sourceBillNo, amount })] : [];
  });
}

function toItem(
  database: Database,
  { table, head, total, paid }: OpenDocument,
  step: SettlementStep,
): ReturnCreditAllocationItem {
  return {
    orderTable: table,
    orderBillNo: head.bill_no,
    head: database.collection<SettledDocument>(SETTLED_DOCUMENTS[table].model).modelOf(head),
    totalOrderAmount: total,
    effectivePaidAmount: paid,
    step,
  };
}

export function buildSupplierReturnCreditAllocationOps({
  database,
  items,
  operatedBy,
  operationId,
}: {
  readonly database: Database;
  readonly items: readonly ReturnCreditAllocationItem[];
  readonly operatedBy: string;
  /** One id for all rows of the return. */
  readonly operationId: string;
}): SettlementAllocation[] {
  // Each document gets exactly one step, since the whole credit comes from one source. The paid
  // and total amounts are passed on as they were read with the plan.
  return items.flatMap(({ orderTable, head, totalOrderAmount, effectivePaidAmount, step }) =>
    buildChainedOrderAllocationOps({
      database,
      orderTable,
      currentState: head,
      effectivePaidAmount,
      totalOrderAmount,
      steps: [step],
      operatedBy,
      operationId,
    }),
  );
}

/** Takes the credit of a cancelled return back from the documents that still hold it. */
export function buildReturnCreditRollbackOps({
  targets,
  ...cancellation
}: {
  readonly database: Database;
  readonly targets: readonly LinkedCancelRollbackTarget[];
  readonly sourceBillNo: string;
  readonly operatedBy: string;
  readonly occurredAt: Date;
}): SettlementAllocation[] {
  // Only what a document still holds is taken back: a net amount of 25 gives a cancel row of -25,
  // and 0 gives none, so credit that was already returned isn't taken twice. Documents that are
  // finally cancelled themselves are passed over. Tenant and shop come from the credited document,
  // the other shared values from the cancellation.
  return targets
    .filter(({ head, netAmount }) => netAmount > 0 && !isDocumentTerminalCancelled(head))
    .map(({ head: { tenantId, shopId }, orderTable, orderBillNo, netAmount }) =>
      prepareSettlementAllocationRow({
        ...cancellation,
        tenantId,
        shopId,
        orderTable,
        orderBillNo,
        action: 'cancel',
        amount: -netAmount,
      }),
    );
}
