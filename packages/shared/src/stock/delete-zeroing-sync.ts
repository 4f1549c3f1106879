/*
 * Decides whether a row written for another shop may pass because it zeroes stock of products
 * deleted in the same batch. The batch is first reduced to evidence: deleted products, links from
 * SKU to product, and bill numbers of checks. Links known elsewhere can be merged in before any
 * row is judged. Each row then passes three gates in order: shape, permissions, evidence. A row
 * that fails the first is left to the caller's own shop rule, while one that fails a later gate is
 * refused.
 */
import { SYNC_ERROR_CODES } from '../errors/sync-codes.ts';
import { readField } from '../text/values.ts';
import { REFERENCE_TYPES } from '../vocabulary/codes.ts';
import { evaluateDeleteInducedZeroingAuthz, type PermissionsByShop } from './delete-zeroing-permissions.ts';

/**
 * The checks that zero deleted products belong to every shop that held them, while a device writes and pushes for
 * one shop. These rules let exactly such rows through the guards of the shop.
 */

type StoredRecord = Readonly<Record<string, unknown>>;

/** The rows of one write or push by table, with wire or column names. */
export type DeleteInducedBatchChanges = Readonly<
  Record<
    string,
    | {
        readonly created?: readonly StoredRecord[] | undefined;
        readonly updated?: readonly StoredRecord[] | undefined;
      }
    | undefined
  >
>;

/**
 * Built once from the whole batch and then read for each row, so the outcome does not depend on
 * the order in which rows are judged.
 */
export interface DeleteInducedBatchEvidence {
  readonly softDeletedProductBusinessIds: ReadonlySet<string>;
  readonly skuToProductBusinessId: ReadonlyMap<string, string>;
  readonly inventoryCheckBillNos: ReadonlySet<string>;
}

export type DeleteInducedCrossShopBypass =
  /** Without a bypass, the caller's own rule for shops decides. */
  | { readonly ok: true; readonly bypass: boolean }
  | {
      readonly ok: false;
      readonly code: typeof SYNC_ERROR_CODES.PERMISSION_DENIED | typeof SYNC_ERROR_CODES.SHOP_MISMATCH;
      readonly field: 'shopId';
      readonly message: string;
    };

const NO_BYPASS = { ok: true, bypass: false } as const;
const BYPASS = { ok: true, bypass: true } as const;

/** Whether a row could belong to a check that zeroes stock. */
export function isDeleteInducedZeroingShape(table: string, record: StoredRecord): boolean {
  // A check's own row is not tested for a quantity, so each row of this table has the shape.
  // Permissions and the batch evidence have to narrow it down.
  if (table === 'inventory_checks') return true;
  if (table === 'inventory_check_details') return isZero(readField(record, 'actualQuantity'));
  return table === 'stock_movements' && readField(record, 'referenceType') === REFERENCE_TYPES.CHECK;
}

/**
 * Accepts text as well as numbers, so '0.0000' is zero, and so is blank text, because Number(' ')
 * gives 0. The type test comes first because Number(null) is 0 too, and a missing count must not
 * pass for a count of zero.
 */
function isZero(quantity: unknown): boolean {
  return (typeof quantity === 'number' || typeof quantity === 'string') && Number(quantity) === 0;
}

/**
 * Null or undefined changes give empty evidence, with which objectionTo refuses every row that
 * reaches it.
 */
export function collectDeleteInducedBatchEvidence(
  changes: DeleteInducedBatchChanges | null | undefined,
): DeleteInducedBatchEvidence {
  const softDeletedProductBusinessIds = new Set<string>();
  const skuToProductBusinessId = new Map<string, string>();
  const inventoryCheckBillNos = new Set<string>();
  const link = (skuId: string | undefined, productId: string | undefined) => {
    // A later link for the same SKU replaces an earlier one. Half a link is dropped, so a row
    // without a product cannot erase what another row said.
    if (skuId && productId) skuToProductBusinessId.set(skuId, productId);
  };
  const addBillNo = (record: StoredRecord) => {
    const billNo = readText(record, 'billNo');
    if (billNo) inventoryCheckBillNos.add(billNo);
  };

  for (const product of recordsOf(changes, 'products')) {
    const businessId = readText(product, 'businessId');
    if (businessId && isSoftDeleted(product)) softDeletedProductBusinessIds.add(businessId);
  }
  for (const sku of recordsOf(changes, 'product_skus')) {
    link(readText(sku, 'businessId'), readText(sku, 'productBusinessId'));
  }
  for (const check of recordsOf(changes, 'inventory_checks')) addBillNo(check);
  // Details are read after product_skus, so their product wins where the two disagree. If the SKU
  // row links 'sku' to 'kept' and a detail links it to 'gone', the evidence holds 'gone'.
  for (const detail of recordsOf(changes, 'inventory_check_details')) {
    link(readText(detail, 'skuBusinessId'), readText(detail, 'productBusinessId'));
    // A bill number counts even when only a line carries it and the check itself is not in the
    // batch.
    addBillNo(detail);
  }
  return { softDeletedProductBusinessIds, skuToProductBusinessId, inventoryCheckBillNos };
}

function recordsOf(changes: DeleteInducedBatchChanges | null | undefined, table: string): StoredRecord[] {
  // The defaults cover a table that is absent as well as one with only one of the two lists.
  const { created = [], updated = [] } = changes?.[table] ?? {};
  return [...created, ...updated];
}

function isSoftDeleted(product: StoredRecord): boolean {
  // The flags must be exactly true: a product with is_deleted 1 does not count as deleted unless
  // its event type says so.
  return (
    product.isDeleted === true || product.is_deleted === true || readField(product, 'eventType') === 'deleted'
  );
}

/** Adds what the database knows of SKUs that the batch names without their products. */
export function mergeDeleteInducedSkuProductLinks(
  evidence: DeleteInducedBatchEvidence,
  productIdsBySkuId: ReadonlyMap<string, string>,
): DeleteInducedBatchEvidence {
  // Here the caller gets the same object back, not a copy.
  if (productIdsBySkuId.size === 0) return evidence;
  const links = [...productIdsBySkuId].filter(([skuId, productId]) => skuId && productId);
  // The links given come last and so replace the batch's own for the same SKU. The map is built
  // anew, which leaves the evidence passed in unchanged.
  return { ...evidence, skuToProductBusinessId: new Map([...evidence.skuToProductBusinessId, ...links]) };
}

export function evaluateDeleteInducedCrossShopBypass({
  table,
  record,
  requestShopId,
  batchEvidence,
  permissionsByShop,
}: {
  readonly table: string;
  readonly record: StoredRecord;
  readonly requestShopId: string;
  readonly batchEvidence: DeleteInducedBatchEvidence;
  readonly permissionsByShop: PermissionsByShop;
}): DeleteInducedCrossShopBypass {
  const shopId = readText(record, 'shopId');
  // This has to come before the permission check, or ordinary rows would be refused for lacking
  // rights that only zeroing needs.
  if (!shopId || shopId === requestShopId || !isDeleteInducedZeroingShape(table, record)) return NO_BYPASS;

  // Only the shop of this one row is the target, so each row is judged on its own shop and a right
  // missing elsewhere does not affect it.
  const authz = evaluateDeleteInducedZeroingAuthz({
    actingShopId: requestShopId,
    targetShopIds: [shopId],
    permissionsByShop,
  });
  if (!authz.ok) {
    const where =
      authz.code === 'MISSING_PRODUCT_DELETE_PERMISSION'
        ? 'on acting shop'
        : `on shop ${authz.missingShopIds.join(',')}`;
    return {
      ok: false,
      code: SYNC_ERROR_CODES.PERMISSION_DENIED,
      field: 'shopId',
      message: `Permission denied for delete-induced zeroing: requires ${authz.missingPermission} ${where}`,
    };
  }
  // The evidence is consulted only once the permissions hold, so a caller without them gets
  // PERMISSION_DENIED whatever the batch contains.
  const objection = objectionTo(table, record, batchEvidence);
  if (objection === undefined) return BYPASS;
  return {
    ok: false,
    code: SYNC_ERROR_CODES.SHOP_MISMATCH,
    field: 'shopId',
    message: `Shop mismatch in ${table}: ${objection}`,
  };
}

function objectionTo(
  table: string,
  record: StoredRecord,
  evidence: DeleteInducedBatchEvidence,
): string | undefined {
  // This must stay ahead of the early return for checks below, which would otherwise let a check
  // through with no deleted product in the batch.
  if (evidence.softDeletedProductBusinessIds.size === 0) {
    return 'delete-induced zeroing requires soft-deleted products in the same push batch';
  }
  // A check names no product: its lines do.
  if (table === 'inventory_checks') return undefined;
  const isCovered = isOfDeletedProduct(record, evidence);
  if (table === 'inventory_check_details') {
    return isCovered ? undefined : 'detail SKU is not covered by soft-deleted products in this batch';
  }
  // An empty referenceNo reads as undefined, so billNo is tried in that case too.
  const checkBillNo = readText(record, 'referenceNo') ?? readText(record, 'billNo');
  if (!checkBillNo || !evidence.inventoryCheckBillNos.has(checkBillNo)) {
    return 'movement must reference an inventory_check billNo in the same push batch';
  }
  return isCovered ? undefined : 'movement SKU is not covered by soft-deleted products in this batch';
}

function isOfDeletedProduct(record: StoredRecord, evidence: DeleteInducedBatchEvidence): boolean {
  const skuId = readText(record, 'skuBusinessId') ?? '';
  // A product named on the row itself wins over the link of its SKU. A row that names a kept
  // product is therefore not covered, even if its SKU is linked to a deleted one.
  const productId = readText(record, 'productBusinessId') ?? evidence.skuToProductBusinessId.get(skuId);
  return productId !== undefined && evidence.softDeletedProductBusinessIds.has(productId);
}

/** Reads a field under its wire name, then under its column's. */
function readText(record: StoredRecord, name: string): string | undefined {
  const value = readField(record, name);
  return typeof value === 'string' && value !== '' ? value : undefined;
}
