import { changesOf, created, openShop, told, updated } from '@marwinto/client-core/conflicts/testing';
import type { SyncRecord } from '@marwinto/shared/sync';
import { describe, expect, it } from 'vitest';
import { loseAnswer, MOMENTS, pushInTurn } from './testing/two-tills.ts';

/** Corrections of a known partner, each with a partner who is entered meanwhile at the other till. */
const CORRECTIONS = [
  {
    called: 'a customer’s number',
    table: 'customers',
    known: { name: '王芳', phone: '13700000001' },
    correction: { phone: '13700000002' },
    added: { name: '李华', phone: '13700000002' },
    notices: ['李华: 手机号已由其他设备登记给「王芳」，本客户的手机号已清空，请核对'],
  },
  {
    called: 'a supplier’s name',
    table: 'suppliers',
    known: { name: '恒泰老厂' },
    correction: { name: '恒泰' },
    added: { name: '恒泰' },
    notices: ['恒泰~2: 名称「恒泰」已用于另一家供应商，本供应商已改为「恒泰~2」，请核对'],
  },
];

describe.each(MOMENTS)('two tills, of which the first pushes %s the second', (moment) => {
  async function correct({ table, known, correction, added }: Omit<(typeof CORRECTIONS)[0], 'notices'>) {
    const shop = await openShop();
    const { one, other } = shop;
    const partner = one.desk.row(table, known);
    await one.write(created({ [table]: [partner] }));
    await shop.agree();
    await one.write(updated(table, { ...partner, ...correction }));
    const newOne = other.desk.row(table, added);
    await other.write(created({ [table]: [newOne] }), changesOf(other.desk.sell(newOne, shop.goods)));
    await pushInTurn(shop, moment);
    const notices = told(other);
    await shop.agree();
    expect(other.values(table, 'id')).toContain(partner.id);
    return { partner, newOne, notices, ofWhom: other.values('sales_orders', 'customer_id') };
  }

  it.each(CORRECTIONS)('have corrected $called, and given it to somebody new: they stay two', async (row) => {
    const { newOne, notices, ofWhom } = await correct(row);
    expect(notices).toEqual(row.notices);
    expect(ofWhom).toEqual([newOne.id]);
  });

  it('have corrected a customer’s number, and entered him anew with it: he is one', async () => {
    const [ofCustomer] = CORRECTIONS;
    const added = { name: '王芳', phone: '13700000002' };
    const { partner, notices, ofWhom } = await correct({ ...ofCustomer, added } as (typeof CORRECTIONS)[0]);
    expect(notices).toEqual([]);
    expect(ofWhom).toEqual([partner.id]);
  });
});

it.each(MOMENTS)(
  'a supplier who can not be renamed, because another till pushes that name %s, is not taken for the new one with his old name',
  async (moment) => {
    const shop = await openShop();
    const { one, other } = shop;
    const known = one.desk.row('suppliers', { name: '恒泰' });
    await one.write(created({ suppliers: [known] }));
    await shop.agree();
    await one.write(created({ suppliers: [one.desk.row('suppliers', { name: '恒泰老厂' })] }));
    const added = other.desk.row('suppliers', { name: '恒泰' });
    await other.write(updated('suppliers', { ...known, name: '恒泰老厂' }));
    await other.write(created({ suppliers: [added] }));
    await pushInTurn(shop, moment);
    await shop.agree();
    expect(other.values('suppliers', 'id')).toEqual(expect.arrayContaining([known.id, added.id]));
    expect(other.values('suppliers', 'name').toSorted()).toEqual(['恒泰', '恒泰老厂', '恒泰~2'].toSorted());
  },
);

it('one whose upload nobody has confirmed is not taken for the new one whose number he got since', async () => {
  const shop = await openShop();
  const { one, other, goods } = shop;
  const known: SyncRecord = one.desk.customer('李华', '13700000001');
  const added = other.desk.customer('赵敏', '13700000002');
  await one.write(created({ customers: [known] }), changesOf(one.desk.sell(known, goods)));
  await loseAnswer(one);
  await one.database.write(async () => {
    const customer = one.database.collectionNamed('customers').find(String(known.id));
    await one.database.batch([customer.prepareUpdate((row) => row.setColumn('phone', added.phone))]);
  });
  await other.write(created({ customers: [added] }));
  await other.sync();
  await one.sync();
  await shop.agree();
  expect(one.values('sales_orders', 'customer_id')).toEqual([known.id]);
  expect(told(one)).toEqual(['李华: 客户手机号“13700000002”已被使用，本次修改未保存']);
});
