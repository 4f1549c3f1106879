import { type Database, eq } from '@marwinto/object-store';
import { SYNC_ERROR_CODES } from '@marwinto/shared/errors';
import type { SyncConflict } from '@marwinto/shared/sync';
import { isSettlementAllocationOrderTable } from '@marwinto/shared/tables';
import {
  billNoOf,
  findLocalRow,
  isOrderEntity,
  readLocalRecordId,
  tenantIdOf,
} from '../../orders/cases/records.ts';
import { fetchActiveUnsyncedLedgerRows, type SettledOrder } from './ledger.ts';

/** A conflict about a document that the server has, and on which money was put here. */
export interface LinkedSettlementCase extends SettledOrder {
  readonly recordId: string;
  readonly rawConflict: SyncConflict;
}

const LINKED_SETTLEMENT_CONFLICT_TYPES: ReadonlySet<SyncConflict['type']> = new Set([
  'sequence_conflict',
  'causality_conflict',
  'orphan_conflict',
] as const);

/** The server refused a version of a document because more would be paid than its sources or the document allow. */
export function isSourceCapOrderRejectedConflict(conflict: SyncConflict): boolean {
  return (
    isRefusedPaidAmount(conflict) &&
    isOrderEntity(conflict) &&
    isSettlementAllocationOrderTable(conflict.table)
  );
}

/** Like `isSourceCapOrderRejectedConflict`, for an allocation that is tied to no version of its document. */
export function isSourceCapAllocationRejectedConflict(conflict: SyncConflict): boolean {
  return isRefusedPaidAmount(conflict) && conflict.table === 'settlement_allocations';
}

function isRefusedPaidAmount(conflict: SyncConflict): boolean {
  return (
    conflict.type === 'rejected_mutation' &&
    conflict.operation === 'create' &&
    conflict.code === SYNC_ERROR_CODES.CAUSALITY_CONFLICT &&
    conflict.field === 'paid_amount'
  );
}

export function isLinkedSettlementOrderConflictCandidate(conflict: SyncConflict): boolean {
  if (isSourceCapOrderRejectedConflict(conflict)) return true;
  return (
    LINKED_SETTLEMENT_CONFLICT_TYPES.has(conflict.type) &&
    isOrderEntity(conflict) &&
    isSettlementAllocationOrderTable(conflict.table)
  );
}

/** Null for a document that the server has never seen: it is settled as a whole. */
export function detectLinkedSettlementConflictCase(
  database: Database,
  conflict: SyncConflict,
): LinkedSettlementCase | null {
  if (!isLinkedSettlementOrderConflictCandidate(conflict)) return null;
  const { table } = conflict;
  const recordId = readLocalRecordId(conflict);
  const local = findLocalRow(database, table, recordId);
  const order = { table, tenantId: tenantIdOf(local?.raw), billNo: billNoOf(conflict, local) };
  if (!order.tenantId || !order.billNo) return null;
  const isCase =
    fetchActiveUnsyncedLedgerRows(database, order).length > 0 && !isWholeChainUnsynced(database, order);
  return isCase ? { ...order, recordId, rawConflict: conflict } : null;
}

/** Whether not even the first version has reached the server. */
function isWholeChainUnsynced(database: Database, { table, tenantId, billNo }: SettledOrder): boolean {
  const creation = database
    .collectionNamed(table)
    .query(
      eq('bill_no', billNo),
      eq('tenant_id', tenantId),
      eq('event_type', 'created'),
      eq('_status', 'created'),
    );
  return creation.firstRow() !== null;
}
