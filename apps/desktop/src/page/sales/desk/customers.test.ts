import type { AdminPartnerItem } from '@marwinto/shared/bridge';
import { expect, it } from 'vitest';
import { customersOf } from './customers.ts';

it('takes no phone for hidden that nobody has', () => {
  const archived = (id: string, hidden: Pick<AdminPartnerItem, 'isPhoneHidden'> = {}): AdminPartnerItem => ({
    id,
    name: id,
    partnerType: 'customer',
    phone: null,
    address: null,
    remark: null,
    balance: 0,
    isDefaultWalkIn: false,
    ...hidden,
  });
  const customers = customersOf({
    customers: [
      { id: '散户', label: '散户', isDefaultWalkIn: true },
      { id: '无电话', label: '无电话' },
      { id: '只有名字', label: '只有名字' },
    ],
    adminCustomers: [archived('无电话'), archived('不给看', { isPhoneHidden: true })],
  });
  expect(customers.filter(({ isPhoneHidden }) => isPhoneHidden).map(({ id }) => id)).toEqual([
    '只有名字',
    '不给看',
  ]);
});
