/*
 * Runs the writer against real database files and checks what a write leaves behind: in the file,
 * in the models in memory and in the post-commit hooks. The cases hand rows to `dbWriter` or
 * `dbWriteTransaction` under a seller's or the system's authority, then count or compare rows.
 * Where turns matter, they start rival writes at chosen moments and tell from the results who went
 * first. The last group covers writes that are captured or staged for the server, which must leave
 * the file as it was.
 */
import { setImmediate } from 'node:timers/promises';
import { type Database, generateId, type Model } from '@marwinto/object-store';
import { describe, expect, it } from 'vitest';
import { createOfflineWritePolicy, PostLoginSyncPendingError } from './offline-policy.ts';
import { registerPostCommitHook } from './post-commit-hooks.ts';
import { prepareMarkModelsAsSynced } from './prepared-models.ts';
import { Color } from './schema/catalogue.ts';
import { PartnerArFlow, Receipt } from './schema/ledgers.ts';
import { InventoryProjectionMeta, PartnerAccountProjectionMeta } from './schema/projections.ts';
import { SalesOrder, SalesOrderDetail } from './schema/sales-orders.ts';
import { authorizeSeller, OTHER_SHOP, prepareSale, SHOP, TENANT } from './testing/shop.ts';
import { openTestDatabase } from './testing/test-database.ts';
import type { DbTransaction } from './transaction.ts';
import {
  authorizeSystemSyncWrite,
  authorizeUserSyncWrite,
  type DbWriteAuthority,
  withUserWriteAuthorityShopId,
} from './write-authority.ts';
import { dbWriter, dbWriteTransaction, stageServerTransaction } from './writer.ts';

const skus = [
  { skuId: generateId(), productId: generateId() },
  { skuId: generateId(), productId: generateId() },
];
/**
 * No mode is given, so it is `localOnly`: rows written with it end up as `synced` and don't wait
 * to be pushed.
 */
const system = authorizeSystemSyncWrite('sync_replay');

/** Everything that the file holds, but for the statistics of its indexes. */
function contentOf({ storage, collections }: Database): Record<string, unknown> {
  // Ordered by id, so that two snapshots compare equal whatever order the rows were written in.
  // Read by SQL, so that it shows what is stored and not what models hold in memory.
  return Object.fromEntries(
    [...collections.keys()].map((table) => [table, storage.all(`select * from "${table}" order by id`)]),
  );
}

async function storeColor(database: Database, name = '红'): Promise<Color> {
  return dbWriter(
    database,
    () => {
      const result = database.collection(Color).prepareCreate((color) => {
        color.tenantId = TENANT;
        color.name = name;
      });
      return { ops: [result], result };
    },
    system,
  );
}

describe('the writer', () => {
  it('a sale is stored as a whole and waits to be pushed', async () => {
    const database = openTestDatabase();
    const hooked: Model[] = [];
    registerPostCommitHook(database, (_, committed) => hooked.push(...committed));
    const order = await dbWriteTransaction(database, {
      authority: await authorizeSeller(),
      read: () => skus,
      writeSync: (sold, transaction) => {
        const rows = prepareSale(database, 'SO-1', sold);
        // Mixes a list, null and a list with undefined, because `add` flattens one level and skips
        // the gaps.
        transaction.add(rows, null, [undefined]);
        return rows[0];
      },
    });
    expect(order?.raw).toMatchObject({ bill_no: 'SO-1', _status: 'created' });
    expect(database.collection(SalesOrderDetail).query().count()).toBe(2);
    // The sale itself has no row of this table: the writer adds it.
    expect(database.collection(InventoryProjectionMeta).query().count()).toBe(1);
    // One order, two details, two movements, one receipt and two flows. The projection's row is
    // stored too, but isn't handed to the hook.
    expect(hooked).toHaveLength(8);
  });

  describe('of a long document', () => {
    /** Notes the colours that there are, and sells two SKUs. */
    async function sellSlowly(database: Database, meanwhile: (reads: number) => Promise<unknown>) {
      const reads: string[][] = [];
      await dbWriteTransaction(database, {
        authority: await authorizeSeller(),
        neverReads: [SalesOrder, Receipt, PartnerArFlow, PartnerAccountProjectionMeta],
        read: async (transaction) => {
          reads.push(
            database
              .collection(Color)
              .query()
              .rows()
              .map(({ name }) => name),
          );
          // Each run of `read` prepares its own rows and only those of the last are stored: `sold`
          // is 2 however many runs there were.
          transaction.add(prepareSale(database, 'SO-1', skus));
          await meanwhile(reads.length);
        },
        writeSync: () => undefined,
      });
      return { reads, sold: database.collection(SalesOrderDetail).query().count() };
    }

    /** Other commands, which begin outside this one. */
    function prepareOthers(writes: readonly (() => Promise<unknown>)[]) {
      // `then` is attached before the long write starts, so each rival is a command of its own and
      // not a part of the long one; `begin` only releases it.
      const others = writes.map((write) => {
        const begun = Promise.withResolvers<void>();
        return { begin: begun.resolve, done: begun.promise.then(write) };
      });
      return async (reads: number): Promise<void> => {
        // `reads` counts from 1. Once the rivals have run out, nothing is begun or awaited.
        others[reads - 1]?.begin();
        await others[reads - 1]?.done;
      };
    }

    it('reads while others write, and again only if they have changed what it may have read', async () => {
      const database = openTestDatabase();
      // Without SKUs this writes an order, a receipt and two flows, and no detail. Those tables
      // are in `neverReads`, so it must not cause another read.
      const sale = async () =>
        dbWriter(
          database,
          () => ({ ops: prepareSale(database, 'SO-2', []), result: 0 }),
          await authorizeSeller(),
        );
      const meanwhile = prepareOthers([() => storeColor(database, '红'), sale]);
      // The first read finds no colour, then 红 is stored and forces a second. The sale that
      // follows forces no third.
      expect(await sellSlowly(database, meanwhile)).toEqual({ reads: [[], ['红']], sold: 2 });
    });

    it('waits for its turn before it reads once others never leave it alone', async () => {
      const database = openTestDatabase();
      const colors = ['红', '蓝', '绿'];
      const meanwhile = prepareOthers(colors.map((name) => () => storeColor(database, name)));
      // Each of the three colours spoils one read. The fourth read has no rival left and finds all
      // three.
      const { reads, sold } = await sellSlowly(database, meanwhile);
      expect([reads.map(({ length }) => length), sold]).toEqual([[0, 1, 2, 3], 2]);
    });

    it('is followed by the sale that waits, and only then by what its hooks do', async () => {
      const database = openTestDatabase();
      const followers: string[] = [];
      registerPostCommitHook(database, () => followers.push('hook'));
      await dbWriteTransaction(database, {
        authority: await authorizeSeller(),
        neverReads: [],
        read: (transaction) => transaction.add(prepareSale(database, 'SO-1', skus)),
        writeSync: () => {
          // Starts a rival once `writeSync` has returned, which must not wait for it. The one
          // `hook` in the expected list belongs to the long write and comes after the rival.
          void setImmediate().then(() => database.write(() => followers.push('sale')));
        },
      });
      expect(followers).toEqual(['sale', 'hook']);
    });

    // 300 SKUs make 1 + 600 + 1 + 2 = 604 rows, enough for the writer to let others in while it
    // stores them.
    const manySkus = Array.from({ length: 300 }, () => ({ skuId: generateId(), productId: generateId() }));

    it('gives way to sales that come while it is being stored, but not for ever', async () => {
      const database = openTestDatabase();
      const countLines = () => database.collection(SalesOrderDetail).query().count();
      const found: number[] = [];
      const sell = () => database.write(() => found.push(countLines()));
      const sellMeanwhile = prepareOthers([sell, sell, sell]);
      let tries = 0;
      await dbWriteTransaction(database, {
        authority: await authorizeSeller(),
        neverReads: [],
        read: (transaction) => transaction.add(prepareSale(database, 'SO-1', manySkus)),
        writeSync: () => {
          // `writeSync` runs again on each try, and each try starts one more sale.
          void sellMeanwhile(++tries);
        },
      });
      // The first two sales got in before the document was stored and found no lines. The third
      // had to wait and found 300, which are there once in spite of three tries.
      expect([found, countLines()]).toEqual([[0, 0, 300], 300]);
    });

    it('stores nothing once its authority has ended while others had their turn', async () => {
      const database = openTestDatabase();
      let isPending = false;
      const write = dbWriteTransaction(database, {
        authority: await authorizeSeller({}, { pending: () => isPending }),
        neverReads: [],
        read: (transaction) => transaction.add(prepareSale(database, 'SO-1', manySkus)),
        writeSync: () => {
          // The flag changes in a microtask, so only after `writeSync` has returned. An authority
          // checked just at the start would let this write through; it has to be checked again
          // after others had their turn.
          void Promise.resolve().then(() => {
            isPending = true;
          });
        },
      });
      await expect(write).rejects.toThrow(PostLoginSyncPendingError);
      expect(database.collection(SalesOrder).query().count()).toBe(0);
    });

    it('is refused before its turn, and stores nothing', async () => {
      const database = openTestDatabase();
      const write = dbWriteTransaction(database, {
        authority: await authorizeSeller(),
        neverReads: [],
        read: (transaction) => {
          const rows = prepareSale(database, 'SO-1', skus);
          // `rows[1]` is the first detail. Its raw row can still be changed here, because rows are
          // frozen only once they are checked.
          Object.assign(rows[1]?.raw ?? {}, { tenant_id: OTHER_SHOP });
          transaction.add(rows);
        },
        writeSync: () => undefined,
      });
      await expect(write).rejects.toThrow('Tenant mismatch');
      expect([database.collection(SalesOrder).query().count(), database.uncommitted.size]).toEqual([0, 0]);
    });
  });

  describe('a failed write leaves no trace', () => {
    const longName = 'x'.repeat(501);
    const refusal = '数据不符合同步提交要求，未写入本地数据库：';
    type Spoil = (rows: readonly Model[], transaction: DbTransaction) => void;
    // Writes straight into the raw row of the first detail, past the setters of the model and
    // after the row was added to the transaction.
    const setRaw =
      (column: string, value: string): Spoil =>
      (rows) => {
        Object.assign(rows[1]?.raw ?? {}, { [column]: value });
      };

    // The cases fail at different stages: the first four are refused by the checks before storing,
    // the repeated id is refused by SQLite while rows are being stored, and the last throws in the
    // command itself.
    it.each<[string, Spoil, string]>([
      [
        'a row of another tenant',
        setRaw('tenant_id', OTHER_SHOP),
        `${refusal}Tenant mismatch in sales_order_details`,
      ],
      [
        'a row of another shop',
        setRaw('shop_id', OTHER_SHOP),
        `${refusal}Shop mismatch in sales_order_details`,
      ],
      ['a row without its keys', setRaw('bill_no', ''), `${refusal}billNo `],
      [
        'a text that is too long',
        setRaw('product_code', longName),
        '商品货号内容过长（当前 501 个字符，最多 500 个字符），请缩短后重试。',
      ],
      [
        'a row that breaks the file',
        (rows) => Object.assign(rows[3]?.raw ?? {}, { id: rows[1]?.id }),
        'UNIQUE constraint failed: sales_order_details.id',
      ],
      [
        'an error of the command',
        () => {
          throw new Error('库存不足');
        },
        '库存不足',
      ],
    ])('%s', async (_, spoil, message) => {
      const database = openTestDatabase();
      const hooked: unknown[] = [];
      const color = await storeColor(database);
      // Registered after the colour is stored, so a call could only come from the failing write.
      registerPostCommitHook(database, () => hooked.push(1));
      const before = contentOf(database);

      const write = dbWriteTransaction(database, {
        authority: await authorizeSeller({ permissions: ['*'] }),
        writeSync: (_, transaction) => {
          // Changes a row that is already stored, beside the new ones. The failure has to undo
          // this in memory too, which the checks on `color` below show.
          const renamed = color.prepareUpdate((row) => {
            row.name = '蓝';
          });
          const rows = prepareSale(database, 'SO-1', skus);
          transaction.add(rows, renamed);
          spoil(rows, transaction);
        },
      });
      await expect(write).rejects.toThrow(message);
      expect(contentOf(database)).toEqual(before);
      expect(color).toMatchObject({ name: '红', preparedState: null });
      expect(color.raw._changed).toBe('');
      expect(database.uncommitted.size).toBe(0);
      expect(hooked).toEqual([]);
      // A later write succeeds, so the failed one hasn't kept its turn or left behind something
      // that blocks the next.
      expect(await storeColor(database, '绿')).toMatchObject({ name: '绿' });
    });

    it('one that would store a part of its rows', async () => {
      const database = openTestDatabase();
      const authority = system;
      const forgetful = dbWriteTransaction(database, {
        authority,
        // `slice(1)` drops the order, which is prepared all the same. Storing the rest would leave
        // details without their order, so the write is refused as a whole.
        writeSync: (_, transaction) => transaction.add(prepareSale(database, 'SO-1', skus).slice(1)),
      });
      await expect(forgetful).rejects.toThrow(
        /^sales_orders\/.+ is prepared but not added to the transaction$/,
      );
      const waiting = dbWriteTransaction(database, {
        authority,
        // An async function returns a promise, and this alone is refused, even though its rows are
        // added.
        writeSync: async (_, transaction) => transaction.add(prepareSale(database, 'SO-1', skus)),
      });
      await expect(waiting).rejects.toThrow('writeSync must not wait');
      expect(database.collection(SalesOrderDetail).query().count()).toBe(0);
    });
  });

  it('the system decides whether its rows are pushed', async () => {
    const database = openTestDatabase();
    // Gives the status and the changed columns of the model, then the status of the stored row,
    // which is undefined once the row is gone.
    const statusAfter = async (authority: DbWriteAuthority, change: () => Model) => {
      const model = await dbWriter(
        database,
        () => {
          const result = change();
          return { ops: [result], result };
        },
        authority,
      );
      return [model.raw._status, model.raw._changed, database.collection(Color).findRow(model.id)?._status];
    };
    const color = await storeColor(database);
    const rename = (name: string) => () =>
      color.prepareUpdate((row) => {
        row.name = name;
      });
    const reconcile = authorizeSystemSyncWrite('sync_replay', { mode: 'systemReconcile' });
    expect(await statusAfter(reconcile, rename('蓝'))).toEqual(['updated', 'name', 'updated']);
    // The colour was `updated` by the write before; a local write makes it `synced` again and
    // empties `_changed`.
    expect(await statusAfter(system, rename('绿'))).toEqual(['synced', '', 'synced']);

    await statusAfter(reconcile, rename('蓝'));
    await database.write(() => database.batch(prepareMarkModelsAsSynced([color])));
    expect(color.raw).toMatchObject({ name: '蓝', _status: 'synced', _changed: '' });

    const destroy = () => {
      const doomed = color.prepareDestroyPermanently();
      // A row that is about to be destroyed yields no change when it is to be marked as synced.
      expect(prepareMarkModelsAsSynced([doomed])).toEqual([]);
      return doomed;
    };
    expect(await statusAfter(system, destroy)).toEqual(['synced', '', undefined]);
  });

  it('the authority may follow from what was read', async () => {
    const database = openTestDatabase();
    const seller = await authorizeSeller();
    const shops: unknown[] = [];
    const sell = (authority: DbWriteAuthority | ((shopId: string) => DbWriteAuthority), billNo: string) =>
      dbWriteTransaction(database, {
        read: async () => SHOP,
        authority,
        writeSync: (shopId, transaction) => {
          shops.push(shopId);
          transaction.add(prepareSale(database, billNo, skus));
        },
      });
    // The seller's authority names `SHOP` already and keeps it; the result is a new authority with
    // the same validator.
    await sell((shopId) => withUserWriteAuthorityShopId(seller, shopId), 'SO-1');
    expect(shops).toEqual([SHOP]);

    // The copy has equal fields but is another object, and authorities are recognised by identity.
    const forged = { ...seller };
    await expect(sell(forged, 'SO-2')).rejects.toThrow('Missing or forged DbWriteAuthority');
    await expect(sell(() => forged, 'SO-2')).rejects.toThrow('Missing or forged DbWriteAuthority');
    expect(shops).toEqual([SHOP]);
    expect(database.collection(SalesOrder).query().count()).toBe(1);
  });

  it('an authority that ends while its write waits for its turn stores nothing', async () => {
    const database = openTestDatabase();
    let isPending = false;
    const authority = await authorizeSeller({}, { pending: () => isPending });
    const sell = () =>
      dbWriter(database, () => ({ ops: prepareSale(database, 'SO-1', skus), result: undefined }), authority);
    // Without `neverReads` this write keeps its turn while it reads, so the sale started below has
    // to wait.
    const longWrite = dbWriteTransaction(database, {
      authority: system,
      read: async () => {
        await setImmediate();
        isPending = true;
      },
      writeSync: () => undefined,
    });
    const sale = sell();
    await longWrite;
    await expect(sale).rejects.toThrow(PostLoginSyncPendingError);
    expect(database.collection(SalesOrder).query().count()).toBe(0);
    // The refusal doesn't use up the authority: its validator is asked at each write, so the same
    // one holds again.
    isPending = false;
    await sell();
    expect(database.collection(SalesOrder).query().count()).toBe(1);
  });

  it('new rows may be prepared before their write has its turn', async () => {
    const database = openTestDatabase();
    const other = dbWriteTransaction(database, {
      authority: system,
      read: () => setImmediate(),
      writeSync: () => undefined,
    });
    // Prepared while the other write has its turn. That write must neither store these rows nor
    // fail because of them.
    const sale = prepareSale(database, 'SO-1', skus);
    await other;
    await storeColor(database);
    const write = (ops: readonly Model[]) => dbWriter(database, () => ({ ops, result: undefined }), system);
    await write(sale);
    expect(database.collection(SalesOrderDetail).query().count()).toBe(2);

    const [order] = sale;
    // A copy of the stored order with the same id. It is prepared outside a write, yet the failure
    // has to reset it.
    const twin = database.collection(SalesOrder).prepareCreateFromRaw({ ...order?.raw });
    await expect(write([twin])).rejects.toThrow('UNIQUE constraint failed');
    expect(twin.preparedState).toBeNull();
  });

  it('a user hides rows, and never destroys them', async () => {
    const database = openTestDatabase();
    const [order] = await dbWriteTransaction(database, {
      authority: system,
      writeSync: (_, transaction) => {
        const rows = prepareSale(database, 'SO-1', skus);
        transaction.add(rows);
        return rows;
      },
    });
    // Grants everything, so that the refusal can't be due to a missing permission.
    const authority = await authorizeSeller({ permissions: ['*'] });
    const before = contentOf(database);
    // Both count as `delete`, hence the same message. The order can be used twice, because the
    // refusal undoes the first preparation.
    for (const remove of ['prepareDestroyPermanently', 'prepareMarkAsDeleted'] as const) {
      const write = dbWriteTransaction(database, {
        authority,
        writeSync: (_, transaction) => transaction.add(order?.[remove]()),
      });
      await expect(write).rejects.toThrow('Permanent deletion denied for sales_orders');
    }
    expect(contentOf(database)).toEqual(before);
  });

  it('an authority needs no user for master data, and stays as it was given', async () => {
    const database = openTestDatabase();
    // `authorizeSeller` won't do here, because it asks for a sale and names a shop and a user.
    const policy = createOfflineWritePolicy({
      salesOnly: true,
      pending: () => false,
      isOffline: async () => false,
    });
    const permissions = ['goods.spec_master.create'];
    const permit = await policy.assertOfflineWriteAllowed('masterdata.create');
    const authority = authorizeUserSyncWrite(permit, { tenantId: TENANT, permissions });
    // Empties the caller's list after the authority was issued. The authority holds a copy, so the
    // write still finds its permission.
    permissions.length = 0;
    const color = await dbWriter(
      database,
      () => {
        const result = database.collection(Color).prepareCreateFromRaw({ tenant_id: TENANT, name: '红' });
        return { ops: [result], result };
      },
      authority,
    );
    expect(color.raw._status).toBe('created');
  });

  it('a write is not held up by what others have left unfinished', async () => {
    const database = openTestDatabase();
    const color = await storeColor(database);
    // Prepared and then left alone: no write ever takes it. Unlike a new row, this change is
    // dropped by the next write.
    color.prepareUpdate((row) => {
      row.name = '蓝';
    });
    await storeColor(database, '绿');
    expect(color).toMatchObject({ name: '红', preparedState: null });
  });

  it('an invalidation alone is stored, nothing at all is not', async () => {
    const database = openTestDatabase();
    let closed: DbTransaction | undefined;
    const write = (writeSync: (transaction: DbTransaction) => void) =>
      dbWriteTransaction(database, {
        authority: system,
        writeSync: (_, transaction) => {
          closed = transaction;
          writeSync(transaction);
          return '好';
        },
      });
    expect(await write(() => undefined)).toBe('好');
    expect(database.collection(InventoryProjectionMeta).query().count()).toBe(0);
    await write((transaction) =>
      transaction.invalidateProjection({
        kind: 'inventory',
        tenantId: TENANT,
        scopes: [],
        fullRebuild: true,
      }),
    );
    expect(database.collection(InventoryProjectionMeta).query().count()).toBe(1);
    // `add` checks that the transaction is open before it looks at its arguments, so even an empty
    // call throws.
    expect(() => closed?.add()).toThrow('DbTransaction already committed');
  });

  it('hooks follow each write, and none stops another or the write', async () => {
    const database = openTestDatabase();
    const calls: string[] = [];
    const failing = () => {
      calls.push('failing');
      throw new Error('offline');
    };
    // Registered twice, but called once for each write: the same function counts once, and one
    // `remove` takes it away.
    const remove = registerPostCommitHook(database, failing);
    registerPostCommitHook(database, failing);
    const removeWriting = registerPostCommitHook(database, async () => {
      calls.push('writing');
      // Removes itself before it writes. Otherwise its own write would call it again, without end.
      removeWriting();
      await storeColor(database, '黑');
    });
    await storeColor(database);
    // 红 calls `failing` and `writing`; the 黑 that `writing` stores calls `failing` once more.
    expect(calls).toEqual(['failing', 'writing', 'failing']);
    remove();
    await storeColor(database, '白');
    expect(calls).toHaveLength(3);
    expect(database.collection(Color).query().count()).toBe(3);
  });

  describe('a write for the server', () => {
    it('is handed over in place of being stored', async () => {
      const database = openTestDatabase();
      const before = contentOf(database);
      let captured: readonly string[] = [];
      const result = await dbWriteTransaction(database, {
        authority: await authorizeSeller(),
        writeSync: (_, transaction) => {
          transaction.add(prepareSale(database, 'SO-1', skus));
          return 'SO-1';
        },
        // Receives the eight rows of the sale, without the projection's row that a stored sale
        // brings with it.
        captureForRemoteCommit: (ops) => {
          captured = ops.map(({ collection }) => collection.table.name);
        },
      });
      expect(result).toBe('SO-1');
      expect(captured).toHaveLength(8);
      expect(contentOf(database)).toEqual(before);
      expect(database.uncommitted.size).toBe(0);
    });

    it('is staged with the row by which it is found', async () => {
      const database = openTestDatabase();
      const before = contentOf(database);
      const stage = <Result>(
        choose: (rows: readonly Model[]) => Result,
        locate?: (ops: readonly Model[]) => Model | undefined,
      ) =>
        stageServerTransaction(database, {
          authority: system,
          writeSync: (_, transaction) => {
            const rows = prepareSale(database, 'SO-1', skus);
            // The order is added twice. The transaction holds each model once, so a single order
            // appears under `created`.
            transaction.add(rows, rows[0]);
            return choose(rows);
          },
          ...(locate && { selectLocator: locate }),
        });
      const staged = await stage((rows) => rows[0]);
      expect(staged).toMatchObject({ returnsModel: true, locator: { table: 'sales_orders' } });
      expect(staged.changes.sales_orders).toEqual({
        created: [expect.objectContaining({ id: staged.locator.id, billNo: 'SO-1' })],
        updated: [],
        deleted: [],
      });
      expect(staged.changes.sales_orders?.created[0]).not.toHaveProperty('_status');
      // The result is no model this time, so `selectLocator` has to choose: the last row of a sale
      // is a flow.
      expect(
        await stage(
          () => true,
          (ops) => ops.at(-1),
        ),
      ).toMatchObject({
        returnsModel: false,
        locator: { table: 'partner_ar_flows' },
      });
      // With neither a model as the result nor a selector there is no locator, and staging is
      // refused.
      await expect(stage(() => true)).rejects.toThrow('结算单据缺失');
      expect(contentOf(database)).toEqual(before);
    });

    it('cannot delete', async () => {
      const database = openTestDatabase();
      const color = await storeColor(database);
      const staged = stageServerTransaction(database, {
        authority: system,
        writeSync: (_, transaction) => {
          // The system may destroy a row in its own file, as an earlier case shows; here it is the
          // staging that refuses.
          transaction.add(color.prepareDestroyPermanently());
          return color;
        },
      });
      await expect(staged).rejects.toThrow('结算不能删除历史记录');
      expect(database.collection(Color).find(color.id)).toBe(color);
    });
  });
});
