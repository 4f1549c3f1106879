import { createHash } from 'node:crypto';
import {
  assessTransferStockRows,
  createInventoryCheckAdmin,
  createInventoryTransferAdmin,
  listInventoryChecksPage,
  listInventoryStockOverview,
  listInventoryTransferShops,
  listInventoryTransfersPage,
  readInventorySkuMovements,
  voidInventoryCheckAdmin,
  voidInventoryTransferAdmin,
} from '@marwinto/client-core/inventory';
import { queryInventoryBySkuBusinessIds } from '@marwinto/client-core/reads';
import { executeCommandAttempt } from '@marwinto/client-core/trading';
import { matchesPermission } from '@marwinto/shared/access';
import type {
  CatalogScope,
  STOCK_OPERATIONS,
  TransferStockAssessment,
  TransferStockInput,
} from '@marwinto/shared/bridge';
import type { FamilyHandlers, HandlerDeps } from './family.ts';

/** Counts and transfers. What they write leaves with the next synchronisation. */
export function createStockHandlers(deps: HandlerDeps) {
  const { database, runtime, archiveSearch } = deps;
  return {
    stockOverview: (scope, keyword, limit) =>
      listInventoryStockOverview(database, scope, archiveSearch, keyword, limit),
    listInventoryChecks: (scope, keyword, options) =>
      listInventoryChecksPage(database, scope, keyword, options),
    listInventoryTransfers: (scope, keyword, options) =>
      listInventoryTransfersPage(database, scope, keyword, options),
    transferShops: (scope) => listInventoryTransferShops(database, scope),
    readSkuMovements: (scope, skuBusinessId) =>
      readInventorySkuMovements(database, scope, skuBusinessId, runtime),
    createInventoryCheck: (scope, input) =>
      executeCommandAttempt(database, scope, 'createInventoryCheck', input, (billNo) =>
        createInventoryCheckAdmin(database, scope, { ...input, billNo }, runtime),
      ),
    voidInventoryCheck: async (scope, billNo) =>
      void (await voidInventoryCheckAdmin(database, scope, billNo, runtime)),
    assessTransfer: (scope, request) => assessTransfer(deps, scope, request),
    createInventoryTransfer: (scope, input) =>
      executeCommandAttempt(database, scope, 'createInventoryTransfer', input, (billNo) =>
        createInventoryTransferAdmin(database, scope, { ...input, billNo }, runtime),
      ),
    voidInventoryTransfer: async (scope, billNo) =>
      void (await voidInventoryTransferAdmin(database, scope, billNo, runtime)),
  } satisfies FamilyHandlers<typeof STOCK_OPERATIONS>;
}

function assessTransfer(
  { database }: HandlerDeps,
  { tenantId, shopId, permissions }: CatalogScope,
  { targetShopId, rows }: TransferStockInput,
): TransferStockAssessment {
  if (!matchesPermission(permissions, 'goods.inventory_transfer.create')) throw new Error('无权调拨库存');
  const skuIds = rows.map(({ skuId }) => skuId);
  const stock = queryInventoryBySkuBusinessIds(database, tenantId, shopId, skuIds);
  const assessment = assessTransferStockRows(
    { tenantId, sourceShopId: shopId, targetShopId },
    rows.map(({ skuId: skuBusinessId, label: productLabel, measureUnit, quantity }) => ({
      skuBusinessId,
      productLabel,
      measureUnit,
      quantity,
      inventory: stock.get(skuBusinessId) ?? 0,
    })),
    matchesPermission(permissions, 'sensitive.inventory.view'),
  );
  if (assessment.kind === 'ready') return assessment;
  return { ...assessment, key: createHash('sha256').update(assessment.key).digest('hex') };
}
