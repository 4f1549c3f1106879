/*
 * Wraps a single conflict in an intent and gives it the aggregate key and the dirty scope. The
 * conflict's type and entity type choose between three identities: a merged row, a product or a
 * document. Their keys begin differently, so intents of different sorts never share one, while
 * equal keys are what callers merge by.
 */
import type { SyncConflict, UniqueConstraintMerge } from '@marwinto/shared/sync';
import { normalizeDocumentHeaderTable } from '@marwinto/shared/tables';
import { textOf } from '@marwinto/shared/text';
import { buildConflictKey } from '../../sync/index.ts';
import { entityKeyValueOf, localRecordOf, serverHeadOf, tenantIdOf } from '../orders/cases/index.ts';
import type { DirtyScope, OrderIntentKind, PendingIntent } from './types.ts';

type Identity = Pick<PendingIntent, 'aggregateKey' | 'dirtyScope'>;
export type SingleConflictKind = 'lww' | 'product' | OrderIntentKind;

/** The tenant of a conflict, by the first of its records that names one. */
export function tenantOfConflict(conflict: SyncConflict): string {
  // Not every type of conflict has a server record, hence the test before reading it.
  const serverRecord = 'serverRecord' in conflict ? conflict.serverRecord : undefined;
  return tenantIdOf(localRecordOf(conflict), serverRecord, serverHeadOf(conflict));
}

/** Names a document: all its rows have the same key, its lines included. */
export function buildOrderBillAggregateKey(table: string, tenantId: string, billNo: string): string {
  // The JSON array keeps the parts apart whatever characters they contain: table "sales_orders",
  // tenant "T1" and number "SO-1" give order:["sales_orders","T1","SO-1"].
  return `order:${JSON.stringify([normalizeDocumentHeaderTable(table), tenantId, billNo])}`;
}

function buildOrderIdentity(conflict: SyncConflict, kind: OrderIntentKind): Identity {
  const { table } = conflict;
  const [tenantId, billNo] = [tenantOfConflict(conflict), entityKeyValueOf(conflict)];
  // The key is built from the header table, but the scope keeps the conflict's own table.
  return {
    aggregateKey: buildOrderBillAggregateKey(table, tenantId, billNo),
    dirtyScope: { kind, table, tenantId, billNo },
  };
}

function buildProductIdentity(conflict: SyncConflict): {
  readonly aggregateKey: string;
  readonly dirtyScope: Extract<DirtyScope, { readonly kind: 'product' }>;
} {
  const { table } = conflict;
  const ids = conflict.type === 'identity_conflict' ? conflict : undefined;
  const tenantId = tenantOfConflict(conflict);
  // An identity conflict can bring two ids. Any other conflict, or an empty id, falls back to the
  // entity key, and then both sides are the same: "P1->P1" instead of "P1->P2".
  const localBusinessId = ids?.localBusinessId || entityKeyValueOf(conflict);
  const canonicalBusinessId = ids?.canonicalBusinessId || localBusinessId;
  return {
    aggregateKey: `product:${table}:${tenantId}:${localBusinessId}->${canonicalBusinessId}`,
    dirtyScope: { kind: 'product', table, tenantId, localBusinessId, canonicalBusinessId },
  };
}

function buildLwwIdentity({ table, localId, serverId, serverRecord }: UniqueConstraintMerge): {
  readonly aggregateKey: string;
  readonly dirtyScope: Extract<DirtyScope, { readonly kind: 'lww' }>;
} {
  // The id in the server's record stands in when the conflict itself doesn't give one.
  const canonicalId = textOf(serverId) || textOf(serverRecord.id);
  return {
    aggregateKey: `lww:${table}:${localId}->${canonicalId}`,
    dirtyScope: { kind: 'lww', table, localId, serverId: canonicalId },
  };
}

/**
 * The requested kind matters only for documents; the first two branches set their own kind
 * whatever the caller asked for.
 */
export function buildSingleConflictIntent(conflict: SyncConflict, kind: SingleConflictKind): PendingIntent {
  const shared = { conflicts: [conflict], conflictKeys: [buildConflictKey(conflict)] };
  if (conflict.type === 'unique_constraint_merge') {
    const identity = buildLwwIdentity(conflict);
    const { localId, serverId } = identity.dirtyScope;
    return { kind: 'lww', ...identity, ...shared, localFacts: { localId }, serverFacts: { serverId } };
  }
  if (conflict.entityType === 'product') {
    const identity = buildProductIdentity(conflict);
    const { localBusinessId, canonicalBusinessId } = identity.dirtyScope;
    return {
      kind: 'product',
      ...identity,
      ...shared,
      localFacts: { businessId: localBusinessId },
      serverFacts: { businessId: canonicalBusinessId },
    };
  }
  // A conflict that gets this far is neither a merge nor about a product, so those two kinds fall
  // back to "order".
  const orderKind = kind === 'lww' || kind === 'product' ? 'order' : kind;
  return {
    kind: orderKind,
    ...buildOrderIdentity(conflict, orderKind),
    ...shared,
    localFacts: { billNo: entityKeyValueOf(conflict) },
    serverFacts: {},
  };
}
