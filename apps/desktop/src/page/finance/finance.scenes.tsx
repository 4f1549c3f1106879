import { CHEN, CUSTOMERS } from '../partners/testing/partners.ts';
import { EarlyKeysNotice, Store } from '../state/index.ts';
import type { Answers, Scene, Scenes } from '../testing/scene.ts';
import { TILL_STATE } from '../testing/till.ts';
import { FinanceAdmin, type FinanceAdminProps } from './finance-admin.tsx';
import { ANSWERS, booked, PAYMENTS, pageOf, RECEIPTS } from './testing/finance.ts';

const finance = (props: Partial<FinanceAdminProps> = {}, answers: Answers = {}): Scene => ({
  render: () => (
    <>
      <FinanceAdmin
        initialTab="receipt"
        permissions={['*']}
        isSuperAdmin={false}
        retailMode={false}
        onCreateCustomer={({ searched, onCreated }) => onCreated({ ...CHEN, id: '新', name: searched })}
        onCreateSupplier={() => undefined}
        till={new Store(TILL_STATE)}
        {...props}
      />
      <EarlyKeysNotice />
    </>
  ),
  answers: { ...ANSWERS, ...answers },
});

const RETAIL = CUSTOMERS.map((customer) => ({ ...customer, balance: 0, storedValueBalance: 3000 }));

const THOUSANDS = Array.from({ length: 5000 }, (_, index) => ({
  ...(RECEIPTS[index % RECEIPTS.length] as (typeof RECEIPTS)[number]),
  billNo: `RCT-RC-${index}`,
}));

/** Answers whose list can't be read at first after a booking. */
function staleList(): Answers {
  let isBooked = false;
  return {
    createPayment: async (input) => {
      isBooked = true;
      return await booked('createPayment', 'PM-20261223-145208-k3v')(input);
    },
    listPayments: async () => {
      if (!isBooked) return await pageOf(PAYMENTS)();
      isBooked = false;
      throw new Error('请稍后重试');
    },
  };
}

const CONFLICT =
  '刚才那笔费用单（¥680）（单号 EXP-20261223-133012-a7c）其实已经记好了。您现在改成了费用单（¥860），没有重复记账。';

export const scenes: Scenes = {
  收款: finance(),
  零售充值: finance({ retailMode: true }, { searchPartners: async () => ({ partners: RETAIL }) }),
  经营模式待确认: finance({ retailMode: undefined }),
  无权收款: finance({ permissions: ['sales.view'] }),
  五千张收款单: finance({}, { listReceipts: pageOf(THOUSANDS) }),
  还没有单据: finance({}, { listReceipts: async () => ({ items: [], hasMore: false, nextOffset: 0 }) }),
  付款: finance({ initialTab: 'payment' }),
  列表暂未更新: finance({ initialTab: 'payment' }, staleList()),
  费用: finance({ initialTab: 'expense' }),
  已经记过: finance({ initialTab: 'expense' }, { createExpense: () => Promise.reject(new Error(CONFLICT)) }),
};
