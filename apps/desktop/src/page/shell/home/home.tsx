import type { TodayDashboard } from '@marwinto/shared/bridge';
import { formatMoment, isClockBehind } from '@marwinto/shared/calendar';
import { useRef, useState } from 'react';
import { account } from '../../account.ts';
import { useScanGuard, useScanner } from '../../bills/index.ts';
import { Workspace } from '../../controls/index.ts';
import { useStore } from '../../state/index.ts';
import {
  findWorkspace,
  type TillScreenProps,
  useRefresh,
  useWorkspaceNavigation,
  type WorkspaceId,
} from '../../workspaces/index.ts';
import { HomeDashboard, type QuickAction } from './home-dashboard.tsx';

/** The ways into the daily work, from the home screen. The last one is the corner. */
const QUICK_ACTIONS: readonly (readonly [id: WorkspaceId, label?: string])[] = [
  ['product-create'],
  ['inventory-check'],
  ['documents'],
  ['finance'],
  ['purchases'],
  ['sales', '开单收银'],
];

/** The first screen of the day, with what the shell offers. */
export function Home({ till, settings }: Pick<TillScreenProps, 'till'> & Partial<TillScreenProps>) {
  const { open, openWith, canOpen } = useWorkspaceNavigation();
  const { today, timestamp } = useStore(till);
  const [day, setDay] = useState<TodayDashboard>();
  useRefresh(async () => setDay(await account.readTodayDashboard(till.get().today)));
  const place = useRef<HTMLElement>(null);
  const scanner = useScanner(settings);
  // A customer is there already.
  const sell = (scanned: string) => canOpen('sales') && openWith('sales', { scanned });
  useScanGuard(place, () => scanner, sell);
  // Both stay those of one day until the next one is read.
  const shownDay = day?.day ?? today;
  const quickActions = QUICK_ACTIONS.flatMap(([id, label]): QuickAction[] => {
    const workspace = findWorkspace(id);
    if (!canOpen(id)) return [];
    const { shortcut, icon } = workspace;
    return [
      {
        id,
        icon: id === 'product-create' ? 'plus' : icon,
        label: label ?? workspace.label,
        shortcut,
        onClick: () => open(id),
      },
    ];
  });
  return (
    <Workspace aside="none">
      <HomeDashboard
        ref={place}
        today={shownDay}
        warning={isClockBehind(timestamp) ? tellOfClock(timestamp) : ''}
        day={day}
        onReports={canOpen('reports') ? () => openWith('reports', { day: shownDay }) : undefined}
        onProducts={canOpen('products') ? () => open('products') : undefined}
        quickActions={quickActions}
      />
    </Workspace>
  );
}

function tellOfClock(synchronisedAt: number): string {
  return `电脑时间比上次同步（${formatMoment(synchronisedAt)}）还早，开单日期会不对。请校正系统时间。`;
}
