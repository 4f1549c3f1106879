import { type Screen, useWorkspaceNavigation } from '../workspaces/index.ts';
import { NewArrivalsPanel } from './new-arrivals-panel.tsx';

function ArrivalsScreen() {
  const { permissions } = useWorkspaceNavigation();
  return <NewArrivalsPanel permissions={permissions} initiallyOpen />;
}

/** The workspace of new goods, for the shell. */
export const ARRIVAL_SCREENS = {
  arrivals: { needsTill: false, Component: ArrivalsScreen },
} satisfies Record<string, Screen>;
