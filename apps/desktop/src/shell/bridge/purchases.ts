/*
 * Checks and forwards purchase orders, returns to suppliers, their voids, the purchase list and
 * restocking recommendations. Orders and returns share the schema of their items but differ in the
 * fields around them. Arguments arrive by position and leave for the catalog as a named object.
 */
import type {
  PurchaseItem,
  PurchaseOperations,
  PurchaseOrderInput,
  PurchaseReturnInput,
} from '@marwinto/shared/bridge';
import { z } from 'zod';
import type { CatalogClient } from './catalog-client.ts';
import { documentListSchema } from './document-list.ts';
import {
  amountSchema,
  billNoSchema,
  clientRequestIdSchema,
  countSchema,
  idSchema,
  paymentMethodSchema,
  pricedFields,
  textSchema,
} from './inputs.ts';
import { recordOf, type Served } from './operation.ts';

/**
 * Checks the entries one by one and sets no minimum for the list, so an empty one passes this
 * schema.
 */
const itemsSchema = z.array(recordOf<PurchaseItem>({ productBusinessId: idSchema, ...pricedFields }));

const orderSchema = recordOf<PurchaseOrderInput>({
  supplierId: idSchema,
  items: itemsSchema,
  discountAmount: amountSchema.optional(),
  paidAmount: amountSchema,
  paymentMethod: paymentMethodSchema.optional(),
  clientRequestId: clientRequestIdSchema,
  remark: textSchema.optional(),
});

/**
 * A return has no discount or paid amount, and z.object would strip them if they were sent. The
 * original order is optional, so a return can also stand by itself.
 */
const returnSchema = recordOf<PurchaseReturnInput>({
  supplierId: idSchema,
  items: itemsSchema,
  clientRequestId: clientRequestIdSchema,
  originalOrderId: idSchema.optional(),
  reason: textSchema.optional(),
  remark: textSchema.optional(),
});

export function purchaseOperations(catalog: CatalogClient): Served<PurchaseOperations> {
  return {
    listPurchases: {
      input: documentListSchema('进货单搜索内容无效'),
      serve: (keyword, options) => catalog.run('listPurchases', { keyword, options }),
    },
    createPurchaseOrder: {
      input: z.tuple([orderSchema]),
      serve: (input) => catalog.run('createPurchaseOrder', { input }),
    },
    voidPurchaseOrder: {
      input: z.tuple([billNoSchema]),
      // The same catalog command is run by voidForReopen in documents.ts, there with true as a
      // second argument.
      serve: (billNo) => catalog.run('voidPurchaseOrder', { billNo }),
    },
    createPurchaseReturn: {
      input: z.tuple([returnSchema]),
      serve: (input) => catalog.run('createPurchaseReturn', { input }),
    },
    voidPurchaseReturn: {
      input: z.tuple([billNoSchema]),
      serve: (billNo) => catalog.run('voidPurchaseReturn', { billNo }),
    },
    purchaseRestockRecommendations: {
      input: z.tuple([idSchema, countSchema.optional()]),
      // If the page gives no limit, undefined is passed on and no default is set here.
      serve: (supplierId, limit) => catalog.run('purchaseRestockRecommendations', { supplierId, limit }),
    },
  };
}
