import { matchesPermission, permissionDeniedMessage } from '@marwinto/shared/access';
import { SYNC_ERROR_CODES, type SyncErrorCode } from '@marwinto/shared/errors';
import {
  collectDeleteInducedBatchEvidence,
  type DeleteInducedBatchEvidence,
  mergeDeleteInducedSkuProductLinks,
} from '@marwinto/shared/stock';
import type { SyncRecord } from '@marwinto/shared/sync';
import { isDocumentEventSourcedHeaderTable, isDocumentEventSourcedTable } from '@marwinto/shared/tables';
import {
  CUSTOMER_CREATE_FLOW_RESTORE_ACTION,
  evaluateDocumentShopPushGuard,
  evaluateShopPushGuard,
  evaluateSyncWritePermissionGuard,
  evaluateTenantPushGuard,
  getSyncWriteRequiredPermissions,
  resolveActualWrite,
  type SyncGuardResult,
  type SyncWrite,
} from '@marwinto/shared/write-policy';
import { changesIn, type PushContext, type PushedRow, textField } from './batch.ts';
import type { Verdict } from './verdict.ts';

const SENTENCES: Partial<Record<SyncErrorCode, string>> = {
  TENANT_MISMATCH: '该记录属于其他商户，不能写入',
  SHOP_MISMATCH: '该记录属于其他门店，不能在当前门店写入',
};

/** Checks that the user may write each row, in this shop and in the own name. */
export function checkGuards(context: PushContext, batch: readonly PushedRow[], verdict: Verdict): void {
  const evidence = readEvidence(context, batch);
  const isNewPartner = ({ table, operation }: PushedRow) =>
    operation === 'create' && (table === 'customers' || table === 'suppliers');
  const newPartners = new Set<unknown>(batch.filter(isNewPartner).map(({ id }) => id));
  const soldGoods = findNewGoodsThatWereSold(batch);
  for (const row of batch) {
    if (!verdict.isOpen(row) || isOfLostBill(row)) continue;
    const write = actualWriteOf(context, row, newPartners);
    const permissions = permissionsFor(context, write, soldGoods);
    const refusal = findRefusal({ ...context, permissions }, row, write, evidence);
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

/** A change of a first version that isn't here any more. It is refused with its bill, and no right is missing. */
function isOfLostBill({ table, operation, isListedAsNew, record }: PushedRow): boolean {
  const isChange = operation === 'create' && !isListedAsNew;
  return isChange && isDocumentEventSourcedHeaderTable(table) && record.sequence === 1;
}

function actualWriteOf(
  { backend, tenantId }: PushContext,
  row: PushedRow,
  newPartners: ReadonlySet<unknown>,
): SyncWrite {
  const { table, isBroughtBack } = row;
  const mark = isBroughtBack ? { syncWriteAction: CUSTOMER_CREATE_FLOW_RESTORE_ACTION } : undefined;
  const record: SyncRecord = { ...row.record, ...mark };
  const isHead = table === 'products' || table === 'product_skus';
  const business_id = textField(row, 'businessId');
  // A new row of a known product or SKU takes its place, and counts as a change.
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
  const { tenantId, userId, shopId: requestShopId, permissions, permissionsByShop } = context;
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
        // Records are complete here, so a document has to name its shop as its lines do.
        isDetailTable: true,
      })
    : evaluateShopPushGuard({ table, record, requestShopId, deleteInduced, allowCrossShopTransfer: true });
  if (!shop.ok) return shop;

  const permission = evaluateSyncWritePermissionGuard({ ...write, permissions, userId });
  return permission.ok ? evaluateAuthor(row, userId) : permission;
}

/** The first author of money tells in whose drawer it lies, so nobody may write another user's name. */
function evaluateAuthor({ operation, record }: PushedRow, userId: string): SyncGuardResult {
  const { createdBy, sequence = 1 } = record;
  if (operation !== 'create' || sequence !== 1 || !createdBy || createdBy === userId) return { ok: true };
  const message = 'createdBy must match authenticated user';
  return { ok: false, code: SYNC_ERROR_CODES.PERMISSION_DENIED, field: 'createdBy', message };
}

/** The rights to sell, to take goods back, to collect debts, and to enter new customers. */
const RIGHTS_OF_TRADE = ['sales.create', 'sales.return', 'sales.final_payment', 'customer.create'] as const;

/** The user's rights for a row. A sale that was made before its right was taken away is paid, so it still counts. */
function permissionsFor(
  context: PushContext,
  { table, operation, record }: SyncWrite,
  newGoods: ReadonlySet<string>,
): readonly string[] {
  const isBroughtBack =
    table === 'customers' && record.syncWriteAction === CUSTOMER_CREATE_FLOW_RESTORE_ACTION;
  if (operation !== 'create' && !isBroughtBack) return context.permissions;
  const isOfNewGoods = NAMES_OF_PRODUCT.some((field) => newGoods.has(String(record[field])));
  return permissionsAt(
    context,
    record,
    isOfNewGoods ? [...RIGHTS_OF_TRADE, 'goods.product.create'] : undefined,
  );
}

/** The user's rights, and those of some others that he still had when the row was made. */
export function permissionsAt(
  { permissions, pastRights }: PushContext,
  { createdAt }: SyncRecord,
  counting: readonly string[] = RIGHTS_OF_TRADE,
): readonly string[] {
  // Within the same millisecond the order is unknown, so the user keeps the right.
  const rightsOfThen = pastRights.filter(({ until }) => Number(createdAt) <= until);
  const isHeldThen = (code: string) =>
    rightsOfThen.some((rights) => matchesPermission(rights.permissions, code));
  return [...permissions, ...counting.filter(isHeldThen)];
}

/** The fields that name the product in its own rows, in those that hang on it, in its opening stock and its log. */
const NAMES_OF_PRODUCT = ['businessId', 'productBusinessId', 'referenceNo', 'resourceId'] as const;

const SOLD_LINES = ['sales_order_details', 'sales_exchange_out_details'];

/** The new products that are sold in the same push: without them nobody could tell what was sold. */
function findNewGoodsThatWereSold(batch: readonly PushedRow[]): ReadonlySet<string> {
  const soldLines = batch.filter(({ table }) => SOLD_LINES.includes(table));
  const sold = new Set(soldLines.map((line) => textField(line, 'productBusinessId')));
  const products = batch.filter(({ table, operation }) => table === 'products' && operation === 'create');
  return new Set(products.map((row) => textField(row, 'businessId')).filter((id) => sold.has(id)));
}

function permissionSentence(write: SyncWrite): string {
  const required = getSyncWriteRequiredPermissions(write);
  return required.length > 0 ? permissionDeniedMessage(required) : '该记录不能由客户端写入';
}

/** The evidence that stock goes because its product is deleted, also when the push doesn't name the SKUs. */
function readEvidence(
  { backend, tenantId }: PushContext,
  batch: readonly PushedRow[],
): DeleteInducedBatchEvidence {
  const evidence = collectDeleteInducedBatchEvidence(changesIn(batch));
  if (evidence.softDeletedProductBusinessIds.size === 0) return evidence;
  const links = batch
    .filter(({ table }) => table === 'stock_movements')
    .flatMap((movement) =>
      backend.rows.select('product_skus', tenantId, { business_id: textField(movement, 'skuBusinessId') }),
    )
    .map((sku) => [String(sku.businessId), String(sku.productBusinessId)] as const);
  return mergeDeleteInducedSkuProductLinks(evidence, new Map(links));
}
