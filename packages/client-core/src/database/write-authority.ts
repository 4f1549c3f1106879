import type { LocalSyncWriteContext, LocalSyncWriteMode } from '@marwinto/shared/write-policy';
import type { OfflineWriteOperation } from './offline-rules.ts';

/** Says that a user may start an operation now. */
export interface OfflineWritePermit {
  readonly operation: OfflineWriteOperation;
}

/** The user who writes, and the shop. Rows of other tenants, shops and users are refused. */
export interface SyncWriteContext extends LocalSyncWriteContext {
  readonly tenantId: string;
  /** Absent for master data, whose rows carry no user: then no row's user is compared. */
  readonly userId?: string | undefined;
  /** The user's permissions in the shop; `*` grants everything. */
  readonly permissions: readonly string[];
}

/**
 * How the rows of a write are treated: a user's are judged and pushed, the system's are either pushed as they are or
 * stay on this device.
 */
export type DbWriteMode = LocalSyncWriteMode;

export interface UserWriteAuthority {
  readonly mode: 'userWrite';
  readonly offlineOp: OfflineWriteOperation;
  readonly syncContext: SyncWriteContext;
}

export type SystemWriteReason = 'projection_rebuild' | 'sync_replay' | 'local_metadata';

export interface SystemWriteAuthority {
  readonly mode: Exclude<DbWriteMode, 'userWrite'>;
  readonly reason: SystemWriteReason;
  /** The context of the document that is reconciled. */
  readonly syncContext?: SyncWriteContext | undefined;
}

/** The proof that a write may happen. Only this module makes one that holds. */
export type DbWriteAuthority = UserWriteAuthority | SystemWriteAuthority;

/** Throws when the write context is no longer the one in which the permit was given. */
type Validator = () => void;

// A permit that is not in here wasn't issued by this module, whatever it looks like.
const permitValidators = new WeakMap<object, Validator>();
const authorityValidators = new WeakMap<object, Validator>();

/** Only the offline write policy may issue permits. */
export function issueOfflineWritePermit(
  operation: OfflineWriteOperation,
  validator: Validator,
): OfflineWritePermit {
  return issue(permitValidators, { operation }, validator);
}

/** The authority expires together with the permit. */
export function authorizeUserSyncWrite(
  permit: OfflineWritePermit,
  syncContext: SyncWriteContext,
): UserWriteAuthority {
  const validator = permitValidators.get(permit);
  if (!validator) {
    throw new Error('Missing or forged OfflineWritePermit: obtain one via assertOfflineWriteAllowed(...)');
  }
  if (!syncContext.tenantId) throw new Error('A user write names its tenant');
  return issueUserAuthority(permit.operation, syncContext, validator);
}

/** Authorises writes of documents and other rows that belong to one shop. */
export function authorizeRequiredUserSyncWrite(
  permit: OfflineWritePermit,
  syncContext: SyncWriteContext & { readonly shopId: string; readonly userId: string },
): UserWriteAuthority {
  if (!syncContext.shopId || !syncContext.userId)
    throw new Error('A write to a shop names the shop and user');
  return authorizeUserSyncWrite(permit, syncContext);
}

/** A cancellation can leave the shop open until its document is read: see `withUserWriteAuthorityShopId`. */
export const authorizeCancelSyncWrite = authorizeUserSyncWrite;

/** The same authority for the given shop, unless it names one already. */
export function withUserWriteAuthorityShopId(
  authority: DbWriteAuthority,
  shopId: string,
): UserWriteAuthority {
  const validator = validate(authority);
  if (authority.mode !== 'userWrite') throw new Error('Expected UserWriteAuthority when deriving shopId');
  const { offlineOp, syncContext } = authority;
  return issueUserAuthority(offlineOp, { ...syncContext, shopId: syncContext.shopId ?? shopId }, validator);
}

/** Without a mode, the rows stay on this device. */
export function authorizeSystemSyncWrite(
  reason: SystemWriteReason,
  { mode = 'localOnly', syncContext }: Partial<Omit<SystemWriteAuthority, 'reason'>> = {},
): SystemWriteAuthority {
  const context = syncContext && frozenCopy(syncContext);
  return issue(authorityValidators, { mode, reason, syncContext: context }, () => undefined);
}

/** Throws unless the authority was made here and still holds. */
export function assertValidDbWriteAuthority(authority: DbWriteAuthority): void {
  validate(authority);
}

function validate(authority: DbWriteAuthority): Validator {
  const validator = authorityValidators.get(authority);
  if (!validator) {
    throw new Error(
      'Missing or forged DbWriteAuthority: obtain a UserWriteAuthority via assertOfflineWriteAllowed(...) or a SystemWriteAuthority via authorizeSystemSyncWrite(...)',
    );
  }
  validator();
  return validator;
}

function issueUserAuthority(
  offlineOp: OfflineWriteOperation,
  syncContext: SyncWriteContext,
  validator: Validator,
): UserWriteAuthority {
  const authority = { mode: 'userWrite', offlineOp, syncContext: frozenCopy(syncContext) } as const;
  return issue(authorityValidators, authority, validator);
}

/** Copies the context, so that a later change of the caller's list of permissions changes no authority. */
function frozenCopy(context: SyncWriteContext): SyncWriteContext {
  const copy = structuredClone(context);
  Object.freeze(copy.permissions);
  return Object.freeze(copy);
}

function issue<Proof extends object>(
  validators: WeakMap<object, Validator>,
  proof: Proof,
  validator: Validator,
): Readonly<Proof> {
  validators.set(proof, validator);
  return Object.freeze(proof);
}
