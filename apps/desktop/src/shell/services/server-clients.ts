/*
 * Builds the server clients of the shell around a single command client. Each API object wraps
 * that same client, so they share its transport, its request ids and its callback for side effects
 * on the session. The caller supplies the transport and the callback, and nothing is sent while
 * the clients are being built.
 */
import { randomUUID } from 'node:crypto';
import {
  AppAuthApi,
  AppMediaApi,
  AppNewArrivalsApi,
  AppOrgAdminApi,
  AppPreorderApi,
  AppShareApi,
  AppSystemSettingsApi,
  AppWeChatMpCustomerApi,
  V2Client,
  type V2Transport,
} from '@marwinto/client-core/server';
import type { AppPlatform, SessionSideEffect } from '@marwinto/shared/server-api';

export interface ServerClients {
  /**
   * The same instance that the API objects use, for commands that are called by name.
   */
  readonly v2Client: V2Client;
  readonly api: AppAuthApi;
  readonly settingsApi: AppSystemSettingsApi;
  readonly orgApi: AppOrgAdminApi;
  readonly shareApi: AppShareApi;
  readonly wechatApi: AppWeChatMpCustomerApi;
  readonly mediaApi: AppMediaApi;
  readonly arrivalsApi: AppNewArrivalsApi;
  readonly preorderApi: AppPreorderApi;
}

/** The clients for all of the shell's requests to the server, over one command client. */
export function createServerClients(
  transport: V2Transport,
  platform: AppPlatform,
  onSessionSideEffect: (effect: SessionSideEffect) => void,
): ServerClients {
  // The function itself is handed over, not one id, so the client can draw a fresh id whenever it
  // needs one.
  const v2Client = new V2Client({ transport, generateRequestId: randomUUID, onSessionSideEffect });
  return {
    v2Client,
    api: new AppAuthApi(v2Client, { deviceType: 'desktop', platform }),
    settingsApi: new AppSystemSettingsApi(v2Client),
    orgApi: new AppOrgAdminApi(v2Client),
    shareApi: new AppShareApi(v2Client),
    wechatApi: new AppWeChatMpCustomerApi(v2Client),
    mediaApi: new AppMediaApi(v2Client),
    arrivalsApi: new AppNewArrivalsApi(v2Client),
    preorderApi: new AppPreorderApi(v2Client),
  };
}
