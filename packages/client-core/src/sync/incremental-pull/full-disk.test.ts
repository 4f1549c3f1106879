import { changesOf, created } from '@marwinto/local-server/testing';
import { expect, it } from 'vitest';
import { Branch, openBusiness } from '../testing/branch.ts';

it('a pull that fills the disk loses nothing, and goes on once there is room', async () => {
  const server = await openBusiness();
  const [till, other] = [await Branch.open(server, 'a'), await Branch.open(server, 'b')];
  const customer = other.desk.customer('王芳', '13900000001');
  const { goods, changes } = other.desk.product('FULL');
  await till.sync();
  await other.write(created({ customers: [customer] }), changes);
  await other.sync();
  await till.sync();
  await till.write(changesOf(till.desk.sell(customer, goods)));
  await other.write(changesOf(...Array.from({ length: 300 }, () => other.desk.sell(customer, goods))));
  await other.sync();

  const { storage } = till.database;
  const pages = Number(storage.first('pragma page_count')?.page_count);
  storage.run(`pragma max_page_count = ${pages + 40}`);
  await expect(till.sync()).rejects.toThrow('database or disk is full');
  const stored = Number(storage.first('select count(*) as count from sales_orders')?.count);
  expect(stored).toBeGreaterThan(1);
  expect(stored).toBeLessThan(301);

  storage.run(`pragma max_page_count = ${pages * 100}`);
  for (const branch of [till, other, till]) await branch.sync();
  expect(till.waiting()).toEqual([]);
  expect(till.rows()).toEqual(other.rows());
});
