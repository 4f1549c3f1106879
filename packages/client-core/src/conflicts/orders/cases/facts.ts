import type { Database } from '@marwinto/object-store';
import type { SyncConflict } from '@marwinto/shared/sync';
import { isOrderTable } from '../aggregate/index.ts';
import {
  billNoOf,
  findLocalRow,
  headerTableOf,
  isOrderEntity,
  isTerminalSnapshot,
  localRecordOf,
  readLocalRecordId,
  serverHeadOf,
  tenantIdOf,
} from './records.ts';

export interface OrderConflictFacts {
  readonly tenantId: string;
  readonly billNo: string;
  readonly isServerTerminalCancel: boolean;
  /** The document was created here, under a number that another one has on the server. */
  readonly isLocalCreateCollision: boolean;
  /** The conflict looks like such a collision, but the local row is gone or doesn't say what it did. */
  readonly isAmbiguousCreateCollision: boolean;
}

/** Whether the conflict is about a document, or one of its lines. */
export function isOrderConflictCandidate(conflict: SyncConflict): boolean {
  return isOrderEntity(conflict) && isOrderTable(headerTableOf(conflict));
}

export function buildOrderConflictFacts(
  database: Database,
  conflict: SyncConflict,
): OrderConflictFacts | null {
  if (!isOrderConflictCandidate(conflict)) return null;
  const local = findLocalRow(database, headerTableOf(conflict), readLocalRecordId(conflict));
  const serverHead = serverHeadOf(conflict);
  return {
    tenantId: tenantIdOf(local?.raw, serverHead),
    billNo: billNoOf(conflict, local),
    isServerTerminalCancel: isTerminalSnapshot(serverHead),
    ...classifyCollision(conflict, local?.raw),
  };
}

function classifyCollision(
  conflict: SyncConflict,
  stored: Readonly<Record<string, unknown>> | undefined,
): Pick<OrderConflictFacts, 'isLocalCreateCollision' | 'isAmbiguousCreateCollision'> {
  if (conflict.type === 'init_conflict') {
    return { isLocalCreateCollision: true, isAmbiguousCreateCollision: false };
  }
  const local = stored ?? localRecordOf(conflict) ?? {};
  const eventType = local.event_type ?? local.eventType;
  const isFirstVersion = conflict.type === 'sequence_conflict' && local.sequence === 1;
  const isPending = local._status === 'created' || local._status === 'updated';
  return {
    isLocalCreateCollision: isFirstVersion && isPending && eventType === 'created',
    isAmbiguousCreateCollision: isFirstVersion && local._status === 'created' && !eventType,
  };
}

/** The kind of settlement that the document needs when its rows here tell nothing special. */
export function classifyOrderIntentKindFromFacts(
  { type }: SyncConflict,
  { isServerTerminalCancel }: OrderConflictFacts,
): 'terminalCancel' | 'order' {
  const hasServerHead = type === 'sequence_conflict' || type === 'causality_conflict';
  return hasServerHead && isServerTerminalCancel ? 'terminalCancel' : 'order';
}
