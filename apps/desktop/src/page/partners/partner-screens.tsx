import type { PartnerType } from '@marwinto/shared/vocabulary';
import { DocumentWays } from '../bills/index.ts';
import { useKeptTexts, useStore } from '../state/index.ts';
import {
  type Screen,
  type TillScreenProps,
  useScreenRequest,
  useWorkspaceNavigation,
} from '../workspaces/index.ts';
import { PartnerAdmin, type PartnerAdminProps } from './workspace/partner-admin.tsx';

interface PartnerScreenProps extends TillScreenProps, Pick<PartnerAdminProps, 'wanted'> {
  readonly partnerType: PartnerType;
}

/** The archive of one kind of partners with what the shell offers. */
function PartnerScreen({ partnerType, wanted, session, settings, till }: PartnerScreenProps) {
  const { permissions } = useWorkspaceNavigation();
  const { confirmedRetailMode, confirmedPointsVisible } = useStore(till);
  const kept = useKeptTexts(session.shopId, { partner: partnerType });
  if (!kept) return null;
  return (
    <DocumentWays>
      <PartnerAdmin
        initialPartnerType={partnerType}
        permissions={permissions}
        till={till}
        // The till is the first to know what other tills have changed.
        retailMode={confirmedRetailMode ?? settings?.retailMode}
        pointsVisible={confirmedPointsVisible ?? settings?.pointsVisible}
        kept={kept.partner}
        wanted={wanted}
      />
    </DocumentWays>
  );
}

const Customers = (props: TillScreenProps) => (
  <PartnerScreen {...props} partnerType="customer" wanted={useScreenRequest('partners')} />
);
const Suppliers = (props: TillScreenProps) => (
  <PartnerScreen {...props} partnerType="supplier" wanted={useScreenRequest('suppliers')} />
);

/** The workspaces of customers and suppliers, for the shell. */
export const PARTNER_SCREENS = {
  partners: { needsTill: true, Component: Customers },
  suppliers: { needsTill: true, Component: Suppliers },
} satisfies Record<string, Screen>;
