import { createHash } from 'node:crypto';
import {
  type AppPlatform,
  type AppVersionConfig,
  buildAppVersionPolicy,
  mergeTenantFeatureFlags,
  type V2BootstrapData,
} from '@marwinto/shared/server-api';
import {
  aiAssistantEnabledFromSettings,
  newArrivalsHomeEnabledFromSettings,
  voiceCloudAsrEnabledFromSettings,
} from '@marwinto/shared/tenant';
import type { Backend } from '../backend.ts';
import { loadSettings } from '../settings/handlers.ts';
import { readAllSections } from '../settings/sections.ts';
import { describeUser, permissionsIn, type SignedInUser } from './access.ts';
import { describeInvitations, listInvitations } from './invitations.ts';

/** All that a signed-in client needs to know about itself. Each run of a client begins with it. */
export function readBootstrap(
  backend: Backend,
  user: SignedInUser,
  client: {
    readonly shopId: string | undefined;
    readonly platform: AppPlatform | undefined;
    readonly versions: AppVersionConfig;
  },
): V2BootstrapData {
  const { tenantId, userId } = user;
  const { shops, shopId: defaultShopId, tenantId: _, ...profile } = describeUser(backend, user);
  // A user who has lost the role in the client's shop is sent to the default shop.
  const currentShop = shops.find(({ id }) => id === client.shopId) ?? shops[0] ?? null;
  const tenant = backend.rows.get('tenants', tenantId, tenantId);
  const settings = loadSettings(backend, tenantId);
  return {
    session: {
      state: 'active',
      userLastModified: String(backend.rows.get('users', tenantId, userId)?.lastModified),
      permissionsRevision: digestOf(JSON.stringify([user.isOwner, shops])),
      pendingInvitationsCount: describeInvitations(backend, listInvitations(backend, 'phone', user.phone))
        .length,
      tenantFeatureFlags: mergeTenantFeatureFlags({
        aiAssistantEnabled: aiAssistantEnabledFromSettings(settings),
        voiceInputEnabled: tenant?.voiceInputEnabled,
        newArrivalsHomeEnabled: newArrivalsHomeEnabledFromSettings(settings),
        voiceCloudAsrEnabled: voiceCloudAsrEnabledFromSettings(settings),
      }),
    },
    user: profile,
    tenant: tenant ? { id: tenantId, name: String(tenant.name) } : null,
    shops,
    currentShop,
    permissions: currentShop ? [...permissionsIn(user, currentShop)] : [],
    settings: readAllSections(settings, currentShop?.id ?? defaultShopId),
    capabilities: { wechatMp: { available: false, reason: 'not_configured' } },
    appVersionPolicy: buildAppVersionPolicy(client.versions, client.platform),
  };
}

export function entityTagOf(data: unknown): string {
  return `"${digestOf(JSON.stringify(data))}"`;
}

function digestOf(text: string): string {
  return createHash('sha256').update(text).digest('base64url');
}
