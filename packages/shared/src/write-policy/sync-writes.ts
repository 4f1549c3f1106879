/*
 * Decides which permissions a write to a synchronised table needs. A request first passes the
 * table check, which refuses closed and unknown tables; the manifest entry's policy key then picks
 * the rule that judges the record. The permission list and the yes-or-no answer are both derived
 * from that one decision, so they can't drift apart.
 */
import { hasAnyPermission } from '../access/permissions.ts';
import type { SyncRecord } from '../sync/payload.ts';
import { SYNC_PUSH_DENY_TABLES } from '../tables/manifest.ts';
import {
  getSyncManifestEntry,
  isSyncManifestTable,
  type SyncManifestEntry,
} from '../tables/manifest-entries.ts';
import { deny, type SyncWriteDecision, type SyncWriteOperation, type SyncWriteRule } from './decision.ts';
import { resolveDocumentWritePermission } from './document-writes.ts';
import { resolveLedgerWritePermission } from './ledger-writes.ts';
import { resolveMasterDataWritePermission } from './master-data-writes.ts';
import { resolveProductWritePermission } from './product-writes.ts';

export interface SyncWriteRequest {
  readonly table: string;
  /** Default: "create". */
  readonly operation?: SyncWriteOperation | undefined;
  readonly record?: SyncRecord | null | undefined;
}

export type SyncTableAccess =
  | { readonly known: true; readonly writable: true }
  | { readonly known: true; readonly writable: false; readonly denyReason: 'push_denied' }
  | { readonly known: false; readonly writable: false; readonly denyReason: 'unknown_table' };

const WRITABLE: SyncTableAccess = { known: true, writable: true };
const PUSH_DENIED: SyncTableAccess = { known: true, writable: false, denyReason: 'push_denied' };
const UNKNOWN_TABLE: SyncTableAccess = { known: false, writable: false, denyReason: 'unknown_table' };

const NO_FIELDS: SyncRecord = {};

/**
 * Typed over the manifest's policy keys, so a new key doesn't compile until it has a rule here.
 */
const PROVIDERS: Readonly<Record<SyncManifestEntry['writePolicyKey'], SyncWriteRule>> = {
  document_event_sourced: resolveDocumentWritePermission,
  product_lww: resolveProductWritePermission,
  lww: resolveMasterDataWritePermission,
  append_only: resolveLedgerWritePermission,
};

export function getSyncWritePolicyProvider(
  writePolicyKey: SyncManifestEntry['writePolicyKey'],
): SyncWriteRule {
  return PROVIDERS[writePolicyKey];
}

export function resolveSyncTableAccess(table: string): SyncTableAccess {
  // Asked before the manifest, so a table in this set is 'push_denied' even if the manifest
  // doesn't list it.
  if (SYNC_PUSH_DENY_TABLES.has(table)) return PUSH_DENIED;
  if (!isSyncManifestTable(table)) return UNKNOWN_TABLE;
  // An entry can also close its own table, without being in the set above.
  return getSyncManifestEntry(table).pushDenied ? PUSH_DENIED : WRITABLE;
}

/** Commands, the local database and the server's push all ask this one rule which permissions a write needs. */
export function resolveSyncWritePermission({
  table,
  operation = 'create',
  record,
}: SyncWriteRequest): SyncWriteDecision {
  const access = resolveSyncTableAccess(table);
  // Has to come before the manifest lookup below, which is meant for known tables only.
  if (!access.writable) return deny(access.denyReason);
  const resolve = getSyncWritePolicyProvider(getSyncManifestEntry(table).writePolicyKey);
  // Rules get a record in any case: null and undefined become an empty one, so its fields are
  // merely absent.
  return resolve({ table, operation, record: record ?? NO_FIELDS });
}

/**
 * Empty for a denied write too: don't read an empty list as "no permission needed".
 */
export function getSyncWriteRequiredPermissions(request: SyncWriteRequest): readonly string[] {
  return resolveSyncWritePermission(request).requiredPermissions;
}

/**
 * One of the required permissions is enough, not all of them.
 */
export function canPerformSyncWrite(permissions: readonly string[], request: SyncWriteRequest): boolean {
  return hasAnyPermission(permissions, getSyncWriteRequiredPermissions(request));
}
