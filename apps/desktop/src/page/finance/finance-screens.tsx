import { matchesPermission } from '@marwinto/shared/access';
import { useScanner } from '../bills/index.ts';
import { useStore } from '../state/index.ts';
import {
  type Screen,
  type TillScreenProps,
  useWorkspaceNavigation,
  type WorkspaceId,
} from '../workspaces/index.ts';
import { FinanceAdmin } from './finance-admin.tsx';
import type { MoneyKind } from './money-list.ts';

/** The finance workspace with what the shell offers. */
function FinanceScreen({ initialTab, ...props }: TillScreenProps & { readonly initialTab: MoneyKind }) {
  const { session, settings, till } = props;
  const { confirmedRetailMode } = useStore(till);
  const { permissions, open, canOpen } = useWorkspaceNavigation();
  const leadTo = (id: WorkspaceId, permission: string) =>
    matchesPermission(permissions, permission) && canOpen(id) ? () => open(id) : undefined;
  return (
    <FinanceAdmin
      initialTab={initialTab}
      permissions={permissions}
      isSuperAdmin={session.isSuperAdmin}
      // The till is the first to know what other tills have changed.
      retailMode={confirmedRetailMode ?? settings?.retailMode}
      onManageCustomers={leadTo('partners', 'customer.create')}
      onManageSuppliers={leadTo('suppliers', 'goods.purchase.manage_supplier')}
      till={till}
      scanner={useScanner(settings)}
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
