import type { CatalogView } from '@marwinto/shared/bridge';
import { useState } from 'react';
import type { Answers, Scene, Scenes } from '../testing/scene.ts';
import { FinanceAdmin, type FinanceAdminProps } from './finance-admin.tsx';
import { ANSWERS, CUSTOMERS, RECEIPTS, VIEW } from './testing/finance.ts';

/** The shell's part: it keeps the view. */
function Finance({ view = VIEW, ...props }: Partial<FinanceAdminProps> & { readonly view?: CatalogView }) {
  const [catalog, setCatalog] = useState(view);
  return (
    <FinanceAdmin
      initialTab="receipt"
      permissions={['*']}
      isSuperAdmin={false}
      retailMode={false}
      onManageCustomers={() => undefined}
      onManageSuppliers={() => undefined}
      catalog={catalog}
      update={(answer) => setCatalog((previous) => ({ ...previous, ...answer }))}
      acknowledgedRetail={NO_TRADES}
      registerRefresh={() => undefined}
      {...props}
    />
  );
}

const NO_TRADES = [] as const;

const finance = (
  props: Partial<FinanceAdminProps> & { readonly view?: CatalogView } = {},
  answers: Answers = {},
): Scene => ({ render: () => <Finance {...props} />, answers: { ...ANSWERS, ...answers } });

const RETAIL = CUSTOMERS.map((customer) => ({ ...customer, balance: 0, storedValueBalance: 3000 }));

const THOUSANDS = Array.from({ length: 5000 }, (_, index) => ({
  ...(RECEIPTS[index % RECEIPTS.length] as (typeof RECEIPTS)[number]),
  billNo: `RCT-RC-${index}`,
}));

const CONFLICT =
  '刚才那笔费用单（¥680）（单号 EXP-20261223-133012-a7c）其实已经记好了。您现在改成了费用单（¥860），没有重复记账。';

export const scenes: Scenes = {
  收款: finance(),
  零售充值: finance({ retailMode: true, view: { ...VIEW, adminCustomers: RETAIL } }),
  经营模式待确认: finance({ retailMode: undefined }),
  五千张收款单: finance({ view: { ...VIEW, financeReceipts: THOUSANDS } }),
  还没有单据: finance({ view: { ...VIEW, financeReceipts: [] } }),
  付款: finance({ initialTab: 'payment' }),
  列表暂未更新: finance(
    { initialTab: 'payment' },
    { listFinance: () => Promise.reject(new Error('请稍后重试')) },
  ),
  费用: finance({ initialTab: 'expense' }),
  已经记过: finance({ initialTab: 'expense' }, { createExpense: () => Promise.reject(new Error(CONFLICT)) }),
};
