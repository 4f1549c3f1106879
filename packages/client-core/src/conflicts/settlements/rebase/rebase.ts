/*
 * Moves pending allocations that have lost their version onto new versions of the document's
 * latest one, or drops them. The groups are first found outside a write; each is then read again,
 * planned and committed in a write of its own, so that one failure leaves the others moved.
 * Notices follow the commit of their group, and a failure is thrown only after every group has had
 * its turn.
 */
import type { Database, Model } from '@marwinto/object-store';
import { type DocumentVersionState, isDocumentTerminalCancelled } from '@marwinto/shared/documents';
import {
  buildLegacySettlementAllocationKey,
  buildSettlementAllocationKey,
  type SettlementOrderTable,
} from '@marwinto/shared/finance';
import { safeAdd } from '@marwinto/shared/money';
import { SettlementAllocation } from '../../../database/index.ts';
import { createLogger } from '../../../diagnostics/index.ts';
import { EventStore } from '../../../documents/index.ts';
import { salesExchangeEvents } from '../../../exchanges/index.ts';
import { prepareSettlementAllocationRow } from '../../../finance/index.ts';
import { purchaseOrderEvents } from '../../../purchases/index.ts';
import {
  directionOf,
  documentAmountOf,
  findLatestSettledDocument,
  loadAttachedSettlementLedgerRows,
  loadCancelledSettlementSourceBillNos,
  loadDocumentSettlementFacts,
  loadSourceRemainingCapacities,
  type SettledDocument,
} from '../../../reads/index.ts';
import { salesOrderEvents } from '../../../sales/index.ts';
import {
  addSyncNotices,
  commitPreparedMutationBatch,
  emptyDbMutationPlan,
  mergeDbMutationPlans,
  type NewSyncNotice,
  prepareDbMutationPlanUpdateOps,
  runSyncMutationWrite,
} from '../../../sync/index.ts';
import { noticeOfFreedMoney } from '../../give-up/index.ts';
import { type AllocationRow, planReversalsWithout } from '../linked/index.ts';
import { collectOrphanUnsyncedLedgerRows, type OrphanGroup } from './orphans.ts';
import { planRebaseOnHead, type RebasedAllocation, type SettlementState } from './plan.ts';

export interface RebaseReport {
  readonly scanned: number;
  /** New versions of documents. */
  readonly rebased: number;
  /**
   * A revoked allocation counts here and in rebased: its row is destroyed, while a new version
   * takes the money back.
   */
  readonly dropped: number;
  /**
   * Counts documents, not rows: a group of three allocations that fails adds 1.
   */
  readonly failed: number;
}

/**
 * What the rebase needs from each kind of document: the state that new versions are built on, and
 * a way to prepare those versions without committing them.
 */
interface SettledVersions {
  snapshot(document: SettledDocument): DocumentVersionState;
  prepareEvents(store: EventStore, versions: readonly object[]): Model[];
}

/**
 * Keyed by the table type, so a new kind of settled document doesn't compile until it has an entry
 * here.
 */
const VERSIONS: Readonly<Record<SettlementOrderTable, SettledVersions>> = {
  sales_orders: salesOrderEvents,
  sales_exchanges: salesExchangeEvents,
  purchase_orders: purchaseOrderEvents,
};

interface RebasedGroup extends Pick<RebaseReport, 'rebased' | 'dropped'> {
  /** Allocations of which nothing is left on the document. */
  readonly unplaced: readonly AllocationRow[];
}

const UNPLACED = '该单据已无可核销金额';

const log = createLogger('SettlementLedgerRebase');

/**
 * Puts allocations whose version of a document is gone on the document as it is now. Throws when one could not be moved:
 * nothing may be pushed then.
 */
export async function rebaseOrphanSettlementLedgerRows(database: Database): Promise<RebaseReport> {
  const { scanned, groups } = collectOrphanUnsyncedLedgerRows(database);
  const total = { scanned, rebased: 0, dropped: 0, failed: 0 };
  for (const group of groups) {
    try {
      const { rebased, dropped, unplaced } = await rebaseGroup(database, group);
      total.rebased += rebased;
      total.dropped += dropped;
      // Runs after the group's commit, so the notices read what the sources have left once the
      // dropped rows are gone.
      addSyncNotices(
        database,
        unplaced.map((row) => noticeOfUnplaced(database, group.table, row)),
      );
    } catch (error) {
      total.failed += 1;
      log.error('Failed to rebase orphan ledger rows; leaving them for the next sync', error);
    }
  }
  if (groups.length > 0) log.info('Rebased orphan settlement ledger rows onto pulled heads', total);
  if (total.failed > 0) throw new Error(`Settlement ledger rebase incomplete: ${JSON.stringify(total)}`);
  return total;
}

/** Reads the rows again: the counter may have pushed or changed something meanwhile. */
function rebaseGroup(database: Database, order: OrphanGroup): Promise<RebasedGroup> {
  return runSyncMutationWrite(database, () => {
    // Narrowed to one document, this gives at most one group. None is left when the rows were
    // pushed or their version has turned up since the first read.
    const [group] = collectOrphanUnsyncedLedgerRows(database, order).groups;
    if (!group) return { rebased: 0, dropped: 0, unplaced: [] };
    const head = findLatestSettledDocument(database, group.table, group);
    if (!head || isDocumentTerminalCancelled(head)) {
      log.warn('Orphan ledger rows have no allocatable head; dropping them', {
        reason: head ? 'cancelled' : 'missing',
      });
      commitPreparedMutationBatch(database, prepareDrop(database, group.rows));
      return { rebased: 0, dropped: group.rows.length, unplaced: group.rows };
    }
    // Taken off its object and called alone, so an implementation must not rely on this.
    const { snapshot } = VERSIONS[group.table];
    const { rebased, dropped } = planRebaseOnHead(
      snapshot(head),
      group.rows,
      readSettlementState(database, group, head),
    );
    // These rows go, because a new row with a negative amount takes back what the source had
    // given. They are left out of unplaced and so cause no notice.
    const revoked = rebased.filter(({ isRevoked }) => isRevoked).map(({ row }) => row);
    // Everything goes into one batch. A single allocation that differs from its refused version is
    // enough for all of the group to get new versions. With nothing rebased, every is true for the
    // empty list and only the drops remain.
    commitPreparedMutationBatch(database, [
      ...(rebased.every(isRepeated)
        ? prepareWithoutVersions(database, rebased)
        : prepareVersions(database, group, head, rebased)),
      ...prepareDrop(database, [...dropped, ...revoked]),
    ]);
    return { rebased: rebased.length, dropped: dropped.length + revoked.length, unplaced: dropped };
  });
}

/** The notice of an allocation that found no place. Another till may have put the same money on bills already. */
function noticeOfUnplaced(
  database: Database,
  table: SettlementOrderTable,
  row: AllocationRow,
): NewSyncNotice {
  const { tenant_id: tenantId, source_bill_no: source } = row;
  const sources = { database, tenantId, direction: directionOf(table), sourceBillNos: [source] };
  const [free = 0] = loadSourceRemainingCapacities(sources).values();
  // The notice names no more than is still free: of an allocation of 50 whose source has 20 left,
  // it tells of 20. With nothing free it gives the whole amount and adds that the source is used
  // up.
  return free > 0
    ? noticeOfFreedMoney(database, { ...row, amount: Math.min(row.amount, free) }, UNPLACED)
    : noticeOfFreedMoney(database, row, `${UNPLACED}，${source} 的钱已全部核销`);
}

function readSettlementState(
  database: Database,
  { table, tenantId, billNo, rows }: OrphanGroup,
  head: SettledDocument,
): SettlementState {
  const sources = {
    database,
    tenantId,
    direction: directionOf(table),
    sourceBillNos: rows.map(({ source_bill_no }) => source_bill_no),
  };
  const facts = { database, table, tenantId, header: head.raw, includeEmbeddedCash: false };
  const attached = loadAttachedSettlementLedgerRows({ database, table, tenantId, billNos: [billNo] });
  // The paid amount of a version knows nothing of allocations without one, so those must not count
  // as contributions. Rows of 40 and -10 with versions and one of 5 without give a contribution of
  // 30.
  const inVersions = attached.filter(({ order_sequence }) => order_sequence !== null);
  const bySource = Map.groupBy(inVersions, ({ source_bill_no }) => source_bill_no);
  return {
    total: documentAmountOf(head.raw),
    settled: loadDocumentSettlementFacts(facts).settled,
    paid: head.raw.paid_amount ?? 0,
    contributions: new Map(
      Array.from(bySource, ([source, given]) => [source, safeAdd(...given.map(({ amount }) => amount))]),
    ),
    capacities: loadSourceRemainingCapacities(sources),
    cancelledSources: loadCancelledSettlementSourceBillNos(sources),
  };
}

function prepareDrop(database: Database, rows: readonly AllocationRow[]): Model[] {
  const allocations = database.collection(SettlementAllocation);
  // Pending reversals have to shrink with the rows that they would take back. When an allocation
  // of 30 is dropped, a reversal of -50 becomes -20, and one of -30 is destroyed too.
  const plan = mergeDbMutationPlans(planReversalsWithout(database, rows), {
    ...emptyDbMutationPlan(),
    destroyRecords: rows.map((row) => allocations.modelOf(row)),
  });
  // These are only prepared; the caller commits them together with the rest of its batch.
  return [
    ...plan.destroyRecords.map((record) => record.prepareDestroyPermanently()),
    ...prepareDbMutationPlanUpdateOps(plan),
  ];
}

/** Whether the new version is the refused one again: it would be refused once more, with all that is pushed beside it. */
function isRepeated({ row, amount, version }: RebasedAllocation<DocumentVersionState>): boolean {
  // An example: a refused version 5 put 50 on the document, and the latest is now 4. Repeating it
  // gives 5 and 50 again, which is a repeat. If the latest is 5, the new one is 6 and is not. A
  // revoked row never matches, because its amount changes sign.
  return row.order_sequence === version.sequence && row.amount === amount;
}

/** Allocations that stand alone are judged one by one. */
function prepareWithoutVersions(
  database: Database,
  rebased: readonly RebasedAllocation<DocumentVersionState>[],
): Model[] {
  return rebased.map(({ row }) =>
    database
      .collection(SettlementAllocation)
      .modelOf(row)
      .prepareUpdate((allocation) => {
        // With both ties cleared, the row is no longer collected as an orphan by the next rebase.
        allocation.orderSequence = null;
        allocation.orderEventId = null;
        // There is no sequence to build the key from any more, so the row's own id is passed as
        // the operation.
        allocation.allocationKey = buildSettlementAllocationKey({
          sourceType: row.source_type,
          sourceBillNo: row.source_bill_no,
          orderTable: row.order_table,
          orderBillNo: row.order_bill_no,
          action: row.action,
          operationId: row.id,
        });
      }),
  );
}

/** The versions first: the allocations name them. */
function prepareVersions(
  database: Database,
  { table, tenantId, billNo }: OrphanGroup,
  head: SettledDocument,
  rebased: readonly RebasedAllocation<DocumentVersionState>[],
): Model[] {
  // Returns before the head is deactivated, which would otherwise leave the document without a
  // latest version.
  if (rebased.length === 0) return [];
  const store = new EventStore(database);
  const last = rebased.length - 1;
  // Only the last one is marked as the latest: of new versions 5, 6 and 7 that is 7. The result
  // has to keep the order of the input, since allocations find their version by index.
  const versions = VERSIONS[table].prepareEvents(
    store,
    rebased.map(({ version }, index) => ({ ...version, isLatest: index === last })),
  );
  const allocations = rebased.map(({ row, amount, isRevoked }, index) => {
    const orderEvent = versions[index];
    if (isRevoked) {
      // The cancelled source gets a row of its own with the negative amount. The caller destroys
      // the original one.
      return prepareSettlementAllocationRow({
        database,
        tenantId,
        shopId: row.shop_id,
        orderTable: table,
        orderBillNo: billNo,
        action: 'cancel',
        amount,
        sourceBillNo: row.source_bill_no,
        orderEvent,
        operatedBy: row.operated_by || head.raw.operated_by,
      });
    }
    // Read from the prepared event and not from the plan, so that the allocation names the version
    // that is stored.
    const orderSequence = Number(orderEvent?.raw.sequence);
    return database
      .collection(SettlementAllocation)
      .modelOf(row)
      .prepareUpdate((allocation) => {
        allocation.orderSequence = orderSequence;
        allocation.orderEventId = String(orderEvent?.raw.event_id);
        // Each new version carries one allocation, so document and sequence are enough to tell the
        // keys apart. The key must change along with the sequence.
        allocation.allocationKey = buildLegacySettlementAllocationKey({
          orderTable: table,
          orderBillNo: billNo,
          orderSequence,
        });
        // May be less than was first given: 50 becomes 10 when the document owes no more.
        allocation.amount = amount;
      });
  });
  // The old head has to be deactivated in the same batch that brings its successor, or the
  // document would have two latest versions.
  return [...versions, ...store.prepareDeactivateOps([head]), ...allocations];
}
