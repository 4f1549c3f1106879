import { useLayoutEffect, useRef } from 'react';
import { useScans } from '../keys/index.ts';
import { type Till, useOnce, useStore } from '../state/index.ts';
import { useRefresh } from '../workspaces/index.ts';
import { ExpenseTab } from './expense-tab.tsx';
import { FinanceDesk } from './finance-desk.ts';
import { ExpenseForm } from './money-form.ts';
import type { MoneyKind } from './money-list.ts';
import { PaymentForm, ReceiptForm } from './partner-money-form.ts';
import { type MoneyRights, PartnerMoneyTab, type PartnerTab } from './partner-money-tab.tsx';

export interface FinanceAdminProps extends MoneyRights {
  readonly initialTab: MoneyKind;
  readonly till: Till;
}

/** Money that comes in, goes out to suppliers, or is spent. */
export function FinanceAdmin(props: FinanceAdminProps) {
  const { initialTab, till } = props;
  const { desk, tab } = useOnce(() => createModels(initialTab, till));
  const confirmed = useStore(till, ({ recoveredRetail }) => recoveredRetail?.confirmed);
  useLayoutEffect(() => {
    if (confirmed) tab.form.noteConfirmed(confirmed);
  }, [confirmed, tab]);
  useRefresh(desk.readLists);
  const records = useRef<HTMLElement>(null);
  useScans(records, { remember: () => tab.form.remember() });

  if (tab.kind === 'expense') return <ExpenseTab ref={records} desk={desk} form={tab.form} />;
  return <PartnerMoneyTab {...props} ref={records} desk={desk} tab={tab} />;
}

function createModels(kind: MoneyKind, till: Till) {
  const desk = new FinanceDesk(kind, till);
  return { desk, tab: createTab(kind, desk) };
}

function createTab(
  kind: MoneyKind,
  desk: FinanceDesk,
): PartnerTab | { readonly kind: 'expense'; readonly form: ExpenseForm } {
  switch (kind) {
    case 'receipt':
      return { kind, form: new ReceiptForm(desk) };
    case 'payment':
      return { kind, form: new PaymentForm(desk) };
    case 'expense':
      return { kind, form: new ExpenseForm(desk) };
  }
}
