/*
 * Checks that an order or product is named properly, then gives its unsynced local work up through
 * the rollback for its kind. The table name is normalized first, because the key field and the
 * table checks go by the normalized name. A target that fails a check throws before
 * `giveUpLocalWork` is reached, so no rollback is begun for it.
 */
import type { Database } from '@marwinto/object-store';
import type { SyncConflict, SyncEntityKey } from '@marwinto/shared/sync';
import {
  getEntityKeyFieldForTable,
  isProductAggregateTable,
  normalizeDocumentHeaderTable,
} from '@marwinto/shared/tables';
import { giveUpLocalWork } from '../../give-up/index.ts';
import { planRefusedProductRollback } from '../../products/identity-merge/index.ts';
import { isOrderTable } from '../aggregate/index.ts';
import { rollbackOrderKeysServerWinsWithArchive } from './orders.ts';

/** A document or product whose local changes are given up. */
export interface EntityRollbackTarget {
  readonly table: string;
  readonly entityType: 'order' | 'product';
  readonly entityKey: SyncEntityKey;
  readonly tenantId: string;
  readonly reason?: string | undefined;
  /** The reason, for the user to read. */
  readonly message?: string | undefined;
  /** The conflicts of a product, with what the server has said and sent. */
  readonly conflicts?: readonly SyncConflict[] | undefined;
}

export async function rollBackWithoutDraft(database: Database, target: EntityRollbackTarget): Promise<void> {
  const { entityType, entityKey, message } = target;
  const table = normalizeDocumentHeaderTable(target.table);
  const expected = getEntityKeyFieldForTable(table);
  if (entityKey.field !== expected) {
    throw new Error(
      `[RollbackService] entityKey.field mismatch for ${table}: expected ${expected}, got ${entityKey.field}`,
    );
  }
  // The trimmed value is what the planners search with, so a key of mere blanks counts as missing.
  const value = entityKey.value.trim();
  if (!value) throw new Error('[RollbackService] entityKey.value is required');
  const tenantId = target.tenantId.trim();
  if (entityType === 'order') {
    // An order can't go on without a tenant, while a product hands even an empty `tenantId` to its
    // planner.
    if (!tenantId) throw new Error('[RollbackService] tenant_id is required for order rollback');
    if (!isOrderTable(table)) throw new Error(`[RollbackService] ${table} is not an order table`);
    const keys = [{ orderTable: table, billNo: value, tenantId }];
    // With `||` an empty reason falls back to the default as well, which `??` would let through.
    await rollbackOrderKeysServerWinsWithArchive(database, keys, target.reason || 'order_rollback', message);
    return;
  }
  if (!isProductAggregateTable(table)) throw new Error(`[RollbackService] ${table} is not a product table`);
  // The product's plan is built inside the callback, and absent conflicts become an empty list.
  await giveUpLocalWork(database, { reason: target.reason || 'product_rollback', message }, () =>
    planRefusedProductRollback(database, { businessId: value, table, tenantId }, target.conflicts ?? []),
  );
}
