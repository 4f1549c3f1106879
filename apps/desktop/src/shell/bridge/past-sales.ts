/*
 * Checks and forwards what is done to a sale already booked: lookup, void, return, exchange,
 * collection of money and voiding of a receipt. The fields have schemas of their own here, with a
 * Chinese sentence in each check, because parseInput shows only such messages and replaces others
 * with a general one. The catalog knows some operations by shorter names, such as void for
 * voidSale.
 */
import type { ConfirmedExchange, PastSaleOperations } from '@marwinto/shared/bridge';
import { fitsDecimalScale, hasQuantityPrecision } from '@marwinto/shared/money';
import { z } from 'zod';
import type { CatalogClient } from './catalog-client.ts';
import { amountSchema, idSchema } from './inputs.ts';
import { recordOf, type Served } from './operation.ts';

const BILL = '销售单号无效';
const QUANTITY = '可退数量无效，请重新核对';
const PRODUCT = '换出商品无效';
const AMOUNT = '收款金额无效';
const RECEIPT = '收款单号无效';

/**
 * The checks run in order: the length is measured before trimming, the minimum after it. " S1 "
 * becomes "S1", and a string of blanks ends up empty and is refused.
 */
const billNoSchema = z.string(BILL).max(100, BILL).trim().min(1, BILL);
const quantitySchema = z.number(QUANTITY).gt(0, QUANTITY).refine(hasQuantityPrecision, QUANTITY);
const productIdSchema = z.string(PRODUCT).min(1, PRODUCT).max(100, PRODUCT);
/**
 * Zero is refused, and so is an amount with more than two decimals, such as 12.345.
 */
const collectedSchema = z
  .number(AMOUNT)
  .gt(0, AMOUNT)
  .refine((amount) => fitsDecimalScale(amount, 2), AMOUNT);

/** The void, the return and the rest of what can still happen to a sale. */
export function pastSaleOperations(catalog: CatalogClient): Served<PastSaleOperations> {
  return {
    lookup: {
      input: z.tuple([billNoSchema]),
      serve: (billNo) => catalog.run('lookup', { billNo }),
    },
    voidSale: {
      input: z.tuple([billNoSchema]),
      serve: (billNo) => catalog.run('void', { billNo }),
    },
    previewReturn: {
      input: z.tuple([billNoSchema, quantitySchema]),
      serve: (billNo, quantity) => catalog.run('previewReturn', { billNo, quantity }),
    },
    returnSale: {
      input: z
        .tuple([billNoSchema, quantitySchema.optional(), quantitySchema.optional()])
        .refine(
          ([, quantity, remaining]) => (quantity === undefined) === (remaining === undefined),
          QUANTITY,
        ),
      // Quantity and remainder come together or not at all. A bill number alone passes, as true
      // === true; a quantity of 2 without a remainder gives false === true and is refused.
      serve: (billNo, quantity, expectedRemaining) =>
        catalog.run('return', { billNo, quantity, expectedRemaining }),
    },
    previewExchange: {
      input: z.tuple([billNoSchema, z.object({ quantity: quantitySchema, productId: productIdSchema })]),
      // The spread follows billNo and would win over it, but the schema has stripped every key
      // except quantity and productId.
      serve: (billNo, selection) => catalog.run('previewExchange', { billNo, ...selection }),
    },
    exchange: {
      input: z.tuple([
        billNoSchema,
        recordOf<ConfirmedExchange>({
          quantity: quantitySchema,
          expectedRemaining: quantitySchema,
          productId: productIdSchema,
          skuId: idSchema,
          unitPrice: amountSchema,
          cash: amountSchema,
        }),
      ]),
      serve: (billNo, exchange) => catalog.run('exchange', { billNo, ...exchange }),
    },
    collect: {
      input: z.tuple([billNoSchema, z.object({ amount: collectedSchema, expectedUnpaid: z.number(AMOUNT) })]),
      // The amount collected must be above zero, while expectedUnpaid may be any finite number.
      serve: (billNo, collection) => catalog.run('collect', { billNo, ...collection }),
    },
    voidReceipt: {
      // The number is looked up as it was entered.
      input: z.tuple([
        billNoSchema,
        z
          .string(RECEIPT)
          .max(100, RECEIPT)
          .refine((receiptNo) => receiptNo.trim() !== '', RECEIPT),
      ]),
      // The receipt number keeps its outer blanks, unlike the bill number, which arrives trimmed.
      serve: (billNo, receiptNo) => catalog.run('voidReceipt', { billNo, receiptNo }),
    },
  };
}
