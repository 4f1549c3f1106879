import { expect, it } from 'vitest';
import { standingOf } from './partner-cells.tsx';

const customer = { partnerType: 'customer', isDefaultWalkIn: false } as const;
const supplier = { partnerType: 'supplier', isDefaultWalkIn: false } as const;
const advance = { ...customer, balance: -500, balanceLabel: '储值余额 500' };

it.each([
  ['owes', { ...customer, balance: 120 }, false, { caption: '待收', amount: 120 }],
  ['owes nothing', { ...customer, balance: 0 }, false, { caption: '待收', amount: 0 }],
  ['is owed', { ...supplier, balance: 0 }, false, { caption: '待付', amount: 0 }],
  ['was paid ahead', { ...supplier, balance: -30 }, false, { caption: '预付款', amount: 30 }],
  ['has paid ahead', advance, false, { caption: '预收款', amount: 500, label: '储值余额 500' }],
  [
    'has paid a retail shop ahead',
    advance,
    true,
    { caption: '本店储值', amount: 0, besides: { caption: '预收款', amount: 500 } },
  ],
  [
    'has money in a retail shop',
    { ...customer, balance: 0, storedValueBalance: 80 },
    true,
    { caption: '本店储值', amount: 80 },
  ],
  [
    'has stored value as well',
    { ...advance, storedValueBalance: 12.5 },
    false,
    { caption: '预收款', amount: 500, besides: { caption: '本店储值', amount: 12.5 } },
  ],
  [
    'is nobody in particular',
    { ...customer, balance: 0, storedValueBalance: 12.5, isDefaultWalkIn: true },
    true,
    { caption: '待收', amount: 0 },
  ],
])('a partner who %s', (_, partner, isRetail, standing) => {
  expect(standingOf(partner, isRetail)).toEqual(standing);
});
