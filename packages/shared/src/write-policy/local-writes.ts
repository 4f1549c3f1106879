/*
 * Judges a row before it is stored locally: it throws an Error for the first rule that the row
 * breaks and returns nothing when the row passes. The checks go from the table and the form of the
 * row through tenant, shop and author to the permission for the operation. The rules themselves
 * come largely from imported modules, while the order and the exceptions are decided here. For
 * rows that zero the stock of another shop, the caller must first collect evidence from the whole
 * batch and pass it in with the row.
 */
import { hasAnyPermission } from '../access/permissions.ts';
import { toDate } from '../calendar/business-day.ts';
import type { PermissionsByShop } from '../stock/delete-zeroing-permissions.ts';
import {
  collectDeleteInducedBatchEvidence,
  type DeleteInducedBatchEvidence,
  evaluateDeleteInducedCrossShopBypass,
  isDeleteInducedZeroingShape,
} from '../stock/delete-zeroing-sync.ts';
import type { SyncRecord } from '../sync/payload.ts';
import { parseSyncRecord } from '../sync/record-schemas.ts';
import { getDateFieldsForTable, getFkFieldsForTable } from '../sync/table-contract.ts';
import {
  isCrossShopTransferStockMovement,
  isDocumentEventSourcedTable,
  requiresShopPushGuard,
} from '../tables/manifest.ts';
import { SYNC_RECORD_PRINCIPAL_FIELDS, type SyncWrite, type SyncWriteOperation } from './decision.ts';
import { resolveSyncTableAccess, resolveSyncWritePermission } from './sync-writes.ts';

/** The system's own rows are never pushed ("localOnly") or come from a replay that has judged them. */
export type LocalSyncWriteMode = 'userWrite' | 'localOnly' | 'systemReconcile';

/** The user and the shop for which a transaction writes. */
export interface LocalSyncWriteContext {
  /**
   * When this is missing or empty, the tenant of the row is not compared; shopId and userId work
   * the same way for their checks.
   */
  readonly tenantId?: string | undefined;
  readonly shopId?: string | undefined;
  readonly userId?: string | undefined;
  /** The user's permissions in the current shop. */
  readonly permissions?: readonly string[] | undefined;
  /**
   * Needed when a product deletion zeroes stock in another shop, where the permissions of the
   * current shop do not count.
   */
  readonly permissionsByShop?: PermissionsByShop | undefined;
}

export interface LocalSyncWriteOptions {
  readonly mode?: LocalSyncWriteMode | undefined;
  /**
   * Defaults to create, so a caller that updates or deletes must say so or the row is judged by
   * the wrong rule.
   */
  readonly operation?: SyncWriteOperation | undefined;
  readonly context?: LocalSyncWriteContext | undefined;
  /** Collected once for all rows of the transaction. */
  readonly deleteInducedBatchEvidence?: DeleteInducedBatchEvidence | undefined;
}

export type LocalSyncBatchEntry = SyncWrite;

/**
 * Accepts versions 1 to 5 in either case; the nil UUID does not match. Without the global flag,
 * test keeps no position between calls.
 */
export const UUID_REGEX = /^[0-9a-f]{8}-[0-9a-f]{4}-[1-5][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i;

/** Refuses, before it is stored, a row that the server would refuse when it is pushed. */
export function validateLocalSyncWriteRecord(
  table: string,
  record: SyncRecord,
  options: LocalSyncWriteOptions = {},
): void {
  const { mode = 'userWrite', operation = 'create', context } = options;
  if (mode === 'localOnly' || mode === 'systemReconcile') return;
  // The satisfies clause stops compilation when a new mode is added to the type without a branch
  // here, and the throw catches such a value at run time.
  if (mode !== 'userWrite') throw new Error(`Unsupported local sync write mode: ${mode satisfies never}`);

  assertUserWritableSyncTable(table);
  // The parsed result is dropped: this call is here to throw, and the later checks read the record
  // as it was passed in.
  parseSyncRecord(table, record);
  assertFkUuidFields(table, record);
  assertDateFields(table, record);

  // When a newer version replaces a row, the row keeps the name of the user who wrote it.
  const isDemotedVersion =
    operation === 'update' &&
    isDocumentEventSourcedTable(table) &&
    record.isLatest === false &&
    record.isDeleted !== true;
  // Without a context, a row that is not a demoted version still fails further down, because
  // assertWritePolicy requires permissions.
  if (context) {
    assertTenantMatches(table, record, context);
    assertShopMatches(table, record, context, options.deleteInducedBatchEvidence);
    if (!isDemotedVersion) assertPrincipalMatches(table, record, context);
  }
  // A demotion is a side effect of storing the newer version, possibly by another user, so neither
  // the author nor the permission is checked for it. Tenant and shop have been checked by now.
  if (!isDemotedVersion) assertWritePolicy(table, record, operation, context);
}

/**
 * Looks at the table alone, so no permission, not even the wildcard, opens a table that is closed
 * to pushes.
 */
export function assertUserWritableSyncTable(table: string): void {
  const access = resolveSyncTableAccess(table);
  if (!access.writable) throw new Error(`Local sync write denied for ${table}: ${access.denyReason}`);
}

export function isKnownLocalSyncTable(table: string): boolean {
  return resolveSyncTableAccess(table).known;
}

function assertFkUuidFields(table: string, record: SyncRecord): void {
  for (const field of getFkFieldsForTable(table)) {
    const value = record[field];
    if (value == null) continue;
    // Checks form, not presence: null and blank values pass. Other types are turned into text
    // first, so the number 7 is refused as an invalid UUID.
    const id = String(value).trim();
    if (id !== '' && !UUID_REGEX.test(id)) throw new Error(`Invalid UUID in ${field}: ${id}`);
  }
}

function assertDateFields(table: string, record: SyncRecord): void {
  for (const field of getDateFieldsForTable(table)) {
    const value = record[field];
    if (value != null && !isTime(value)) throw new Error(`Invalid date in ${field}: ${String(value)}`);
  }
}

function isTime(value: unknown): boolean {
  if (typeof value === 'string') return toDate(value) !== undefined;
  // Number.isFinite does not convert its argument, so booleans, NaN and infinities fail, while
  // negative times such as -5 pass.
  return value instanceof Date || Number.isFinite(value);
}

function assertTenantMatches(table: string, { tenantId }: SyncRecord, context: LocalSyncWriteContext): void {
  // Only two tenants that are both set can conflict; a row without a tenantId passes this check.
  if (context.tenantId && tenantId && tenantId !== context.tenantId) {
    throw new Error(`Tenant mismatch in ${table}`);
  }
}

function assertShopMatches(
  table: string,
  record: SyncRecord,
  context: LocalSyncWriteContext,
  evidence: DeleteInducedBatchEvidence | undefined,
): void {
  if (!requiresShopPushGuard(table)) return;
  // Comes before the look at the context, so a guarded table needs a shopId even when the context
  // names no shop.
  if (!record.shopId) throw new Error(`Missing shopId in ${table}`);
  if (!context.shopId || record.shopId === context.shopId) return;
  // A transfer moves stock in both of its shops at once.
  if (isCrossShopTransferStockMovement(table, record)) return;
  // The type of context still allows an undefined shopId after the test above; repeating the
  // narrowed value gives the callee a string.
  assertDeleteInducedCrossShopAccess(table, record, { ...context, shopId: context.shopId }, evidence);
}

/** Deleting a product zeroes its stock in every shop, from the one where it happens. */
function assertDeleteInducedCrossShopAccess(
  table: string,
  record: SyncRecord,
  { shopId, permissionsByShop }: LocalSyncWriteContext & { readonly shopId: string },
  batchEvidence: DeleteInducedBatchEvidence | undefined,
): void {
  const mismatch = `Shop mismatch in ${table}`;
  // A row of another shop that does not look like such a zeroing gets the bare mismatch; the
  // messages below tell what a zeroing row lacks.
  if (!isDeleteInducedZeroingShape(table, record)) throw new Error(mismatch);
  if (!permissionsByShop) {
    throw new Error(`${mismatch}: delete-induced cross-shop zeroing requires permissionsByShop`);
  }
  if (!batchEvidence) {
    throw new Error(
      `${mismatch}: delete-induced zeroing requires soft-deleted products in the same push batch`,
    );
  }
  const verdict = evaluateDeleteInducedCrossShopBypass({
    table,
    record,
    requestShopId: shopId,
    batchEvidence,
    permissionsByShop,
  });
  if (!verdict.ok) throw new Error(verdict.message);
  // An ok verdict without a bypass grants no exception, and the row still belongs to another shop,
  // so it is refused.
  if (!verdict.bypass) throw new Error(mismatch);
}

function assertPrincipalMatches(table: string, record: SyncRecord, { userId }: LocalSyncWriteContext): void {
  if (!userId) return;
  for (const field of SYNC_RECORD_PRINCIPAL_FIELDS) {
    const value = record[field];
    // An empty author field passes; a field that is filled in must hold exactly the id of the
    // user.
    if (value != null && value !== '' && value !== userId) {
      throw new Error(`Permission denied for ${table}: ${field} must match authenticated user`);
    }
  }
}

function assertWritePolicy(
  table: string,
  record: SyncRecord,
  operation: SyncWriteOperation,
  context: LocalSyncWriteContext | undefined,
): void {
  // The rule is resolved before the permissions are read, so a row without a rule is refused even
  // for a user with the wildcard.
  const decision = resolveSyncWritePermission({ table, operation, record });
  if (!decision.allowed) {
    throw new Error(`Local sync write denied for ${table}: ${decision.denyReason ?? 'no_policy'}`);
  }
  if (!context?.permissions) {
    throw new Error(`Permission denied for ${table}: permissions are required for user writes`);
  }
  if (!hasAnyPermission(context.permissions, decision.requiredPermissions)) {
    const required = JSON.stringify(decision.requiredPermissions);
    throw new Error(`Permission denied for ${table}: requires ${required}`);
  }
}

/**
 * Groups the entries by table into created and updated rows, the form that the shared collector
 * takes. It needs all rows of the transaction, since the deleted product and the zeroing row
 * arrive as separate entries.
 */
export function collectDeleteInducedBatchEvidenceFromLocalBatch(
  entries: readonly LocalSyncBatchEntry[],
): DeleteInducedBatchEvidence {
  const changes: Record<string, { readonly created: SyncRecord[]; readonly updated: SyncRecord[] }> = {};
  for (const { table, operation, record } of entries) {
    // Hard deletes are left out, because the evidence is about soft deletion, which arrives as a
    // row with isDeleted set.
    if (operation === 'delete') continue;
    changes[table] ??= { created: [], updated: [] };
    changes[table][operation === 'create' ? 'created' : 'updated'].push(record);
  }
  return collectDeleteInducedBatchEvidence(changes);
}
