import type { Fault } from '@marwinto/local-server';
import { changesOf, created } from '@marwinto/local-server/testing';
import { expect, it } from 'vitest';
import { readUnseenSyncNotices } from '../notices/index.ts';
import { Branch, openBusiness } from '../testing/branch.ts';
import { takeOverRowsOfWaitingBills } from './lost-rows.ts';

it('whom and what the waiting bills name comes back, if the server has lost it and nobody has entered it anew', async () => {
  let fault: Fault | undefined;
  const server = await openBusiness({ faults: ({ path }) => (path.endsWith('/pull') ? fault : undefined) });
  const [till, other] = [await Branch.open(server, 'a'), await Branch.open(server, 'b')];
  await till.sync();
  const { desk } = till;
  const known = desk.product('A100');
  await till.write(known.changes);
  await till.sync();
  const [debtor, payer] = [desk.customer('王芳', '13900000001'), desk.customer('李娟', '13900000002')];
  const [sold, unsold, replaced] = ['B200', 'C300', 'D400'].map((code) => desk.product(code)) as [
    ReturnType<typeof desk.product>,
    ReturnType<typeof desk.product>,
    ReturnType<typeof desk.product>,
  ];
  await till.write(created({ customers: [debtor, payer] }), sold.changes, unsold.changes, replaced.changes);
  for (const table of ['customers', 'products', 'product_skus']) {
    till.database.storage.run(`update ${table} set _status = 'synced'`);
  }
  till.database.storage.run(`update customers set created_by = 'colleague'`);
  await till.write(
    changesOf(desk.sell(debtor, known.goods, { alsoSold: [sold.goods, replaced.goods] })),
    changesOf(desk.sell(payer, known.goods, { quantity: 1, unitPrice: 10, paidAmount: 10 })),
  );
  await other.sync();
  await other.write(other.desk.product('D400').changes);
  await other.sync();

  fault = { kind: 'forget-cursor', of: 'catalogue' };
  // The second try has nothing left to send.
  for (const _try of [1, 2]) await expect(till.sync()).rejects.toThrow('CATALOG_CURSOR_EXPIRED');
  fault = undefined;
  const next = new Branch(till.till);
  takeOverRowsOfWaitingBills(next.database, (key) => [[key, till.database.storage.getLocal(key) ?? '']]);
  await next.sync();
  await other.sync();

  const names = (sql: string) => other.database.storage.all<{ name: string }>(sql).map(({ name }) => name);
  expect(names('select name from customers where id in (select customer_id from sales_orders)')).toEqual([
    '王芳',
  ]);
  expect(names('select code as name from products order by code')).toEqual(['A100', 'B200', 'D400']);
  expect(names('select sku as name from product_skus order by sku')).toEqual(['A100', 'B200', 'D400']);
  expect(readUnseenSyncNotices(next.database, next.till).map(({ label }) => label)).toEqual(['王芳', 'B200']);
});
