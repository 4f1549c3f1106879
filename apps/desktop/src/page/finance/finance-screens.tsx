import { matchesPermission, type Permission } from '@marwinto/shared/access';
import { useStore } from '../state/index.ts';
import {
  enterPartner,
  type Screen,
  type TillScreenProps,
  useWorkspaceNavigation,
  type WantedPartner,
} from '../workspaces/index.ts';
import { FinanceAdmin } from './finance-admin.tsx';
import type { MoneyKind } from './money-list.ts';

/** The finance workspace with what the shell offers. */
function FinanceScreen({ initialTab, ...props }: TillScreenProps & { readonly initialTab: MoneyKind }) {
  const { session, settings, till } = props;
  const { confirmedRetailMode } = useStore(till);
  const navigation = useWorkspaceNavigation();
  const { permissions, canOpen } = navigation;
  const leadTo = (archive: 'partners' | 'suppliers', permission: Permission, from: 'finance' | 'payments') =>
    matchesPermission(permissions, permission) && canOpen(archive)
      ? (wanted: WantedPartner) => enterPartner(navigation, archive, from, wanted)
      : undefined;
  return (
    <FinanceAdmin
      initialTab={initialTab}
      permissions={permissions}
      isSuperAdmin={session.isSuperAdmin}
      // The till is the first to know what other tills have changed.
      retailMode={confirmedRetailMode ?? settings?.retailMode}
      onCreateCustomer={leadTo('partners', 'customer.create', 'finance')}
      onCreateSupplier={leadTo('suppliers', 'goods.purchase.manage_supplier', 'payments')}
      till={till}
    />
  );
}

const Receipts = (props: TillScreenProps) => <FinanceScreen {...props} initialTab="receipt" />;
const Payments = (props: TillScreenProps) => <FinanceScreen {...props} initialTab="payment" />;
const Expenses = (props: TillScreenProps) => <FinanceScreen {...props} initialTab="expense" />;

/** The workspaces of money, for the shell. */
export const FINANCE_SCREENS = {
  finance: { needsTill: true, Component: Receipts },
  payments: { needsTill: true, Component: Payments },
  expenses: { needsTill: true, Component: Expenses },
} satisfies Record<string, Screen>;
