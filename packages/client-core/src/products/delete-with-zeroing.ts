import type { Database } from '@marwinto/object-store';
import {
  buildDeleteInducedInventoryCheckRemark,
  type DeleteInducedZeroingShopPlan,
  evaluateDeleteInducedZeroingAuthz,
  type PermissionsByShop,
  planDeleteInducedInventoryZeroing,
} from '@marwinto/shared/stock';
import {
  INVENTORY_SALE_PRODUCT_CODE,
  SYSTEM_SEED_PROTECTED_ERROR_CODE,
  systemSeedProductProtectedMessage,
} from '@marwinto/shared/tenant';
import type { StockWriteCostPolicyService } from '../cost/index.ts';
import {
  AppError,
  authorizeRequiredUserSyncWrite,
  dbWriteTransaction,
  type OfflineWritePolicy,
} from '../database/index.ts';
import {
  type EventStore,
  generateFreeBillNo,
  loadDocumentLineSnapshotsBySkuBusinessIds,
} from '../documents/index.ts';
import { type PreparedInventoryCheck, prepareInventoryCheckOps } from '../inventory/index.ts';
import type { OperationLogService } from '../master-data/index.ts';
import { PRODUCT_GONE } from './commands.ts';
import { collectNonZeroSkuShopBalancesForProducts, readShopNames } from './delete-precheck.ts';
import {
  loadProductSoftDeleteEntries,
  partitionDeletableProductIds,
  prepareProductSoftDeleteOps,
} from './soft-delete.ts';

export interface ZeroingDeleteDependencies {
  readonly database: Database;
  readonly offlineWrites: OfflineWritePolicy;
  readonly events: EventStore;
  readonly log: OperationLogService;
  readonly costs: StockWriteCostPolicyService;
}

export interface ZeroingDeleteParams {
  readonly tenantId: string;
  readonly userId: string;
  /** The shop where the user works. */
  readonly shopId: string;
  readonly permissions: readonly string[];
  /** The user's permissions in each shop that he belongs to. */
  readonly permissionsByShop: PermissionsByShop;
  readonly productBusinessIds: readonly string[];
  readonly shopNameById?: Readonly<Record<string, string>> | undefined;
}

export interface ZeroingDelete {
  readonly deleted: readonly string[];
  /** The numbers of the checks, one for each shop that had any of the goods. */
  readonly checkBillNos: readonly string[];
}

/** Deletes products together with their stock, which an inventory check in each shop counts to zero. */
export async function deleteProductsWithInventoryZeroing(
  dependencies: ZeroingDeleteDependencies,
  params: ZeroingDeleteParams,
): Promise<ZeroingDelete> {
  const { database, offlineWrites, log } = dependencies;
  const { tenantId, shopId } = params;
  if (!shopId) throw new AppError('缺少当前门店，无法清零并删除', 'WRITE_FAILED');
  const permit = await offlineWrites.assertOfflineWriteAllowed('product.delete');
  const ids = [...new Set(params.productBusinessIds)].filter((id) => id !== '');
  if (ids.length === 0) return { deleted: [], checkBillNos: [] };
  return dbWriteTransaction(database, {
    authority: authorizeRequiredUserSyncWrite(permit, params),
    writeSync: (_, tx) => {
      assertNoSystemProduct(database, tenantId, ids);
      const { found, missing } = loadProductSoftDeleteEntries(database, tenantId, ids);
      if (found.length === 0) {
        throw new AppError(`商品不存在: ${missing.join(', ')}`, 'SPU_NOT_FOUND', PRODUCT_GONE);
      }

      // The stock is read here, where nobody can sell from it before it is zero.
      const balances = collectNonZeroSkuShopBalancesForProducts(database, tenantId, ids);
      const plans = planDeleteInducedInventoryZeroing(balances);
      assertMayZero(database, params, plans);
      const productCodes = balances.map(({ productCode }) => productCode);
      const remark = buildDeleteInducedInventoryCheckRemark({ productCodes });
      const documents = { table: 'inventory_checks', tenantId, prefix: 'IC' };
      const billNos = new Set<string>();
      const checks = plans.map((plan) => {
        const billNo = generateFreeBillNo(database, documents, { taken: billNos });
        billNos.add(billNo);
        return prepareZeroingCheck(dependencies, params, plan, { billNo, remark });
      });
      tx.add(
        prepareProductSoftDeleteOps(database, log, params, found),
        checks.flatMap(({ ops }) => ops),
      );
      return {
        deleted: found.map(({ productBusinessId }) => productBusinessId),
        checkBillNos: checks.map(({ billNo }) => billNo),
      };
    },
  });
}

function assertNoSystemProduct(database: Database, tenantId: string, ids: readonly string[]): void {
  if (!partitionDeletableProductIds(database, tenantId, ids).hasSystemProtected) return;
  const message = systemSeedProductProtectedMessage(INVENTORY_SALE_PRODUCT_CODE);
  throw new AppError(message, SYSTEM_SEED_PROTECTED_ERROR_CODE);
}

function assertMayZero(
  database: Database,
  { tenantId, shopId, permissionsByShop, shopNameById = {} }: ZeroingDeleteParams,
  plans: readonly DeleteInducedZeroingShopPlan[],
): void {
  const verdict = evaluateDeleteInducedZeroingAuthz({
    actingShopId: shopId,
    targetShopIds: plans.length > 0 ? plans.map((plan) => plan.shopId) : [shopId],
    permissionsByShop,
  });
  if (verdict.ok) return;
  // The caller has only named the shops that the user belongs to.
  const others = readShopNames(database, tenantId);
  const nameOf = (id: string) => shopNameById[id] || others.get(id) || '其他门店';
  const shops = [...new Set(verdict.missingShopIds.map(nameOf))].join('、');
  const message =
    verdict.code === 'MISSING_PRODUCT_DELETE_PERMISSION'
      ? '没有商品删除权限，请联系老板或店长开通'
      : `以下门店没有盘点权限，无法清零并删除：${shops}`;
  throw new AppError(message, verdict.code);
}

function prepareZeroingCheck(
  { database, events: eventStore, costs }: ZeroingDeleteDependencies,
  { tenantId, userId: operatedBy }: ZeroingDeleteParams,
  { shopId, lines }: DeleteInducedZeroingShopPlan,
  { billNo, remark }: { readonly billNo: string; readonly remark: string },
): PreparedInventoryCheck {
  const skuBusinessIds = lines.map(({ skuBusinessId }) => skuBusinessId);
  return prepareInventoryCheckOps({
    database,
    eventStore,
    tenantId,
    header: { shopId, billNo, checkDate: new Date(), operatedBy, remark },
    details: lines.map((line) => ({ ...line, costPrice: 0 })),
    snapshotBySkuBusinessId: loadDocumentLineSnapshotsBySkuBusinessIds(database, tenantId, skuBusinessIds),
    costMap: costs.getBatchFallbackUnitCosts({ tenantId, shopId, skuBusinessIds }),
  });
}
