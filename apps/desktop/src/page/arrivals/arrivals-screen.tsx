import { useKeptTexts } from '../state/index.ts';
import { type Screen, type ScreenProps, useWorkspaceNavigation } from '../workspaces/index.ts';
import { NewArrivalsPanel } from './new-arrivals-panel.tsx';

function ArrivalsScreen({ session }: ScreenProps) {
  const { permissions } = useWorkspaceNavigation();
  const kept = useKeptTexts(session.shopId, { post: 'arrivals' });
  if (!kept) return null;
  return <NewArrivalsPanel permissions={permissions} kept={kept.post} />;
}

/** The workspace of new goods, for the shell. */
export const ARRIVAL_SCREENS = {
  arrivals: { needsTill: false, Component: ArrivalsScreen },
} satisfies Record<string, Screen>;
