import { permissionDeniedMessage } from '@marwinto/shared/access';
import { SYNC_ERROR_CODES, type SyncErrorCode } from '@marwinto/shared/errors';
import {
  collectDeleteInducedBatchEvidence,
  type DeleteInducedBatchEvidence,
  mergeDeleteInducedSkuProductLinks,
} from '@marwinto/shared/stock';
import type { SyncChangeSet } from '@marwinto/shared/sync';
import { isDocumentEventSourcedDetailTable, isDocumentEventSourcedTable } from '@marwinto/shared/tables';
import {
  evaluateDocumentShopPushGuard,
  evaluateShopPushGuard,
  evaluateSyncWritePermissionGuard,
  evaluateTenantPushGuard,
  findPaymentAllocationFrozenFieldChange,
  getSyncWriteRequiredPermissions,
  isPaymentAllocationHeaderTable,
  requiresPaymentAllocationFieldScope,
  type SyncGuardResult,
} from '@marwinto/shared/write-policy';
import { type PushContext, type PushedRow, textField } from './batch.ts';
import type { Verdict } from './verdict.ts';

const SENTENCES: Partial<Record<SyncErrorCode, string>> = {
  TENANT_MISMATCH: '该记录属于其他商户，不能写入',
  SHOP_MISMATCH: '该记录属于其他门店，不能在当前门店写入',
};

/** Whether the user may write the row, in this shop and in the own name. */
export function checkGuards(
  context: PushContext,
  batch: readonly PushedRow[],
  changes: SyncChangeSet,
  verdict: Verdict,
): void {
  const evidence = readEvidence(context, batch, changes);
  for (const row of batch) {
    if (!verdict.isOpen(row)) continue;
    const refusal = findRefusal(context, row, evidence);
    if (refusal.ok) continue;
    const { code, field, message } = refusal;
    verdict.reject(row, {
      code,
      field,
      message: SENTENCES[code] ?? permissionSentence(row),
      context: { detail: message },
    });
  }
}

function findRefusal(
  context: PushContext,
  row: PushedRow,
  batchEvidence: DeleteInducedBatchEvidence,
): SyncGuardResult {
  const { tenantId, userId, shopId: requestShopId, permissionsByShop } = context;
  const { table, record, operation } = row;
  const tenant = evaluateTenantPushGuard({
    table,
    record,
    tenantId,
    existingRowTenantId: row.foreignTenantId,
  });
  if (!tenant.ok) return tenant;

  const deleteInduced = { batchEvidence, permissionsByShop };
  const shop = isDocumentEventSourcedTable(table)
    ? evaluateDocumentShopPushGuard({
        table,
        record,
        requestShopId,
        deleteInduced,
        hasBillNo: textField(row, 'billNo') !== '',
        isDetailTable: isDocumentEventSourcedDetailTable(table),
      })
    : evaluateShopPushGuard({ table, record, requestShopId, deleteInduced, allowCrossShopTransfer: true });
  if (!shop.ok) return shop;

  const permissions = permissionsFor(context, row);
  const right = evaluateSyncWritePermissionGuard({ table, operation, record, permissions, userId });
  return right.ok ? checkPaymentScope(context, row, permissions) : right;
}

/** A sale that was made before its right was taken away has been paid: it counts, however late it arrives. */
function permissionsFor(
  { permissions, pastRights }: PushContext,
  { operation, record }: PushedRow,
): readonly string[] {
  if (operation !== 'create') return permissions;
  const rightsOfThen = pastRights.filter(({ until }) => Number(record.createdAt) < until);
  return [...permissions, ...rightsOfThen.flatMap((rights) => rights.permissions)];
}

/** Who may only settle a document changes nothing else of it. */
function checkPaymentScope(
  { backend, tenantId }: PushContext,
  row: PushedRow,
  permissions: readonly string[],
): SyncGuardResult {
  const { table, record } = row;
  if (!isPaymentAllocationHeaderTable(table)) return { ok: true };
  if (!requiresPaymentAllocationFieldScope({ table, record, permissions })) return { ok: true };
  const versions = backend.rows.select(table, tenantId, { bill_no: textField(row, 'billNo') });
  const head = versions.find(({ isLatest }) => isLatest === true);
  const field = head && findPaymentAllocationFrozenFieldChange({ table, incoming: record, head });
  if (!field) return { ok: true };
  const message = `${field} of ${table} may not change with a payment`;
  return { ok: false, code: SYNC_ERROR_CODES.PERMISSION_DENIED, field, message };
}

function permissionSentence({ table, operation, record }: PushedRow): string {
  const required = getSyncWriteRequiredPermissions({ table, operation, record });
  return required.length > 0 ? permissionDeniedMessage(required) : '该记录不能由客户端写入';
}

/** Deleted products lose their stock in every shop, also when the push doesn't name their SKUs. */
function readEvidence(
  { backend, tenantId }: PushContext,
  batch: readonly PushedRow[],
  changes: SyncChangeSet,
): DeleteInducedBatchEvidence {
  const evidence = collectDeleteInducedBatchEvidence(changes);
  if (evidence.softDeletedProductBusinessIds.size === 0) return evidence;
  const links = batch
    .filter(({ table }) => table === 'stock_movements')
    .flatMap((movement) =>
      backend.rows.select('product_skus', tenantId, { business_id: textField(movement, 'skuBusinessId') }),
    )
    .map((sku) => [String(sku.businessId), String(sku.productBusinessId)] as const);
  return mergeDeleteInducedSkuProductLinks(evidence, new Map(links));
}
