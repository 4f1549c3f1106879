import { matchesPermission, permissionDeniedMessage } from '@marwinto/shared/access';
import type { SyncErrorCode } from '@marwinto/shared/errors';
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
  getSyncWriteRequiredPermissions,
  resolveActualWrite,
  type SyncGuardResult,
  type SyncWrite,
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
  const isNewPartner = ({ table, operation }: PushedRow) =>
    operation === 'create' && (table === 'customers' || table === 'suppliers');
  const newPartners = new Set<unknown>(batch.filter(isNewPartner).map(({ id }) => id));
  for (const row of batch) {
    if (!verdict.isOpen(row)) continue;
    const write = actualWriteOf(context, row, newPartners);
    const refusal = findRefusal(context, row, write, evidence);
    if (refusal.ok) continue;
    const { code, field, message } = refusal;
    verdict.reject(row, {
      code,
      field,
      message: SENTENCES[code] ?? permissionSentence(write),
      context: { detail: message },
    });
  }
}

function actualWriteOf(
  { backend, tenantId }: PushContext,
  row: PushedRow,
  newPartners: ReadonlySet<unknown>,
): SyncWrite {
  const { table, record } = row;
  const isHead = table === 'products' || table === 'product_skus';
  const business_id = textField(row, 'businessId');
  // Under another id, too, it takes the place of the one that is here.
  const stored =
    row.stored ?? (isHead ? backend.rows.selectLive(table, tenantId, { business_id })[0] : undefined);
  const operation = stored && row.operation === 'create' ? 'update' : row.operation;
  const isOfNewPartner = newPartners.has(record.partnerId);
  return resolveActualWrite({ table, operation, record }, { stored, isOfNewPartner });
}

function findRefusal(
  context: PushContext,
  row: PushedRow,
  write: SyncWrite,
  batchEvidence: DeleteInducedBatchEvidence,
): SyncGuardResult {
  const { tenantId, userId, shopId: requestShopId, permissionsByShop } = context;
  const { table, record } = row;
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
  return evaluateSyncWritePermissionGuard({ ...write, permissions, userId });
}

/** The rights to sell, to take goods back and to collect what is owed. */
const RIGHTS_OF_TRADE = ['sales.create', 'sales.return', 'sales.final_payment'] as const;

/** A sale that was made before its right was taken away has been paid: it counts, however late it arrives. */
function permissionsFor(
  { permissions, pastRights }: PushContext,
  { operation, record }: PushedRow,
): readonly string[] {
  if (operation !== 'create') return permissions;
  const rightsOfThen = pastRights.filter(({ until }) => Number(record.createdAt) < until);
  const isHeldThen = (code: string) =>
    rightsOfThen.some((rights) => matchesPermission(rights.permissions, code));
  return [...permissions, ...RIGHTS_OF_TRADE.filter(isHeldThen)];
}

function permissionSentence(write: SyncWrite): string {
  const required = getSyncWriteRequiredPermissions(write);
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
