import { STILL_IN_STOCK } from '@marwinto/shared/stock';
import { INVENTORY_SALE_PRODUCT_CODE } from '@marwinto/shared/tenant';
import { assertCanWriteSyncTable, dbWriteTransaction, type OfflineWritePermit } from '../database/index.ts';
import {
  assertNoSystemProduct,
  authorizeCommand,
  type ProductCommandContext,
  ProductCommandRefusal,
  type ProductCommandServices,
  type ProductCommandSuccess,
  productNotFound,
} from './commands.ts';
import { deletePrecheck, describeStockLeft } from './delete-precheck.ts';
import { assertValidBatchIds, assertValidContext, assertValidProductBusinessId } from './invariants.ts';
import {
  loadProductSoftDeleteEntries,
  partitionDeletableProductIds,
  prepareProductSoftDeleteOps,
} from './soft-delete.ts';

type DeleteServices = Pick<ProductCommandServices, 'database' | 'log'>;

/** Whether products in stock hold up the whole command, or only themselves. */
type InventoryPolicy = 'strict' | 'partial';

export interface DeleteProductPayload {
  readonly productBusinessId: string;
}

export interface BatchDeleteProductPayload {
  readonly productBusinessIds: readonly string[];
  /** Whether a product that can't be deleted stops the whole command, or is skipped. */
  readonly mode: 'cancelAll' | 'skipBlocked';
}

export async function handleDeleteProduct(
  services: DeleteServices,
  permit: OfflineWritePermit,
  context: ProductCommandContext,
  { productBusinessId }: DeleteProductPayload,
): Promise<ProductCommandSuccess> {
  assertValidContext(context);
  assertValidProductBusinessId(productBusinessId);
  assertCanDelete(context, '删除商品');
  return executeDeleteOps(services, permit, context, [productBusinessId], 'strict');
}

export async function handleBatchDeleteProduct(
  services: DeleteServices,
  permit: OfflineWritePermit,
  context: ProductCommandContext,
  { productBusinessIds, mode }: BatchDeleteProductPayload,
): Promise<ProductCommandSuccess> {
  assertValidContext(context);
  assertValidBatchIds(productBusinessIds);
  assertCanDelete(context, '批量删除商品');
  const policy = mode === 'cancelAll' ? 'strict' : 'partial';
  return executeDeleteOps(services, permit, context, productBusinessIds, policy);
}

function assertCanDelete({ permissions }: ProductCommandContext, label: string): void {
  assertCanWriteSyncTable(permissions, {
    table: 'products',
    operation: 'update',
    record: { eventType: 'deleted', isDeleted: true },
    label,
  });
}

function executeDeleteOps(
  { database, log }: DeleteServices,
  permit: OfflineWritePermit,
  context: ProductCommandContext,
  productBusinessIds: readonly string[],
  policy: InventoryPolicy,
): Promise<ProductCommandSuccess> {
  const { tenantId } = context;
  return dbWriteTransaction(database, {
    authority: authorizeCommand(permit, context),
    writeSync: (_, tx) => {
      const { candidateIds, hasSystemProtected } = partitionDeletableProductIds(
        database,
        tenantId,
        productBusinessIds,
      );
      if (hasSystemProtected && policy === 'strict') assertNoSystemProduct(INVENTORY_SALE_PRODUCT_CODE);

      const { deletable, blocked } = deletePrecheck(database, tenantId, candidateIds);
      if (blocked.length > 0 && policy === 'strict') {
        const products = blocked.map(
          (product) => `${product.productCode}（${describeStockLeft(product, context)}）`,
        );
        const message = `${products.join('、')}${STILL_IN_STOCK}`;
        throw new ProductCommandRefusal('INVENTORY_BLOCKED', message, { blocked });
      }
      const { found, missing } = loadProductSoftDeleteEntries(database, tenantId, deletable);
      if (found.length === 0 && missing.length > 0 && blocked.length === 0) throw productNotFound(...missing);

      tx.add(prepareProductSoftDeleteOps(database, log, context, found));
      const deleted = found.map((entry) => entry.productBusinessId);
      const productBusinessId = deleted.length === 1 ? deleted[0] : undefined;
      return { success: true, productBusinessId, batchSummary: { deleted, skipped: blocked } };
    },
  });
}
