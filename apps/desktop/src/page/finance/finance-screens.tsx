import { matchesPermission } from '@marwinto/shared/access';
import { type Screen, useWorkspaceNavigation, type ViewScreenProps } from '../shell/workspaces/screen.ts';
import type { WorkspaceId } from '../shell/workspaces/workspaces.ts';
import { FinanceAdmin } from './finance-admin.tsx';
import type { MoneyKind } from './finance-lists.ts';

/** The finance workspace with what the shell offers. */
function FinanceScreen({ initialTab, ...props }: ViewScreenProps & { readonly initialTab: MoneyKind }) {
  const { session, settings, catalog, update, acknowledgedRetail, registerRefresh } = props;
  const { permissions, open, canOpen } = useWorkspaceNavigation();
  const leadTo = (id: WorkspaceId, permission: string) =>
    matchesPermission(permissions, permission) && canOpen(id) ? () => open(id) : undefined;
  return (
    <FinanceAdmin
      initialTab={initialTab}
      permissions={permissions}
      isSuperAdmin={session.isSuperAdmin}
      // Offline the settings may not be known, while the local database is.
      retailMode={settings?.retailMode ?? catalog.confirmedRetailMode}
      onManageCustomers={leadTo('partners', 'customer.create')}
      onManageSuppliers={leadTo('suppliers', 'goods.purchase.manage_supplier')}
      catalog={catalog}
      update={update}
      acknowledgedRetail={acknowledgedRetail}
      registerRefresh={registerRefresh}
    />
  );
}

const Receipts = (props: ViewScreenProps) => <FinanceScreen {...props} initialTab="receipt" />;
const Payments = (props: ViewScreenProps) => <FinanceScreen {...props} initialTab="payment" />;
const Expenses = (props: ViewScreenProps) => <FinanceScreen {...props} initialTab="expense" />;

/** The workspaces of money, for the shell. */
export const FINANCE_SCREENS = {
  finance: { needsView: true, Component: Receipts },
  payments: { needsView: true, Component: Payments },
  expenses: { needsView: true, Component: Expenses },
} satisfies Record<string, Screen>;
