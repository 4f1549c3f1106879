import type { CatalogView, SettledRetailCheckout } from '@marwinto/shared/bridge';
import { useEffect, useLayoutEffect } from 'react';
import { useOnce } from '../state/index.ts';
import { ExpenseTab } from './expense-tab.tsx';
import { FinanceDesk } from './finance-desk.ts';
import type { MoneyKind } from './finance-lists.ts';
import { ExpenseForm, PaymentForm, ReceiptForm } from './money-form.ts';
import { PartnerList } from './partner-list.ts';
import { PartnerMoneyTab } from './partner-money-tab.tsx';

export interface FinanceAdminProps {
  readonly initialTab: MoneyKind;
  readonly permissions: readonly string[];
  readonly isSuperAdmin: boolean;
  /** Unknown until the shop's settings are read. */
  readonly retailMode: boolean | undefined;
  /** Absent without the right to create a customer or a supplier. */
  readonly onManageCustomers: (() => void) | undefined;
  readonly onManageSuppliers: (() => void) | undefined;
  readonly catalog: CatalogView;
  readonly update: (view: CatalogView) => void;
  readonly acknowledgedRetail: readonly SettledRetailCheckout[];
  readonly registerRefresh: (refresh: (() => Promise<CatalogView>) | null) => void;
}

/** Money that comes in, goes out to suppliers, or is spent. */
export function FinanceAdmin(props: FinanceAdminProps) {
  const { initialTab, catalog, update, acknowledgedRetail, registerRefresh } = props;
  const { desk, tab } = useOnce(() => createModels(initialTab, catalog));
  desk.connect(catalog, update);

  const recovered = catalog.recoveredRetail?.confirmed;
  useLayoutEffect(() => {
    tab.form.noteConfirmed([...acknowledgedRetail, ...(recovered ?? [])]);
  }, [acknowledgedRetail, recovered, tab]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the shell hands down a new function each time.
  useEffect(() => {
    registerRefresh(() => desk.readLists());
    return () => registerRefresh(null);
  }, [desk]);

  if (tab.kind === 'expense') return <ExpenseTab desk={desk} form={tab.form} />;
  return <PartnerMoneyTab {...props} desk={desk} tab={tab} />;
}

export type PartnerTab =
  | { readonly kind: 'receipt'; readonly form: ReceiptForm; readonly list: PartnerList }
  | { readonly kind: 'payment'; readonly form: PaymentForm; readonly list: PartnerList };

function createModels(kind: MoneyKind, view: CatalogView) {
  const desk = new FinanceDesk(kind, view);
  return { desk, tab: createTab(kind, desk) };
}

function createTab(
  kind: MoneyKind,
  desk: FinanceDesk,
): PartnerTab | { readonly kind: 'expense'; readonly form: ExpenseForm } {
  switch (kind) {
    case 'receipt':
      return { kind, form: new ReceiptForm(desk), list: new PartnerList('customer') };
    case 'payment':
      return { kind, form: new PaymentForm(desk), list: new PartnerList('supplier') };
    case 'expense':
      return { kind, form: new ExpenseForm(desk) };
  }
}
