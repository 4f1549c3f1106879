/*
 * Judges whether a pushed record may be written, by the user's permissions, the tenant and the
 * shop. Each guard returns PASSED or a refusal with a code and message, and the caller combines
 * them. The permission guard goes on to check that the record names the authenticated user. The
 * two shop guards differ in when they require a shop, and share the step that handles a record of
 * another shop. Fields are read under both their wire and column names, while refusals report the
 * wire name.
 */
import { hasAnyPermission } from '../access/permissions.ts';
import { SYNC_ERROR_CODES, type SyncErrorCode } from '../errors/sync-codes.ts';
import type { PermissionsByShop } from '../stock/delete-zeroing-permissions.ts';
import {
  type DeleteInducedBatchEvidence,
  evaluateDeleteInducedCrossShopBypass,
} from '../stock/delete-zeroing-sync.ts';
import { readSyncRecordField } from '../sync/identity-conflicts.ts';
import { keysToCamelPlain, type SyncRecord } from '../sync/payload.ts';
import { isCrossShopTransferStockMovement, requiresShopPushGuard } from '../tables/manifest.ts';
import { camelToSnake } from '../text/key-case.ts';
import { SYNC_RECORD_PRINCIPAL_FIELDS, type SyncWriteOperation } from './decision.ts';
import { resolveSyncWritePermission } from './sync-writes.ts';

export type SyncGuardResult =
  | { readonly ok: true }
  | {
      readonly ok: false;
      readonly code: SyncErrorCode;
      readonly message: string;
      readonly field?: string;
    };

/** Lets a push that deletes products zero their stock in other shops. */
export interface DeleteInducedPush {
  readonly batchEvidence: DeleteInducedBatchEvidence;
  readonly permissionsByShop: PermissionsByShop;
}

interface ShopGuardInput {
  readonly table: string;
  readonly record: SyncRecord;
  readonly requestShopId: string;
  readonly deleteInduced?: DeleteInducedPush | undefined;
}

const PASSED: SyncGuardResult = { ok: true };

export function evaluateSyncWritePermissionGuard({
  table,
  operation,
  record,
  permissions,
  userId,
}: {
  readonly table: string;
  readonly operation: SyncWriteOperation;
  /** Absent for a delete by id. */
  readonly record?: SyncRecord | null | undefined;
  readonly permissions: readonly string[];
  readonly userId: string;
}): SyncGuardResult {
  // The policy reads wire names alone, and a record may come in column names.
  const wireRecord = record && { ...keysToCamelPlain(record), ...record };
  // Where a record carries a field under both names, the value under its wire name is the one
  // judged, because the original is spread last.
  const decision = resolveSyncWritePermission({ table, operation, record: wireRecord });
  // A denied write is refused before permissions are looked at, so not even the wildcard gets it
  // through.
  if (!decision.allowed) {
    return permissionDenied(`Push denied for ${table}: ${decision.denyReason ?? 'no_policy'}`);
  }
  if (!hasAnyPermission(permissions, decision.requiredPermissions)) {
    const required = JSON.stringify(decision.requiredPermissions);
    return permissionDenied(`Permission denied for ${table}: requires ${required}`);
  }
  // The principal is checked on the record as it came, since readField knows both names itself.
  return record ? evaluateSyncRecordPrincipal(table, record, userId) : PASSED;
}

export function evaluateSyncRecordPrincipal(
  table: string,
  record: SyncRecord,
  userId: string,
): SyncGuardResult {
  // The first field that names someone else is reported, in the order of the list. An empty text
  // means that the record doesn't name a principal there, which is accepted.
  const field = SYNC_RECORD_PRINCIPAL_FIELDS.find((name) => {
    const principal = readField(record, name);
    return principal !== '' && principal !== userId;
  });
  if (field === undefined) return PASSED;
  return {
    ...permissionDenied(`Permission denied for ${table}: ${field} must match authenticated user`),
    field,
  };
}

function permissionDenied(message: string) {
  return { ok: false, code: SYNC_ERROR_CODES.PERMISSION_DENIED, message } as const;
}

export function evaluateTenantPushGuard({
  table,
  record,
  tenantId,
  existingRowTenantId,
}: {
  readonly table: string;
  readonly record: SyncRecord;
  readonly tenantId: string;
  /** The tenant of the stored row that the record would replace. */
  readonly existingRowTenantId?: string | null | undefined;
}): SyncGuardResult {
  const isForeign = (id: string) => id !== '' && id !== tenantId;
  if (isForeign(readField(record, 'tenantId'))) return tenantMismatch(table, 'tenantId');
  // A row of tenants is identified by its own id, so that id has to match as well.
  if (table === 'tenants' && isForeign(readField(record, 'id'))) return tenantMismatch(table, 'id');
  // This holds even when the record names the right tenant; otherwise a push could take over
  // another tenant's row. Null means that no stored tenant was given. Unlike in the record, an
  // empty text here counts as a mismatch.
  if (existingRowTenantId != null && existingRowTenantId !== tenantId) {
    return tenantMismatch(table, 'tenantId');
  }
  return PASSED;
}

function tenantMismatch(table: string, field: string): SyncGuardResult {
  return { ok: false, code: SYNC_ERROR_CODES.TENANT_MISMATCH, field, message: `Tenant mismatch in ${table}` };
}

export function evaluateShopPushGuard(
  input: ShopGuardInput & { readonly allowCrossShopTransfer?: boolean | undefined },
): SyncGuardResult {
  const { table, record, requestShopId, allowCrossShopTransfer } = input;
  if (!requiresShopPushGuard(table)) return PASSED;
  const shopId = readField(record, 'shopId');
  // Unlike a missing tenant, a missing shop is refused, because the row couldn't be assigned to
  // one.
  if (shopId === '') return missingShop(table);
  if (shopId === requestShopId) return PASSED;
  // Both are needed: the caller's consent and a row that is itself a transfer between shops.
  if (allowCrossShopTransfer && isCrossShopTransferStockMovement(table, record)) return PASSED;
  return judgeOtherShop(input);
}

/** For rows of event-sourced documents, which are keyed by their bill number. */
export function evaluateDocumentShopPushGuard(
  input: ShopGuardInput & { readonly hasBillNo: boolean; readonly isDetailTable: boolean },
): SyncGuardResult {
  const { table, record, requestShopId, hasBillNo, isDetailTable } = input;
  if (!hasBillNo) return PASSED;
  const shopId = readField(record, 'shopId');
  // Only detail rows must name their shop; a header without one passes.
  if (shopId === '') return isDetailTable ? missingShop(table) : PASSED;
  return shopId === requestShopId ? PASSED : judgeOtherShop(input);
}

/**
 * Refuses a record of another shop unless the push's product deletions explain it. Both shop
 * guards end here, so a new exception added here applies to both.
 */
function judgeOtherShop({ table, record, requestShopId, deleteInduced }: ShopGuardInput): SyncGuardResult {
  if (deleteInduced) {
    const verdict = evaluateDeleteInducedCrossShopBypass({ table, record, requestShopId, ...deleteInduced });
    // There are three outcomes. A refusal is returned as it is, so a missing goods.product.delete
    // reads as PERMISSION_DENIED and not as a shop mismatch. A granted bypass passes, and a
    // verdict that is ok without a bypass falls through to the mismatch.
    if (!verdict.ok) return verdict;
    if (verdict.bypass) return PASSED;
  }
  return shopMismatch(`Shop mismatch in ${table}`);
}

function missingShop(table: string): SyncGuardResult {
  return shopMismatch(`Missing shopId in ${table}`);
}

function shopMismatch(message: string): SyncGuardResult {
  return { ok: false, code: SYNC_ERROR_CODES.SHOP_MISMATCH, field: 'shopId', message };
}

/** Reads a field under its wire name, then under its column's. */
function readField(record: SyncRecord, field: string): string {
  return readSyncRecordField(record, field, camelToSnake(field));
}
