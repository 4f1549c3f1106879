import type { Database } from '@marwinto/object-store';
import type { SyncConflict } from '@marwinto/shared/sync';
import { detectLinkedSettlementConflictCase } from '../../settlements/linked/index.ts';
import { isOrderTable, type OrderAggregateKey } from '../aggregate/index.ts';
import { rollbackOrderKeysServerWinsWithArchive } from '../rollback/index.ts';
import { isOrderConflictCandidate } from './facts.ts';
import {
  billNoOf,
  findLocalRow,
  headerTableOf,
  localRecordOf,
  readLocalRecordId,
  serverHeadOf,
  tenantIdOf,
} from './records.ts';

export { renumberUnsyncedOrderAggregate as renumberOrderConflict } from '../renumber/index.ts';

const ORDER_DISCARD_CONFLICT_TYPES: ReadonlySet<SyncConflict['type']> = new Set([
  'sequence_conflict',
  'causality_conflict',
  'orphan_conflict',
  'identity_conflict',
  'rejected_mutation',
] as const);

/** Whether the local side of the document may give way to the server's. */
export function isOrderDiscardCandidate(conflict: SyncConflict): boolean {
  return ORDER_DISCARD_CONFLICT_TYPES.has(conflict.type) && isOrderConflictCandidate(conflict);
}

/** The document that a new number would keep; nothing when it isn't here, or wasn't created here. */
export function normalizeOrderRenumberCase(
  database: Database,
  conflict: SyncConflict,
): OrderAggregateKey | null {
  const local = findLocalRow(database, headerTableOf(conflict), readLocalRecordId(conflict));
  if (!local) return null;
  const isCreation = local.raw.event_type === 'created' && local.raw.sequence === 1;
  return conflict.type === 'sequence_conflict' && !isCreation ? null : readOrderKey(database, conflict);
}

/** The document whose local side is given up. One with money put on it here is settled in its own way. */
export function normalizeOrderDiscardCase(
  database: Database,
  conflict: SyncConflict,
): OrderAggregateKey | null {
  return detectLinkedSettlementConflictCase(database, conflict) ? null : readOrderKey(database, conflict);
}

function readOrderKey(database: Database, conflict: SyncConflict): OrderAggregateKey | null {
  const orderTable = headerTableOf(conflict);
  const local = findLocalRow(database, orderTable, readLocalRecordId(conflict));
  const billNo = billNoOf(conflict, local);
  const tenantId = tenantIdOf(local?.raw, localRecordOf(conflict), serverHeadOf(conflict));
  return isOrderTable(orderTable) && billNo && tenantId ? { orderTable, billNo, tenantId } : null;
}

/** Gives up the local changes of a document. Succeeds when there are none. */
export async function discardLocalOrderConflict(database: Database, key: OrderAggregateKey): Promise<void> {
  await rollbackOrderKeysServerWinsWithArchive(database, [key], 'order_conflict');
}
