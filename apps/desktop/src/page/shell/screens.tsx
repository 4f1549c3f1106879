import type { TodayDashboard } from '@marwinto/shared/bridge';
import { useState } from 'react';
import { account } from '../account.ts';
import { ARRIVAL_SCREENS } from '../arrivals/index.ts';
import { Workspace } from '../controls/index.ts';
import { DOCUMENT_SCREENS } from '../documents/index.ts';
import { FINANCE_SCREENS } from '../finance/index.ts';
import { PURCHASE_SCREENS } from '../purchases/index.ts';
import { SALES_SCREENS } from '../sales/index.ts';
import { useStore } from '../state/index.ts';
import {
  findWorkspace,
  type Screen,
  type TillScreenProps,
  useRefresh,
  useWorkspaceNavigation,
  type WorkspaceId,
} from '../workspaces/index.ts';
import { HomeDashboard, type QuickAction } from './home/home-dashboard.tsx';

/** The ways into the daily work, from the home screen. The last one is the corner. */
const QUICK_ACTIONS: readonly (readonly [id: WorkspaceId, label?: string])[] = [
  ['product-create'],
  ['inventory-check'],
  ['documents'],
  ['finance'],
  ['purchases'],
  ['sales', '开单收银'],
];

function Home({ till }: TillScreenProps) {
  const { open, canOpen } = useWorkspaceNavigation();
  const { today } = useStore(till);
  const [day, setDay] = useState<TodayDashboard>();
  useRefresh(async () => setDay(await account.readTodayDashboard(till.get().today)));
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
        today={today}
        day={day}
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
  ...PURCHASE_SCREENS,
  ...DOCUMENT_SCREENS,
  ...FINANCE_SCREENS,
  ...ARRIVAL_SCREENS,
  home: { needsTill: true, Component: Home },
};
