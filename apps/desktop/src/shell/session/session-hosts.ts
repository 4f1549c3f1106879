/*
 * Builds narrow host objects over one `DesktopSession` for the service families. Each larger host
 * spreads in the guard host, so they all share one generation counter and one way to report a
 * refused login. Values that change during a session are read through functions, while the API
 * clients, which the session sets once, are handed over directly.
 */
import { confirmPreorderV2Checkout } from '@marwinto/client-core/server';
import {
  type MediaAiHost,
  type OrgAdminHost,
  resolvePermissionContext,
  type SessionGuardHost,
  type SessionSettingsHost,
  type SharePreordersHost,
} from '../services/index.ts';
import type { DesktopSession } from './desktop-session.ts';

/** Windows on the session: each family of services sees what it needs, as it is at the moment of looking. */

export function guardHostOf(session: DesktopSession): SessionGuardHost {
  return {
    getGeneration: session.guard.getGeneration,
    isGenerationCurrent: session.guard.isGenerationCurrent,
    // Ends whichever login is held at the time of the call. `endRevokedLogin` compares no
    // generations, so the caller must first make sure that the refusal belongs to the current one.
    onUnauthorized: (refusal) => session.endRevokedLogin(refusal),
    getPermissionContext: () => resolvePermissionContext(session.loginData),
  };
}

export function settingsHostOf(session: DesktopSession): SessionSettingsHost {
  const { v2Client, settingsApi } = session.clients;
  return {
    ...guardHostOf(session),
    v2Client,
    settingsApi,
    // A function, because the session replaces its login object on every update and a copied value
    // would go stale.
    getLoginData: () => session.loginData,
    caches: session.caches,
  };
}

export function orgAdminHostOf(session: DesktopSession): OrgAdminHost {
  const { api, v2Client, orgApi, wechatApi } = session.clients;
  return {
    ...guardHostOf(session),
    api,
    v2Client,
    orgApi,
    wechatApi,
    platform: session.platform,
    getSnapshot: () => session.snapshot(),
    refreshProfileShops: () => session.refreshProfileShops(),
    caches: session.caches,
    submissionKeys: session.submissionKeys,
  };
}

export function sharePreordersHostOf(session: DesktopSession): SharePreordersHost {
  const { shareApi, preorderApi } = session.clients;
  return {
    ...guardHostOf(session),
    shareApi,
    preorderApi,
    getLoginData: () => session.loginData,
    requireActiveShopId: (...permission) => session.requireActiveShopId(...permission),
    getPreorderAttempt: () => session.preorderAttempt,
    setPreorderAttempt: (next) => {
      session.preorderAttempt = next;
    },
    runConfirmPreorderCheckout: confirmPreorderV2Checkout,
  };
}

export function mediaAiHostOf(session: DesktopSession): MediaAiHost {
  const { v2Client, mediaApi, arrivalsApi } = session.clients;
  return {
    ...guardHostOf(session),
    v2Client,
    requestJson: session.requestJson,
    mediaApi,
    arrivalsApi,
    getAuthContext: () => session.getAuthContext(),
    // The generation is part of the key, so leaving a shop and coming back gives a new owner:
    // `[3,"t","a"]`, then `[4,"t","b"]`, then `[5,"t","a"]`. Without a login both ids are null.
    getMediaOwnerKey: () => {
      const { tenantId = null, shopId = null } = session.snapshot() ?? {};
      return JSON.stringify([session.guard.getGeneration(), tenantId, shopId]);
    },
    getMediaCache: () => session.mediaCache,
    setMediaCache: (next) => {
      session.mediaCache = next;
    },
  };
}
