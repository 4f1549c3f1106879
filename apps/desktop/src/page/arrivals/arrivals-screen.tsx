import { useScanner } from '../bills/index.ts';
import { type Screen, type ScreenProps, useWorkspaceNavigation } from '../workspaces/index.ts';
import { NewArrivalsPanel } from './new-arrivals-panel.tsx';

function ArrivalsScreen({ settings }: ScreenProps) {
  const { permissions } = useWorkspaceNavigation();
  return <NewArrivalsPanel permissions={permissions} initiallyOpen scanner={useScanner(settings)} />;
}

/** The workspace of new goods, for the shell. */
export const ARRIVAL_SCREENS = {
  arrivals: { needsTill: false, Component: ArrivalsScreen },
} satisfies Record<string, Screen>;
