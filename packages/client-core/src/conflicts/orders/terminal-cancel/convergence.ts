/*
 * Builds one mutation plan that takes back an unsynced cancellation of a bill, and writes nothing
 * itself. The unsynced rows of the header table and its detail tables are grouped into chains, and
 * each chain is split into its cancellations and the versions that these replaced. Both parts of a
 * chain become a rollback plan, and the plans of all chains are merged with one for the side
 * effects that the cancellation created.
 */
import { type Database, eq, type Model } from '@marwinto/object-store';
import { getDetailTablesForHeader, isTerminalDocumentEventType } from '@marwinto/shared/tables';
import {
  type DbMutationPlan,
  type DemotedStrategy,
  isDemotedPredecessor,
  mergeDbMutationPlans,
  mergePartialIntentRollbackPartitions,
  readDesChainKey,
} from '../../../sync/index.ts';
import { fetchUnsyncedRecords, planDestroyCreatedCancelSideEffects } from '../side-effects/index.ts';

export interface CancelledBill {
  readonly headerTable: string;
  readonly tenantId: string;
  readonly billNo: string;
}

const PREFIX = '[CancelAggregateConvergence]';

/** Removes what is left of a cancellation here when the server has that of another device. */
export function planCancelAggregateConvergence(
  database: Database,
  {
    headerTable,
    tenantId,
    billNo,
    includeHeaderRows = true,
    demotedStrategy = 'restoreAsHistorical',
  }: CancelledBill & {
    /**
     * When this is false, only the detail tables are rolled back. The side effects are planned
     * either way.
     */
    readonly includeHeaderRows?: boolean;
    readonly demotedStrategy?: DemotedStrategy;
  },
): DbMutationPlan {
  const tables = [
    ...(includeHeaderRows ? [headerTable] : []),
    ...getDetailTablesForHeader(headerTable).map(({ detailTable }) => detailTable),
  ];
  const residuals = tables.flatMap((table) => {
    const rows = fetchUnsyncedRecords(database, table, 'bill_no', billNo, tenantId);
    // Each line has its own chain, a header has none to tell apart.
    const chains = Map.groupBy(rows, (row) => readDesChainKey(row, 'line_business_id'));
    return Array.from(chains.values(), (chain) => planResiduals(database, chain, table, demotedStrategy));
  });
  const document = { orderTable: headerTable, tenantId, billNo, errorPrefix: PREFIX };
  return mergeDbMutationPlans(...residuals, planDestroyCreatedCancelSideEffects(database, document));
}

function planResiduals(
  database: Database,
  chain: readonly Model[],
  table: string,
  strategy: DemotedStrategy,
): DbMutationPlan {
  const { rejectedTailRows, demotedPredecessorRows } = partitionCancelResidualRows(chain);
  // A predecessor promoted beside a synced head would give the chain two latest rows, so this
  // chain alone falls back to historical. With lines L1 and L2 of one bill, where only L1 has a
  // synced head, the old version of L1 becomes historical and that of L2 the latest.
  const hasHead = strategy === 'promoteToLatest' && hasSyncedHead(database, table, chain);
  return mergePartialIntentRollbackPartitions(
    rejectedTailRows,
    demotedPredecessorRows,
    `${table}:${String(chain[0]?.raw.bill_no)}`,
    PREFIX,
    hasHead ? 'restoreAsHistorical' : strategy,
  );
}

/** Splits off the cancellations and the versions that they replaced. All other rows have changes of their own. */
function partitionCancelResidualRows(rows: readonly Model[]): {
  readonly rejectedTailRows: readonly Model[];
  readonly demotedPredecessorRows: readonly Model[];
} {
  // A cancellation that was itself replaced counts only as rejected, so no row is in both lists. A
  // row in neither list stays out of the rollback.
  const isCancellation = ({ raw }: Model) => isTerminalDocumentEventType(raw.event_type);
  return {
    rejectedTailRows: rows.filter(isCancellation),
    demotedPredecessorRows: rows.filter((row) => !isCancellation(row) && isDemotedPredecessor(row)),
  };
}

/** Whether a pull has brought the chain's latest version already. */
function hasSyncedHead(database: Database, table: string, [row]: readonly Model[]): boolean {
  if (!row) return false;
  const { tenant_id, bill_no, line_business_id } = row.raw;
  // Without this condition, the synced head of another line of the same bill would count as the
  // head of this one.
  const ofLine = line_business_id ? [eq('line_business_id', String(line_business_id))] : [];
  const head = database
    .collectionNamed(table)
    .query(
      eq('bill_no', String(bill_no)),
      eq('tenant_id', String(tenant_id)),
      eq('is_latest', true),
      eq('_status', 'synced'),
      ...ofLine,
    );
  return head.firstRow() !== null;
}
