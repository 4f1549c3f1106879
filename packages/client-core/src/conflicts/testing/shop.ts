import type { Fault } from '@marwinto/local-server';
import type { ShopRow } from '@marwinto/local-server/books';
import { changesOf, created, type OpenServer, updated, type Written } from '@marwinto/local-server/testing';
import { expect } from 'vitest';
import { openTestDatabase } from '../../database/testing/test-database.ts';
import { readUnseenSyncNotices } from '../../sync/notices/index.ts';
import { Branch, openBusiness } from '../../sync/testing/branch.ts';
import { createConflictResolver } from '../resolver.ts';

export { changesOf, created, updated };

/** A till that settles its conflicts. */
export class ConflictTill extends Branch {
  /** Runs once, between a pull and the push that follows it. */
  beforePush: (() => Promise<unknown>) | undefined;

  static override async open(server: OpenServer, name: string): Promise<ConflictTill> {
    const database = openTestDatabase();
    const till: ConflictTill = new ConflictTill(await server.signIn(name), {
      database,
      conflictResolver: createConflictResolver(database),
      transport: ({ sync }) => ({
        pull: (request, signal) => sync.pull(request, signal),
        conflictArchive: (request, signal) => sync.conflictArchive(request, signal),
        push: async (request, signal) => {
          const { beforePush } = till;
          till.beforePush = undefined;
          await beforePush?.();
          return sync.push(request as never, signal);
        },
      }),
    });
    return till;
  }

  count(table: string): number {
    return this.values(table, 'id').length;
  }

  /** One column of the rows that count. */
  values(table: string, column: string): unknown[] {
    const rows = this.database.collectionNamed(table).query().rows();
    return rows.filter((row) => row.is_latest !== false && !row.is_deleted).map((row) => row[column]);
  }

  /** Changes all rows of a table, as a user would. */
  async change(table: string, column: string, value: unknown): Promise<void> {
    const { database } = this;
    const rows = database.collectionNamed(table).query().models();
    await database.write(() =>
      database.batch(rows.map((row) => row.prepareUpdate((changed) => changed.setColumn(column, value)))),
    );
  }
}

/** The notices of a till, as "bill: reason". */
export function told({ database, till }: Branch): string[] {
  return readUnseenSyncNotices(database, till).map(({ label, reason }) => `${label}: ${reason}`);
}

/** The same document under another number. */
export function withBillNo({ bill, rows }: Written, billNo: string): Written {
  const renamed = (value: ShopRow['values'][string]) =>
    typeof value === 'string' ? value.replaceAll(bill.billNo, billNo) : value;
  return {
    bill: { ...bill, billNo },
    rows: rows.map(({ table, values }) => {
      const columns = Object.entries(values).map(([column, value]) => [column, renamed(value)]);
      return { table, values: { ...values, ...Object.fromEntries(columns) } };
    }),
  };
}

/** Two tills of one shop that know a customer and an article. */
export async function openShop() {
  let fault: Fault | undefined;
  const server = await openBusiness({ faults: ({ path }) => (path.endsWith('/push') ? fault : undefined) });
  const [one, other] = [await ConflictTill.open(server, 'a'), await ConflictTill.open(server, 'b')];
  await one.sync();
  const customer = one.desk.customer('王芳', '13800000009');
  const { goods, changes } = one.desk.product('A100');
  await one.write(created({ customers: [customer] }), changes);

  /** Synchronises, and checks that both tills have what the server has, and that nothing waits. */
  const agree = async () => {
    for (const till of [one, other, one, other]) await till.sync();
    const fresh = await ConflictTill.open(server, 'c');
    await fresh.sync();
    for (const till of [one, other]) {
      expect(till.waiting()).toEqual([]);
      expect(till.rows()).toEqual(fresh.rows());
    }
  };
  await agree();
  return {
    one,
    other,
    customer,
    goods,
    agree,
    /** From now on the server refuses a row of the table in every push. */
    refuse: (row: Pick<Extract<Fault, { kind: 'refuse-row' }>, 'table' | 'place' | 'as'>) => {
      fault = { kind: 'refuse-row', code: 'PERMISSION_DENIED', ...row };
    },
  };
}
