import { changesOf, created, updated } from '@marwinto/local-server/testing';
import { buildDeletedCustomerPhone } from '@marwinto/shared/statements';
import { expect, it } from 'vitest';
import { readUnseenSyncNotices } from '../notices/index.ts';
import { Branch, openBusiness } from '../testing/branch.ts';

it('a customer whom another till has deleted stays as long as a sale from here is open', async () => {
  const server = await openBusiness();
  const [till, other] = [await Branch.open(server, 'a'), await Branch.open(server, 'b')];
  await other.sync();
  const debtor = other.desk.customer('王芳', '13900000001');
  const payer = other.desk.customer('李娟', '13900000002');
  const { goods, changes } = other.desk.product('A100');
  await other.write(created({ customers: [debtor, payer] }), changes);
  await other.sync();
  await till.sync();

  await till.write(
    changesOf(till.desk.sell(debtor, goods)),
    changesOf(till.desk.sell(payer, goods, { quantity: 1, unitPrice: 10, paidAmount: 10 })),
  );
  for (const customer of [debtor, payer]) {
    const phone = buildDeletedCustomerPhone(String(customer.id));
    await other.till.push(updated('customers', { ...customer, phone, isDeleted: true }));
  }
  for (const branch of [till, other, till]) await branch.sync();

  expect(till.waiting()).toEqual([]);
  expect(till.rows()).toEqual(other.rows());
  expect(other.rows()).toMatchObject({
    [`customers/${debtor.id}`]: { phone: '13900000001', is_deleted: 0 },
    [`customers/${payer.id}`]: { is_deleted: 1 },
  });
  expect(readUnseenSyncNotices(till.database, till.till)).toMatchObject([{ label: '王芳' }]);
});
