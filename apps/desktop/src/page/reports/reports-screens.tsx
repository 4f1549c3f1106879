/*
 * Offers the report page to the shell as two screens, which differ in label and first tab. Both go
 * through ReportsScreen, which adds the permissions and the ways to documents.
 */
import { DocumentWays } from '../bills/index.ts';
import {
  type Screen,
  type TillScreenProps,
  useScreenRequest,
  useWorkspaceNavigation,
} from '../workspaces/index.ts';
import { ReportsAdmin, type ReportsAdminProps } from './workspace/reports-admin.tsx';

/** The figures with what the shell offers. */
function ReportsScreen(props: Omit<ReportsAdminProps, 'permissions'>) {
  // Permissions come from the navigation context, which is why the props leave them out.
  const { permissions } = useWorkspaceNavigation();
  return (
    <DocumentWays>
      <ReportsAdmin {...props} permissions={permissions} />
    </DocumentWays>
  );
}

function BusinessFigures({ till }: TillScreenProps) {
  // A request addressed to the reports reaches this screen; the ranking takes none.
  const request = useScreenRequest('reports');
  return <ReportsScreen {...{ till, request }} label="经营报表" initialSubTab="reports" />;
}

function Ranking({ till }: TillScreenProps) {
  return <ReportsScreen till={till} label="畅销滞销" initialSubTab="ranking" />;
}

/** The workspaces of figures, for the shell. */
export const REPORT_SCREENS = {
  reports: { needsTill: true, Component: BusinessFigures },
  ranking: { needsTill: true, Component: Ranking },
} satisfies Record<string, Screen>;
