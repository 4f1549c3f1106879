import type {
  CheckAllocation,
  CheckInput,
  CheckItem,
  StockOperations,
  TransferAllocation,
  TransferInput,
  TransferItem,
  TransferStockInput,
} from '@marwinto/shared/bridge';
import { z } from 'zod';
import type { CatalogClient } from './catalog-client.ts';
import { documentListSchema } from './document-list.ts';
import {
  amountSchema,
  billNoSchema,
  clientRequestIdSchema,
  idSchema,
  keywordSchema,
  registrationSchema,
  textSchema,
} from './inputs.ts';
import { recordOf, type Served } from './operation.ts';

const checkSchema = recordOf<CheckInput>({
  items: z.array(
    recordOf<CheckItem>({
      productBusinessId: idSchema,
      actualQuantity: amountSchema.optional(),
      bookQuantity: amountSchema.optional(),
      sellByPack: z.boolean().optional(),
      allocations: z
        .array(
          recordOf<CheckAllocation>({
            skuBusinessId: idSchema,
            registration: registrationSchema.optional(),
            actualQuantity: amountSchema,
            bookQuantity: amountSchema.optional(),
          }),
        )
        .optional(),
    }),
  ),
  clientRequestId: clientRequestIdSchema,
  remark: textSchema.optional(),
});

const transferSchema = recordOf<TransferInput>({
  targetShopId: idSchema,
  items: z.array(
    recordOf<TransferItem>({
      productBusinessId: idSchema,
      quantity: amountSchema.optional(),
      sellByPack: z.boolean().optional(),
      allocations: z
        .array(
          recordOf<TransferAllocation>({
            skuBusinessId: idSchema,
            registration: registrationSchema.optional(),
            quantity: amountSchema,
          }),
        )
        .optional(),
    }),
  ),
  clientRequestId: clientRequestIdSchema,
  remark: textSchema.optional(),
});

const transferStockSchema = recordOf<TransferStockInput>({
  targetShopId: idSchema,
  rows: z.array(z.object({ skuId: idSchema, label: textSchema, quantity: amountSchema })),
});

export function stockOperations(catalog: CatalogClient): Served<StockOperations> {
  return {
    listInventory: {
      input: documentListSchema('库存搜索内容无效'),
      serve: (keyword, options) => catalog.run('listInventory', { keyword, options }),
    },
    readSkuMovements: {
      input: z.tuple([idSchema, keywordSchema]),
      serve: (skuBusinessId, keyword) => catalog.run('readSkuMovements', { skuBusinessId, keyword }),
    },
    createInventoryCheck: {
      input: z.tuple([checkSchema]),
      serve: (input) => catalog.run('createInventoryCheck', { input }),
    },
    voidInventoryCheck: {
      input: z.tuple([billNoSchema]),
      serve: (billNo) => catalog.run('voidInventoryCheck', { billNo }),
    },
    assessTransfer: {
      input: z.tuple([transferStockSchema]),
      serve: (input) => catalog.run('assessTransfer', input),
    },
    createInventoryTransfer: {
      input: z.tuple([transferSchema]),
      serve: (input) => catalog.run('createInventoryTransfer', { input }),
    },
    voidInventoryTransfer: {
      input: z.tuple([billNoSchema]),
      serve: (billNo) => catalog.run('voidInventoryTransfer', { billNo }),
    },
  };
}
