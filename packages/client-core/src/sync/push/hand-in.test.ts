import { setTimeout as sleep } from 'node:timers/promises';
import { changesOf, created } from '@marwinto/local-server/testing';
import type { SystemRoleDto } from '@marwinto/shared/server-api';
import { expect, it } from 'vitest';
import { SalesOrder } from '../../database/index.ts';
import { countPendingChanges } from '../pending-counts/index.ts';
import { Branch, openBusiness } from '../testing/branch.ts';

const CASHIER = '13922222222';

it('hands in what was sold before the cashier was dismissed, and keeps the rest until she is back', async () => {
  const server = await openBusiness();
  const owner = await server.signIn();
  const inShop = { shopId: owner.shopId };
  const roles = (await owner.client.query('org.listRoles', {}, inShop)) as SystemRoleDto[];
  const roleId = roles.find(({ name }) => name === '店员')?.id ?? '';
  const hire = async () => {
    const shopRoles = [{ shopId: owner.shopId, roleId, isDefault: true }];
    await owner.client.command('org.addStaff', { phone: CASHIER, name: '小李', shopRoles }, inShop);
    return await server.signIn('a', CASHIER);
  };
  const branch = new Branch(await hire());
  const { desk, database, till } = branch;
  const customer = desk.customer('王芳', '13900000001');
  const { goods, changes } = desk.product('A100');
  await owner.push({ ...created({ customers: [customer] }), ...changes });
  await branch.sync();

  await branch.write(changesOf(desk.sell(customer, goods, { paidAmount: 20 })));
  await owner.client.command('org.deleteStaff', { id: till.userId }, inShop);
  await sleep(2); // The next sale is of another millisecond.
  await branch.write(changesOf(desk.sell(customer, goods, { paidAmount: 20 })));
  const countDocuments = () => countPendingChanges(database, till).pendingDocuments;
  expect(countDocuments()).toBe(2);
  await branch.manager.handIn();
  expect([countDocuments(), database.collection(SalesOrder).query().count()]).toEqual([1, 2]);

  till.token = (await hire()).token;
  await branch.sync();
  expect([branch.waiting(), (await owner.pull()).rows.sales_orders?.length]).toEqual([[], 2]);
});
