import type {
  AppAuthApi,
  AppMediaApi,
  AppNewArrivalsApi,
  AppOrgAdminApi,
  AppPreorderApi,
  AppShareApi,
  AppSystemSettingsApi,
  AppWeChatMpCustomerApi,
  confirmPreorderV2Checkout,
  LoginData,
  MediaAccessCache,
  PreorderCheckoutInput,
  V2Client,
} from '@marwinto/client-core/server';
import type { SessionSnapshot } from '@marwinto/shared/bridge';
import type { AppPlatform } from '@marwinto/shared/server-api';
import type { JsonRequest } from '../http/index.ts';
import type { SessionGuardHost } from './guarded-requests.ts';
import type { SubmissionKeys } from './submission-keys.ts';
import type { TenantCaches } from './tenant-caches.ts';

/** What each family of services may reach of the session, always as it is at the moment of asking. */

export interface SessionSettingsHost extends SessionGuardHost {
  readonly v2Client: V2Client;
  readonly settingsApi: AppSystemSettingsApi;
  readonly getLoginData: () => LoginData | null;
  readonly caches: TenantCaches;
}

export interface OrgAdminHost extends SessionGuardHost {
  readonly api: AppAuthApi;
  readonly v2Client: V2Client;
  readonly orgApi: AppOrgAdminApi;
  readonly wechatApi: AppWeChatMpCustomerApi;
  readonly platform: AppPlatform;
  readonly getSnapshot: () => SessionSnapshot | null;
  readonly refreshProfileShops: () => Promise<SessionSnapshot | null>;
  readonly caches: TenantCaches;
  readonly submissionKeys: SubmissionKeys;
}

/** One checkout of a preorder, which may take several tries. */
export interface PreorderAttempt {
  readonly key: string;
  readonly idempotencyKey: string;
  /** What the first try sent: the same key must always carry the same sale. */
  readonly input?: PreorderCheckoutInput;
}

export interface SharePreordersHost extends SessionGuardHost {
  readonly shareApi: AppShareApi;
  readonly preorderApi: AppPreorderApi;
  readonly getLoginData: () => LoginData | null;
  readonly requireActiveShopId: (permission?: string, permissionMessage?: string) => string;
  readonly getPreorderAttempt: () => PreorderAttempt | undefined;
  readonly setPreorderAttempt: (next: PreorderAttempt | undefined) => void;
  readonly runConfirmPreorderCheckout: typeof confirmPreorderV2Checkout;
}

/** Signed addresses, for as long as the owner key stays the same. */
export interface MediaCacheSlot {
  readonly scope: string;
  readonly value: MediaAccessCache;
}

export interface AuthContext {
  readonly token: string;
  readonly tenantId: string;
  readonly userId: string;
  readonly shopId: string;
}

export interface MediaAiHost extends SessionGuardHost {
  readonly v2Client: V2Client;
  readonly requestJson: (request: JsonRequest) => Promise<unknown>;
  readonly mediaApi: AppMediaApi;
  readonly arrivalsApi: AppNewArrivalsApi;
  readonly getAuthContext: () => AuthContext | undefined;
  readonly getMediaOwnerKey: () => string;
  readonly getMediaCache: () => MediaCacheSlot | undefined;
  readonly setMediaCache: (next: MediaCacheSlot) => void;
}
