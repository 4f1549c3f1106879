import { ARRIVAL_SCREENS } from '../../arrivals/index.ts';
import { Workspace } from '../../controls/index.ts';
import { DOCUMENT_SCREENS } from '../../documents/index.ts';
import { FINANCE_SCREENS } from '../../finance/index.ts';
import { SALES_SCREENS } from '../../sales/index.ts';
import { HomeDashboard, type QuickAction } from '../home/home-dashboard.tsx';
import { type Screen, useWorkspaceNavigation, type ViewScreenProps } from './screen.ts';
import { findWorkspace, type WorkspaceId } from './workspaces.ts';

/** The ways into the daily work, from the home screen. The last one is the corner. */
const QUICK_ACTIONS: readonly (readonly [id: WorkspaceId, label?: string])[] = [
  ['product-create'],
  ['inventory-check'],
  ['documents'],
  ['finance'],
  ['purchases'],
  ['sales', '开单收银'],
];

function Home({ catalog }: ViewScreenProps) {
  const { open, canOpen } = useWorkspaceNavigation();
  const quickActions = QUICK_ACTIONS.flatMap(([id, label]): QuickAction[] => {
    const workspace = findWorkspace(id);
    if (!canOpen(id)) return [];
    const { shortcut, icon } = workspace;
    return [
      {
        id,
        icon: id === 'product-create' ? 'plus' : icon,
        label: label ?? workspace.label,
        shortcut: shortcut === undefined ? undefined : `Ctrl+${shortcut}`,
        onClick: () => open(id),
      },
    ];
  });
  return (
    <Workspace aside="none">
      <HomeDashboard
        catalog={catalog}
        onReports={canOpen('reports') ? () => open('reports') : undefined}
        onProducts={canOpen('products') ? () => open('products') : undefined}
        quickActions={quickActions}
      />
    </Workspace>
  );
}

/** The screens there are. A workspace without one isn't offered. */
export const SCREENS: Partial<Record<WorkspaceId, Screen>> = {
  ...SALES_SCREENS,
  ...DOCUMENT_SCREENS,
  ...FINANCE_SCREENS,
  ...ARRIVAL_SCREENS,
  home: { needsView: true, Component: Home },
};
