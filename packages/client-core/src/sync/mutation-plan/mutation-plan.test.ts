import type { Database, Model } from '@marwinto/object-store';
import { beforeEach, describe, expect, it } from 'vitest';
import { Customer, PROJECTION_SPECS, Product, StockMovement } from '../../database/index.ts';
import { storeRows } from '../../database/schema/testing/memory-database.ts';
import { openTestDatabase } from '../../database/testing/test-database.ts';
import { fetchProjectionMeta } from '../../projections/index.ts';
import {
  applyDbMutationPlanWithConflictRecording,
  applyServerRecordToRaw,
  commitPreparedMutationBatch,
  type DbMutationPlan,
  emptyDbMutationPlan,
  mergeDbMutationPlans,
  recordSyncMutationWidenHints,
  rollbackPlanHasWork,
  runSyncMutationRun,
  runSyncMutationWrite,
} from './index.ts';

const tenant_id = 't';
let database: Database;
let customer: Customer;

beforeEach(async () => {
  database = openTestDatabase();
  await storeRows(database, Customer, [
    { id: 'c', tenant_id, name: '李先生', phone: '1', _status: 'updated', _changed: 'phone' },
  ]);
  customer = database.collection(Customer).find('c');
});

const apply = (plan: DbMutationPlan) =>
  runSyncMutationWrite(database, () => applyDbMutationPlanWithConflictRecording(database, plan));
const stored = () => database.collection(Customer).findRow('c');

describe('a plan', () => {
  it('changes each row once: later entries win, and what is restored waits for nothing', async () => {
    const update = (assignments: Readonly<Record<string, unknown>>) => ({ record: customer, assignments });
    const changes = {
      ...emptyDbMutationPlan(),
      fieldUpdates: [update({ name: '王' }), update({ name: '张', isDeleted: true })],
      invisibleFieldUpdates: [update({ phone: '2' }), update({ created_at: 5 })],
    };
    await apply(changes);
    const changed = { name: '张', is_deleted: true, phone: '2', created_at: 5 };
    expect(stored()).toMatchObject({ ...changed, _status: 'updated' });
    expect(stored()?._changed.split(',').sort()).toEqual(['is_deleted', 'name', 'phone']);

    const restores = [{ record: customer }];
    await apply(mergeDbMutationPlans(changes, { ...emptyDbMutationPlan(), syncStatusRestores: restores }));
    expect(stored()).toMatchObject({ ...changed, _status: 'synced', _changed: '' });
  });

  it('may put another row in the place of one that it destroys', async () => {
    const raw = { id: 'c', tenant_id, name: '王', _status: 'synced', _changed: '' } as const;
    const destruction = { ...emptyDbMutationPlan(), destroyRecords: [customer] };
    const plan = mergeDbMutationPlans(destruction, destruction, {
      destroyRecords: [],
      restoreRaws: [{ collection: database.collectionNamed('customers'), raw }],
      syncStatusRestores: [{ record: customer }],
    });
    expect(plan.destroyRecords).toEqual([customer]);
    await apply(plan);
    expect(stored()).toMatchObject(raw);
  });

  it('has work as soon as one of its lists has', () => {
    const none = { ...emptyDbMutationPlan(), fieldUpdates: [] };
    expect(rollbackPlanHasWork(none)).toBe(false);
    expect(mergeDbMutationPlans(none)).toEqual(emptyDbMutationPlan());
    expect(rollbackPlanHasWork({ ...none, syncStatusRestores: [{ record: customer }] })).toBe(true);
  });

  it('is stored whole or not at all, and only by the writer', async () => {
    const twin = { collection: database.collectionNamed('customers'), raw: { id: 'c' } };
    const plan = {
      destroyRecords: [],
      restoreRaws: [twin],
      fieldUpdates: [{ record: customer, assignments: { name: '王' } }],
    };
    await expect(apply(plan)).rejects.toThrow('UNIQUE constraint failed');
    expect(customer).toMatchObject({ name: '李先生', preparedState: null });
    expect(() => commitPreparedMutationBatch(database, [customer])).toThrow('requires runSyncMutationWrite');
  });
});

describe('the copy of a server record', () => {
  it('fills the columns that there are, but for those of the store', async () => {
    const server = {
      id: 'x',
      _status: 'created',
      name: '王',
      lastModified: '1970-01-02T00:00:00.000Z',
      loyalty: 'gold',
    };
    await runSyncMutationWrite(database, () =>
      commitPreparedMutationBatch(database, [
        customer.prepareUpdate((row) => applyServerRecordToRaw(row, server)),
      ]),
    );
    expect(stored()).toMatchObject({
      name: '王',
      last_modified: 86_400_000,
      phone: '1',
      _status: 'updated',
      _changed: 'phone',
    });
  });
});

describe('a run', () => {
  const stockOf = () => fetchProjectionMeta(database, PROJECTION_SPECS.inventory, tenant_id);
  const destroy = (record: Model) =>
    runSyncMutationWrite(database, () =>
      commitPreparedMutationBatch(database, [record.prepareDestroyPermanently()]),
    );

  beforeEach(async () => {
    await storeRows(database, StockMovement, [{ id: 'm', tenant_id, shop_id: 's', sku_business_id: 'k' }]);
  });

  it('brings the projections up to date once, at the end of the outermost, also when it fails', async () => {
    const movement = database.collection(StockMovement).find('m');
    const run = runSyncMutationRun(database, async () => {
      await runSyncMutationRun(database, () => destroy(movement));
      expect(stockOf()?.needs_rebuild).toBe(true);
      throw new Error('offline');
    });
    await expect(run).rejects.toThrow('offline');
    expect(stockOf()?.needs_rebuild).toBe(false);
  });

  it('has merged goods added up anew with its next batch', async () => {
    await storeRows(database, Product, [{ id: 'p', tenant_id, business_id: 'p' }]);
    await runSyncMutationRun(database, async () => {
      recordSyncMutationWidenHints({ tenantId: tenant_id, skuBusinessIds: ['k'] });
      await runSyncMutationWrite(database, () => commitPreparedMutationBatch(database, []));
      expect(stockOf()).toBeUndefined();
      await destroy(customer);
      expect(stockOf()?.needs_rebuild).toBe(true);
    });
    expect(stockOf()?.needs_rebuild).toBe(false);
  });
});
