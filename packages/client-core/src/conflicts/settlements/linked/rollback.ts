import type { Database, Model } from '@marwinto/object-store';
import { getDetailTablesForHeader } from '@marwinto/shared/tables';
import {
  type DbMutationPlan,
  electDesHead,
  emptyDbMutationPlan,
  isDemotedPredecessor,
  mergeDbMutationPlans,
  mergePartialIntentRollbackPartitions,
  partitionPartialIntentRows,
  planServerWinsDiscardRows,
  readDesChainKey,
  readRawSyncStatus,
  recordSequence,
} from '../../../sync/index.ts';
import {
  fetchUnsyncedRecords,
  planDestroyCreatedCancelSideEffects,
} from '../../orders/side-effects/index.ts';
import { fetchActiveUnsyncedLedgerRows, type SettledOrder } from './ledger.ts';

export interface LinkedSettlementRollbackTarget extends SettledOrder {
  /** The numbers of versions whose allocations are gone. They are taken back with all versions that follow them. */
  readonly rejectedSequences?: ReadonlySet<number> | undefined;
}

const PREFIX = '[LinkedSettlementRollback]';

/** Gives a document back the version that the server knows. Money that was put on it here waits to be put on that. */
export function planLinkedSettlementRollback(
  database: Database,
  target: LinkedSettlementRollbackTarget,
): DbMutationPlan {
  const { table, tenantId, billNo, rejectedSequences } = target;
  const headers = fetchUnsyncedRecords(database, table, 'bill_no', billNo, tenantId);
  if (headers.length === 0) return emptyDbMutationPlan();
  const context = `${table}:${billNo}`;
  if (rejectedSequences && rejectedSequences.size > 0 && !holdsOtherChanges(database, target)) {
    const first = Math.min(...rejectedSequences);
    const { rejected = [], earlier = [] } = Object.groupBy(headers, (row) =>
      isCreatedHere(row) && recordSequence(row) >= first ? 'rejected' : 'earlier',
    );
    // Versions before the new latest one stay as they are, because that one may be taken back too.
    const head = electDesHead(earlier.filter(isDemotedPredecessor));
    return mergePartialIntentRollbackPartitions(rejected, head ? [head] : [], context, PREFIX);
  }
  const ofHeaders = planServerWinsDiscardRows(headers, context, PREFIX);
  if (!holdsOtherChanges(database, target)) return ofHeaders;
  return mergeDbMutationPlans(
    ofHeaders,
    planDestroyCreatedCancelSideEffects(database, {
      orderTable: table,
      tenantId,
      billNo,
      errorPrefix: PREFIX,
    }),
    ...getDetailTablesForHeader(table).flatMap(({ detailTable }) =>
      planLineRollbacks(
        fetchUnsyncedRecords(database, detailTable, 'bill_no', billNo, tenantId),
        `${table}:${detailTable}`,
      ),
    ),
  );
}

/** Whether more was done to the document here than to put money on it: then its lines have new versions too. */
export function holdsOtherChanges(database: Database, order: SettledOrder): boolean {
  const { table, tenantId, billNo } = order;
  const settled = new Set(
    fetchActiveUnsyncedLedgerRows(database, order).map(({ order_sequence }) => order_sequence),
  );
  return fetchUnsyncedRecords(database, table, 'bill_no', billNo, tenantId).some(
    (row) => isCreatedHere(row) && !settled.has(recordSequence(row)),
  );
}

/** Each line has its own chain, and keeps a latest version. */
function planLineRollbacks(rows: readonly Model[], context: string): DbMutationPlan[] {
  const lines = Map.groupBy(rows, (row) => readDesChainKey(row, 'line_business_id'));
  return Array.from(lines.values(), (line) => planTailRollback(line, () => true, context));
}

function planTailRollback(
  rows: readonly Model[],
  isRejected: (row: Model) => boolean,
  context: string,
): DbMutationPlan {
  const { rejectedTailRows, demotedPredecessorRows } = partitionPartialIntentRows(
    rows,
    (row) => isCreatedHere(row) && isRejected(row),
  );
  return mergePartialIntentRollbackPartitions(rejectedTailRows, demotedPredecessorRows, context, PREFIX);
}

function isCreatedHere(row: Model): boolean {
  return readRawSyncStatus(row) === 'created';
}
