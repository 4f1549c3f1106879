import type { Database, ModelClass } from '@marwinto/object-store';
import { authorizeSystemSyncWrite, type DbTransaction } from '../../database/index.ts';
import { SELLER, SHOP, TENANT } from '../../database/testing/shop.ts';
import { type DocumentVersion, EventStore } from '../../documents/index.ts';

export const shop = { tenantId: TENANT, shopId: SHOP } as const;
export const authority = authorizeSystemSyncWrite('sync_replay', { mode: 'systemReconcile' });

export function firstVersion(billNo: string) {
  return {
    ...shop,
    billNo,
    sequence: 1,
    eventType: 'created',
    eventId: crypto.randomUUID(),
    isLatest: true,
    status: 'confirmed',
    createdBy: SELLER,
    operatedBy: SELLER,
  } as const;
}

/** Adds the cancelled version of a document to a write. */
export function prepareCancelled<M extends DocumentVersion>(
  database: Database,
  model: ModelClass<M>,
  billNo: string,
  transaction: DbTransaction,
): M {
  const events = new EventStore(database);
  const current = events.getLatestState(model, billNo, TENANT);
  if (!current) throw new Error(`${billNo} is not there`);
  const cancelled = database.collection(model).prepareCreateFromRaw({
    ...current.raw,
    id: undefined,
    _status: 'created',
    sequence: current.sequence + 1,
    event_id: crypto.randomUUID(),
    event_type: 'cancelled',
    status: 'cancelled',
    cancelled_at: Date.now(),
  });
  transaction.add(cancelled, events.prepareDeactivateOps([current]));
  return cancelled;
}
