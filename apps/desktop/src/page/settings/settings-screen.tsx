import type { SessionSnapshot, SettingsView } from '@marwinto/shared/bridge';
import type { ReactNode } from 'react';
import { EmptyState, Index, Key, Messages, PanelHeader, Place, Workspace } from '../controls/index.ts';
import { MasterDataManager } from '../master-data/index.ts';
import { DeskMessages, type KeptText, useKeptForm, useKeptTexts, useOnce, useStore } from '../state/index.ts';
import { type Screen, type ScreenProps, useRefresh, useWorkspaceNavigation } from '../workspaces/index.ts';
import { AccountSection } from './account-section.tsx';
import { BusinessOptionsPanel } from './business-options-panel.tsx';
import { DeviceSection } from './device/device-section.tsx';
import { OrgAdminPanel, type OrganisationPage } from './organisation/org-admin-panel.tsx';
import { Organisation } from './organisation/organisation.ts';
import { PricingSection } from './pricing-section.tsx';
import { SECTIONS, type SettingsSection } from './sections.ts';
import { AccountServicesModel } from './services/account-services.ts';
import { AccountServicesPanel } from './services/account-services-panel.tsx';
import { Settings } from './settings.ts';
import { TenantSection } from './tenant-section.tsx';
import { UnsavedSettings } from './unsaved-settings.ts';

export interface SettingsAdminProps {
  readonly session: SessionSnapshot;
  readonly initialSection?: SettingsSection;
  /** Shown until the first answer. */
  readonly initialView?: SettingsView;
  /** The kept draft of the settings; absent where nothing is kept. */
  readonly kept?: KeptText | undefined;
  readonly onAccountUpdated: (session: SessionSnapshot, notice?: string) => void;
  readonly onSettingsLoaded: (view: SettingsView) => void;
}

/** Everything that a shop sets for itself. */
export function SettingsAdmin(props: SettingsAdminProps) {
  const { session, initialSection, initialView, kept, onAccountUpdated, onSettingsLoaded } = props;
  const settings = useOnce(() => new Settings(initialView));
  const organisation = useOnce(() => new Organisation());
  const services = useOnce(() => new AccountServicesModel());
  const unsaved = useOnce(() => new UnsavedSettings(settings, organisation, initialSection));
  const { section } = useStore(unsaved.store);
  settings.onLoaded = onSettingsLoaded;
  organisation.onAccountUpdated = onAccountUpdated;

  const page = section?.startsWith('org-') ? (section as OrganisationPage) : undefined;
  useRefresh(async () => {
    await Promise.all([settings.read(), page && organisation.read()]);
  });

  useKeptForm(unsaved, kept);

  const { desk } = section === 'services' ? services : settings;

  function open(next: SettingsSection): void {
    const { deviceDesk, printerDesk } = settings;
    for (const each of [settings.desk, deviceDesk, printerDesk, organisation.desk, services.desk]) {
      each.clearMessages();
    }
    unsaved.store.set({ section: next });
  }

  return (
    <Workspace aside="index">
      <Place label="设置">
        <Index
          names={Object.values(SECTIONS)}
          current={section && SECTIONS[section]}
          onChange={(name) => {
            const [next] = Object.entries(SECTIONS).find(([, label]) => label === name) ?? [];
            if (next) open(next as SettingsSection);
          }}
        />
      </Place>
      {content()}
    </Workspace>
  );

  function content(): ReactNode {
    switch (section) {
      case undefined:
        return (
          <Place label="设置" surface="workspace">
            <PanelHeader title="设置" />
            <EmptyState
              ridges
              size="l"
              title="选一项设置"
              description={
                <>
                  改动只在保存后生效。按 <Key>Ctrl /</Key> 查看快捷键
                </>
              }
            />
          </Place>
        );
      case 'device':
        return <DeviceSection settings={settings} />;
      case 'master':
        return <MasterData settings={settings} permissions={session.permissions} />;
      case 'org-staff':
      case 'org-roles':
      case 'org-shops':
        return <OrgAdminPanel key={section} page={section} organisation={organisation} session={session} />;
      default:
        return (
          <Place label={SECTIONS[section]} surface="workspace">
            {section === 'account' && (
              <AccountSection session={session} desk={settings.desk} onAccountUpdated={onAccountUpdated} />
            )}
            {section === 'business' && <BusinessOptionsPanel settings={settings} />}
            {section === 'pricing' && <PricingSection settings={settings} />}
            {section === 'tenant' && <TenantSection settings={settings} />}
            {section === 'services' && (
              <AccountServicesPanel model={services} isSuperAdmin={session.isSuperAdmin} />
            )}
            <Messages>
              <DeskMessages desk={desk} status="passes" />
            </Messages>
          </Place>
        );
    }
  }
}

interface MasterDataProps extends Pick<SessionSnapshot, 'permissions'> {
  readonly settings: Settings;
}

function MasterData({ settings, permissions }: MasterDataProps) {
  const { view } = useStore(settings.store);
  return (
    <MasterDataManager
      title="基础资料"
      permissions={permissions}
      types={['category', 'color', 'size']}
      specAxisLabels={view?.business.tenantSpecAxisLabels ?? undefined}
    />
  );
}

function SettingsScreen({ session }: ScreenProps) {
  const { settingsLoaded, updateSession } = useWorkspaceNavigation();
  const kept = useKeptTexts(session.shopId, { settings: 'settings' });
  if (!kept) return null;
  return (
    <SettingsAdmin
      session={session}
      kept={kept.settings}
      onAccountUpdated={updateSession}
      onSettingsLoaded={settingsLoaded}
    />
  );
}

/** The workspace of settings, for the shell. */
export const SETTINGS_SCREENS = {
  settings: { needsTill: false, Component: SettingsScreen },
} satisfies Record<string, Screen>;
