import { isInventorySaleProductCode } from '@marwinto/shared/tenant';
import type { ProductStatus } from '@marwinto/shared/vocabulary';
import { assertCanWriteSyncTable, dbWriteTransaction, type OfflineWritePermit } from '../database/index.ts';
import { fetchProductsByBusinessIds } from '../reads/index.ts';
import {
  authorizeCommand,
  type ProductCommandContext,
  type ProductCommandServices,
  type ProductCommandSuccess,
} from './commands.ts';
import { prepareNextProductVersion } from './heads.ts';
import { assertValidBatchIds, assertValidContext } from './invariants.ts';

export interface BatchUpdateStatusPayload {
  readonly productBusinessIds: readonly string[];
  readonly status: ProductStatus;
}

/** Puts products on sale or takes them off. Those that are gone or belong to the system are passed over. */
export async function handleBatchUpdateProductStatus(
  { database }: Pick<ProductCommandServices, 'database'>,
  permit: OfflineWritePermit,
  context: ProductCommandContext,
  { productBusinessIds, status }: BatchUpdateStatusPayload,
): Promise<ProductCommandSuccess> {
  assertValidContext(context);
  assertValidBatchIds(productBusinessIds);
  assertCanWriteSyncTable(context.permissions, {
    table: 'products',
    operation: 'update',
    record: { eventType: 'updated', status },
    label: '商品上下架',
  });
  return dbWriteTransaction(database, {
    authority: authorizeCommand(permit, context),
    writeSync: (_, tx) => {
      const changed = fetchProductsByBusinessIds(database, context.tenantId, productBusinessIds).filter(
        (product) => product.status !== status && !isInventorySaleProductCode(product.code),
      );
      const updates = { status };
      tx.add(
        changed.map((product) =>
          prepareNextProductVersion(database, product, { eventType: 'updated', updates }),
        ),
      );
      const changedIds = new Set(changed.map((product) => product.business_id));
      const updatedProductIds = [...new Set(productBusinessIds)].filter((id) => changedIds.has(id));
      return {
        success: true,
        updatedProductIds: updatedProductIds.length > 0 ? updatedProductIds : undefined,
      };
    },
  });
}
