import { ValidationError } from './errors.ts';
import { OFFLINE_WRITE_RULES, type OfflineWriteOperation } from './offline-rules.ts';
import { issueOfflineWritePermit, type OfflineWritePermit } from './write-authority.ts';

export const OFFLINE_WRITE_DENIED_MESSAGE = '当前处于离线模式，仅支持销售开单。请恢复网络后再试。';
export const POST_LOGIN_SYNC_PENDING_MESSAGE = '登录后的数据同步尚未完成，请稍候再操作。';

export class OfflineWriteBlockedError extends ValidationError {
  override readonly name = 'OfflineWriteBlockedError';

  constructor(message = OFFLINE_WRITE_DENIED_MESSAGE) {
    super(message);
  }
}

export class PostLoginSyncPendingError extends ValidationError {
  override readonly name = 'PostLoginSyncPendingError';

  constructor(message = POST_LOGIN_SYNC_PENDING_MESSAGE) {
    super(message);
  }
}

export interface OfflineWritePolicyPorts {
  /** Whether only sales may be written offline. Otherwise being offline blocks nothing. */
  readonly salesOnly: boolean;
  /** Whether the first synchronisation after the login is still to come. */
  readonly pending: () => boolean;
  readonly isOffline: () => Promise<boolean>;
  /** Stands for the context in which a user writes: another value means another context. */
  readonly generation?: () => unknown;
}

export type OfflineWriteBlockReason = 'post_login_sync' | 'offline';
export type PreWriteSyncHook = (operation: OfflineWriteOperation) => Promise<unknown>;

export interface OfflineWritePolicy {
  /** The permit expires when the context changes or another first synchronisation is due. */
  readonly assertOfflineWriteAllowed: (operation: OfflineWriteOperation) => Promise<OfflineWritePermit>;
  readonly isOfflineSalesOnlyPolicyActive: () => Promise<boolean>;
  readonly getOfflineWriteBlockReason: (
    operation: OfflineWriteOperation,
  ) => Promise<OfflineWriteBlockReason | undefined>;
  readonly shouldBlockOfflineCatalogWrite: (isOffline: boolean) => boolean;
  readonly shouldDisableOfflineCatalogExpansion: (isOffline: boolean, scene: string) => boolean;
  /** Replaces the earlier hook. Returns the function that removes this one. */
  readonly registerPreWriteSyncHookCallback: (hook: PreWriteSyncHook) => () => void;
}

/** Decides whether a user may start to write. */
export function createOfflineWritePolicy(ports: OfflineWritePolicyPorts): OfflineWritePolicy {
  let preWriteSync: PreWriteSyncHook | undefined;

  const allowsOnlySales = (isOffline: boolean) => ports.salesOnly && isOffline;
  const isBlocked = (operation: OfflineWriteOperation, isOffline: boolean) =>
    allowsOnlySales(isOffline) && !OFFLINE_WRITE_RULES[operation].offlineAllowed;

  return {
    async assertOfflineWriteAllowed(operation) {
      const generation = ports.generation?.();
      const assertCurrent = () => {
        if (ports.pending() || ports.generation?.() !== generation) throw new PostLoginSyncPendingError();
      };
      const checkConnection = async () => {
        const isOffline = await ports.isOffline();
        assertCurrent();
        if (isBlocked(operation, isOffline)) throw new OfflineWriteBlockedError();
        return isOffline;
      };

      assertCurrent();
      const isOffline = await checkConnection();
      if (!isOffline && preWriteSync && OFFLINE_WRITE_RULES[operation].preWriteSync) {
        try {
          await preWriteSync(operation);
        } catch {
          // The write does not need the news: without them it is checked against what is here.
        }
        await checkConnection();
      }
      return issueOfflineWritePermit(operation, assertCurrent);
    },

    async isOfflineSalesOnlyPolicyActive() {
      return allowsOnlySales(await ports.isOffline());
    },

    async getOfflineWriteBlockReason(operation) {
      if (ports.pending()) return 'post_login_sync';
      return isBlocked(operation, await ports.isOffline()) ? 'offline' : undefined;
    },

    shouldBlockOfflineCatalogWrite: allowsOnlySales,

    shouldDisableOfflineCatalogExpansion: (isOffline, scene) =>
      allowsOnlySales(isOffline) && scene === 'sales',

    registerPreWriteSyncHookCallback(hook) {
      preWriteSync = hook;
      return () => {
        if (preWriteSync === hook) preWriteSync = undefined;
      };
    },
  };
}
