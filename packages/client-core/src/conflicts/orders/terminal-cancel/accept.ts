/*
 * Recognizes documents that were cancelled on both sides, and plans the removal of the local
 * cancellation. A conflict is first tested by type and table, then turned into a case by reading
 * the local row and the server's head. The case goes to the planner, which splits the unsynced
 * headers and adds the convergence of the other rows. Nothing is written here; the caller applies
 * the plan.
 */
import { type Database, eq, type Model } from '@marwinto/object-store';
import type { SyncConflict } from '@marwinto/shared/sync';
import { isTerminalDocumentEventType, supportsTerminalCancelIdempotency } from '@marwinto/shared/tables';
import {
  type DbMutationPlan,
  mergeDbMutationPlans,
  mergePartialIntentRollbackPartitions,
  readRawIsLatest,
  recordSequence,
} from '../../../sync/index.ts';
import { isOrderTable } from '../aggregate/index.ts';
import {
  billNoOf,
  findLocalRow,
  headerTableOf,
  isOrderEntity,
  isTerminalSnapshot,
  readLocalRecordId,
  serverHeadOf,
  tenantIdOf,
} from '../cases/records.ts';
import { fetchUnsyncedRecords } from '../side-effects/index.ts';
import { type CancelledBill, planCancelAggregateConvergence } from './convergence.ts';

/** A document that was cancelled here and on the server: there is nothing to disagree about. */
export interface TerminalCancelCase extends CancelledBill {
  readonly recordId: string;
}

const PREFIX = '[TerminalCancelAccept]';

const DOCUMENT_TERMINAL_CANCEL_CONFLICT_TYPES: ReadonlySet<SyncConflict['type']> = new Set([
  'sequence_conflict',
  'causality_conflict',
  'orphan_conflict',
] as const);

/**
 * Looks at the conflict alone and reads no rows, so it serves as a cheap filter before the
 * database is asked.
 */
export function isDocumentTerminalCancelCandidate(conflict: SyncConflict): boolean {
  return (
    DOCUMENT_TERMINAL_CANCEL_CONFLICT_TYPES.has(conflict.type) &&
    isOrderEntity(conflict) &&
    supportsTerminalCancelIdempotency(headerTableOf(conflict))
  );
}

/**
 * Returns null unless the local row is a cancellation, the bill has a tenant and a number, and the
 * server has cancelled it too. Null means that the conflict can't be settled in this way.
 */
export function normalizeDocumentTerminalCancelConflict(
  database: Database,
  conflict: SyncConflict,
): TerminalCancelCase | null {
  const recordId = readLocalRecordId(conflict);
  const local = findLocalRow(database, conflict.table, recordId);
  if (!isTerminalSnapshot(local?.raw)) return null;
  const serverHead = serverHeadOf(conflict);
  const headerTable = headerTableOf(conflict);
  const bill = {
    headerTable,
    tenantId: tenantIdOf(local?.raw, serverHead),
    billNo: billNoOf(conflict, local),
  };
  // Must come before the search for a synced head, which would otherwise look for a bill without a
  // tenant or number.
  if (!bill.tenantId || !bill.billNo) return null;
  // The head that came with the conflict is tried first, and stored rows are queried just when it
  // shows no cancellation.
  const isCancelledThere = isTerminalSnapshot(serverHead) || hasSyncedTerminalHead(database, bill);
  return isCancelledThere ? { ...bill, recordId } : null;
}

/** Whether an earlier pull has brought the server's cancellation. */
function hasSyncedTerminalHead(
  database: Database,
  { headerTable, tenantId, billNo }: CancelledBill,
): boolean {
  // Asking for `synced` keeps the cancellation that was written here from passing as the server's.
  const head = database
    .collectionNamed(headerTable)
    .query(eq('bill_no', billNo), eq('tenant_id', tenantId), eq('is_latest', true), eq('_status', 'synced'));
  return head.rows().some(isTerminalSnapshot);
}

/** Takes back the cancellation that was written here with all that it moved. The server's comes with a pull. */
export function planTerminalCancelAcceptRollback(
  database: Database,
  { headerTable, tenantId, billNo, recordId }: TerminalCancelCase,
): DbMutationPlan {
  if (!isOrderTable(headerTable)) throw new Error(`${PREFIX} ${headerTable} is not an order table`);
  const headers = fetchUnsyncedRecords(database, headerTable, 'bill_no', billNo, tenantId);
  const { cancelRows, demotedPredecessorRows } = splitOrderRowsForTerminalCancelAccept(headers, recordId);
  // The header rows are planned in one place. If the split finds cancel rows, the partition
  // handles them and the convergence leaves headers out; if it finds none, the convergence takes
  // them in.
  return mergeDbMutationPlans(
    mergePartialIntentRollbackPartitions(
      cancelRows,
      demotedPredecessorRows,
      `${headerTable}:${billNo}`,
      PREFIX,
      'restoreAsHistorical',
    ),
    planCancelAggregateConvergence(database, {
      headerTable,
      tenantId,
      billNo,
      includeHeaderRows: cancelRows.length === 0,
    }),
  );
}

/**
 * Splits at the row of the conflict. With the anchor at sequence 3, a cancellation at 3 or later
 * is a cancel row, and a row at 2 that is no longer the latest is a demoted predecessor. A row at
 * 2 that is still the latest goes into neither list, nor does a later row that isn't a
 * cancellation.
 */
function splitOrderRowsForTerminalCancelAccept(
  rows: readonly Model[],
  anchorRecordId: string,
): { readonly cancelRows: readonly Model[]; readonly demotedPredecessorRows: readonly Model[] } {
  const anchor = rows.find(({ id }) => id === anchorRecordId);
  // The anchor may be absent from the unsynced rows, and without its sequence there is nothing to
  // split by.
  if (!anchor) return { cancelRows: [], demotedPredecessorRows: [] };
  const isBefore = (row: Model) => recordSequence(row) < recordSequence(anchor);
  return {
    cancelRows: rows.filter((row) => !isBefore(row) && isTerminalDocumentEventType(row.raw.event_type)),
    demotedPredecessorRows: rows.filter((row) => isBefore(row) && !readRawIsLatest(row)),
  };
}
