import type {
  createAuthSessionGuard,
  LoginData,
  MediaAccessCache,
  PreorderCheckoutInput,
} from '@marwinto/client-core/server';
import type { SessionSnapshot } from '@marwinto/shared/bridge';
import type { AppPlatform } from '@marwinto/shared/server-api';
import type { JsonRequest } from '../http/index.ts';
import type { ServerClients } from './server-clients.ts';
import type { SubmissionKeys } from './submission-keys.ts';
import type { TenantCaches } from './tenant-caches.ts';

/** The parts of the session that each family of services may use. They are read anew at each use. */
export interface SessionGuardHost {
  readonly guard: Pick<ReturnType<typeof createAuthSessionGuard>, 'getGeneration' | 'isGenerationCurrent'>;
  readonly loginData: LoginData | null;
  /** Ends the login here, because the server no longer accepts it. */
  endRevokedLogin(refusal?: unknown): void;
}

export interface SessionSettingsHost extends SessionGuardHost {
  readonly clients: Pick<ServerClients, 'v2Client' | 'settingsApi'>;
  readonly caches: TenantCaches;
}

export interface OrgAdminHost extends SessionGuardHost {
  readonly clients: Pick<ServerClients, 'api' | 'v2Client' | 'orgApi' | 'wechatApi'>;
  readonly platform: AppPlatform;
  readonly caches: TenantCaches;
  readonly submissionKeys: SubmissionKeys;
  snapshot(): SessionSnapshot | null;
  refreshProfileShops(): Promise<SessionSnapshot | null>;
}

/** The checkout of a preorder, which may take several tries. */
export interface PreorderAttempt {
  readonly idempotencyKey: string;
  /** The sale of the first try. The same key must always carry the same sale. */
  readonly input?: PreorderCheckoutInput;
}

export interface SharePreordersHost extends SessionGuardHost {
  readonly clients: Pick<ServerClients, 'shareApi' | 'preorderApi'>;
  /** By what is sold: the next preorder may be sold while the last one still has no answer. */
  readonly preorderAttempts: Map<string, PreorderAttempt>;
  requireActiveShopId(permission?: string, permissionMessage?: string): string;
}

/** Signed addresses, for as long as the same user works in the same shop. */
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
  readonly clients: Pick<ServerClients, 'v2Client' | 'mediaApi' | 'arrivalsApi'>;
  mediaCache: MediaCacheSlot | undefined;
  readonly requestJson: (request: JsonRequest) => Promise<unknown>;
  getAuthContext(): AuthContext | undefined;
}
