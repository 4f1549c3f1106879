/*
 * Checks how a committed batch replaces a tenant's projection generation, by comparing the
 * receipts that `commit` returns with the generation rows left in a test database. Movements are
 * prepared first and then committed through a context inside a turn of the writer. Since no real
 * build runs here, `finishBuild` sets the flags of one, so that the next commit meets a generation
 * that is ready. The later tests cover failed batches, listeners and the lookup of the active
 * context.
 */
import type { Database, Model } from '@marwinto/object-store';
import { describe, expect, it } from 'vitest';
import { Color, InventoryProjectionMeta, PartnerArFlow, StockMovement } from '../schema/index.ts';
import { SHOP, TENANT } from '../testing/shop.ts';
import { openTestDatabase } from '../testing/test-database.ts';
import type { ProjectionInvalidation } from './invalidations.ts';
import { onProjectionReceipts, type ProjectionReceipt } from './receipts.ts';
import {
  ProjectionWriteContext,
  requireProjectionWriteContext,
  withProjectionWriteContext,
} from './write-context.ts';

/**
 * A fresh context for each call keeps the calls independent: a failed batch spoils just the
 * context that it ran in.
 */
function commit(database: Database, ...ops: readonly Model[]): Promise<readonly ProjectionReceipt[]> {
  return database.write(() => new ProjectionWriteContext(database).commit(ops));
}

/**
 * Prepared but not yet stored. Tenant, shop and SKU are filled in because the scope is made from
 * them; without a shop or SKU the change would ask for a full rebuild.
 */
function prepareMovement(database: Database, skuId = 'k1'): StockMovement {
  return database.collection(StockMovement).prepareCreate((row) => {
    row.tenantId = TENANT;
    row.shopId = SHOP;
    row.skuBusinessId = skuId;
    row.quantity = -2;
  });
}

/** Stands for the build of the whole projection. */
async function finishBuild(database: Database, version = 5): Promise<string> {
  // Takes the first row, so it is meant for a moment when a single generation exists.
  const [meta] = database.collection(InventoryProjectionMeta).query().models();
  if (!meta) throw new Error('Nothing has changed yet');
  // Goes past the write context and updates the row in place. Its id stays, so the returned id is
  // what the next receipt names as `previousMetaId`.
  await database.write(() =>
    database.batch([
      meta.prepareUpdate((row) => {
        // A generation counts as ready when these three agree: completed, nothing to rebuild, and
        // the version of the spec.
        row.initialBuildCompleted = true;
        row.needsRebuild = false;
        row.projectionVersion = version;
      }),
    ]),
  );
  return meta.id;
}

const generationsOf = (database: Database) => database.collection(InventoryProjectionMeta).query().rows();

describe('the write context of projections', () => {
  it('a change of the sources begins a new generation', async () => {
    const database = openTestDatabase();
    const [first] = await commit(database, prepareMovement(database));
    // The movement does name a scope, yet with no earlier generation there are no sums to correct,
    // so everything has to be built.
    expect(first).toMatchObject({ previousMetaId: null, previousReady: false, fullRebuild: true });

    const built = await finishBuild(database);
    const [second] = await commit(database, prepareMovement(database), prepareMovement(database, 'k2'));
    // Two movements of one tenant give one receipt with both scopes. The build before was
    // complete, so these two places are enough.
    expect(second).toMatchObject({
      previousMetaId: built,
      previousReady: true,
      fullRebuild: false,
      scopes: [
        { type: 'movement', shopId: SHOP, id: 'k1' },
        { type: 'movement', shopId: SHOP, id: 'k2' },
      ],
    });
    // One row is left, because the old generation is destroyed in the batch that creates the new
    // one. It inherits the finished build but is marked stale.
    expect(generationsOf(database)).toEqual([
      expect.objectContaining({
        id: second?.metaId,
        _status: 'synced',
        initial_build_completed: true,
        needs_rebuild: true,
      }),
    ]);

    const [third] = await commit(database, prepareMovement(database));
    // The second generation was never rebuilt, so it is not ready. It still stands on a complete
    // build, which keeps the change a partial one.
    expect(third).toMatchObject({ previousMetaId: second?.metaId, previousReady: false, fullRebuild: false });
  });

  it('a projection that was made by older rules, or has no one generation, is rebuilt as a whole', async () => {
    const database = openTestDatabase();
    await commit(database, prepareMovement(database));
    // Version 4 against the 5 of the spec: the flags say complete, but the sums follow other
    // rules.
    const old = await finishBuild(database, 4);
    const [afterOldRules] = await commit(database, prepareMovement(database));
    expect(afterOldRules).toMatchObject({ previousMetaId: old, previousReady: false, fullRebuild: true });

    await finishBuild(database);
    // A second generation for the same tenant. Committing it starts no new one, as the table of
    // generations is not a source of a projection.
    const twin = database.collection(InventoryProjectionMeta).prepareCreateFromRaw({ tenant_id: TENANT });
    await commit(database, twin);
    const [afterTwins] = await commit(database, prepareMovement(database));
    // With two rows neither can be taken as the previous one, so the id is null although the first
    // was ready.
    expect(afterTwins).toMatchObject({ previousMetaId: null, previousReady: false, fullRebuild: true });
    // Both twins are gone; the next change leaves one generation again.
    expect(generationsOf(database).map(({ id }) => id)).toEqual([afterTwins?.metaId]);
  });

  it('only what a projection reads begins a generation', async () => {
    const database = openTestDatabase();
    const movement = prepareMovement(database);
    const flow = database.collection(PartnerArFlow).prepareCreateFromRaw({
      tenant_id: TENANT,
      shop_id: SHOP,
      partner_type: 'customer',
      partner_id: 'c1',
    });
    await commit(database, movement, flow);
    const before = generationsOf(database);

    expect(await commit(database)).toEqual([]);
    // A colour is no source, so its missing tenant does not matter: the table is looked up before
    // `tenant_id` is checked.
    expect(await commit(database, database.collection(Color).prepareCreateFromRaw({}))).toEqual([]);
    expect(
      await commit(
        database,
        movement.prepareUpdate((row) => {
          // The remark is not among the counted columns of the inventory ledger, so before and
          // after compare as equal.
          row.remark = '退';
        }),
      ),
    ).toEqual([]);
    expect(generationsOf(database)).toEqual(before);

    const [receipt] = await commit(
      database,
      flow.prepareUpdate((row) => {
        row.remark = '退';
      }),
    );
    // Partner flows have no list of columns, so even a remark counts. An update may also have
    // moved the row, which is why the whole projection is rebuilt and no scopes are named.
    expect(receipt).toMatchObject({ kind: 'partnerAccount', fullRebuild: true, scopes: [] });
  });

  it('a batch that fails changes nothing and ends its context', async () => {
    const database = openTestDatabase();
    const stored = prepareMovement(database);
    await commit(database, stored);
    const before = generationsOf(database);

    await database.write(() => {
      const context = new ProjectionWriteContext(database);
      const change = stored.prepareUpdate((row) => {
        row.quantity = -5;
      });
      // Copies the stored row with its id, so the batch breaks on its second operation, after a
      // valid first one.
      const duplicate = database.collection(StockMovement).prepareCreateFromRaw({ ...stored.raw });
      expect(() => context.commit([change, duplicate])).toThrow(/UNIQUE/);
      // The prepared quantity of -5 is undone in memory too, and the model is free to be prepared
      // again.
      expect(stored).toMatchObject({ quantity: -2, preparedState: null });
      // This movement is valid by itself; the context refuses it because of the earlier failure.
      expect(() => context.commit([prepareMovement(database)])).toThrow(
        'ProjectionWriteContext is invalid after a failed batch',
      );
    });
    expect(generationsOf(database)).toEqual(before);
  });

  it('who listens hears of each change, unless the writer tells it later', async () => {
    const database = openTestDatabase();
    const heard: ProjectionReceipt[] = [];
    // Registered ahead of the listener that records, to show that its error neither stops the
    // other nor fails the commit.
    onProjectionReceipts(database, () => {
      throw new Error('Nobody may take a stored change for a failed one');
    });
    const stop = onProjectionReceipts(database, (receipts) => void heard.push(...receipts));
    const change: ProjectionInvalidation = {
      kind: 'inventory',
      tenantId: TENANT,
      scopes: [],
      fullRebuild: true,
    };
    await database.write(() => {
      const context = new ProjectionWriteContext(database);
      // No rows are stored here; the extra invalidation alone begins a generation.
      const [loud] = context.commit([], [change]);
      const [quiet] = context.commit([], [change], { publishHints: false });
      expect(heard).toEqual([loud]);
      // The quiet commit is missing from `heard`, but it did take place: it follows on the
      // generation of the loud one.
      expect(quiet?.previousMetaId).toBe(loud?.metaId);
    });
    stop();
    await commit(database, prepareMovement(database));
    expect(heard).toHaveLength(1);
  });

  it('a step finds the context that was opened for it', async () => {
    const database = openTestDatabase();
    const withoutContext = 'Prepared sync commit requires runSyncMutationWrite before prepare';
    expect(() => requireProjectionWriteContext(database)).toThrow(withoutContext);
    await withProjectionWriteContext(database, async (context) => {
      expect(requireProjectionWriteContext(database)).toBe(context);
      // The inner call is refused before it registers anything, so the outer context stays active.
      await expect(withProjectionWriteContext(database, () => undefined)).rejects.toThrow(
        'Nested projection write context',
      );
    });
    expect(() => requireProjectionWriteContext(database)).toThrow(withoutContext);
  });
});
