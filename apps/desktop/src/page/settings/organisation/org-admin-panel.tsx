/*
 * Picks the organisation page to show and hands it the shared organisation object, with the user's
 * id for the staff page and the current shop's id for the shops page.
 */
import type { SessionSnapshot } from '@marwinto/shared/bridge';
import { useEffect } from 'react';
import type { Organisation } from './organisation.ts';
import { RolesPage } from './roles-page.tsx';
import { ShopsPage } from './shops-page.tsx';
import { StaffPage } from './staff-page.tsx';

export type OrganisationPage = 'org-staff' | 'org-roles' | 'org-shops';

export interface OrgAdminPanelProps {
  readonly page: OrganisationPage;
  readonly organisation: Organisation;
  readonly session: SessionSnapshot;
}

/** The pages share one record, which is read whenever one of them is opened. */
export function OrgAdminPanel({ page, organisation, session: { userId, shopId } }: OrgAdminPanelProps) {
  useEffect(() => {
    void organisation.open();
  }, [organisation]);
  // Each member of OrganisationPage has its case, so there is no default; a page added to that
  // type needs one here.
  switch (page) {
    case 'org-staff':
      return <StaffPage organisation={organisation} userId={userId} />;
    case 'org-roles':
      return <RolesPage organisation={organisation} />;
    case 'org-shops':
      return <ShopsPage organisation={organisation} shopId={shopId} />;
  }
}
