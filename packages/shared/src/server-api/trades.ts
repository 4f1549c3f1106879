/*
 * Declares the contracts of the counter: preorders from listing to checkout, sales, exchanges,
 * top-ups, receipts and points. Small constants hold the access rules and the two idempotency
 * modes, and are spread into the contracts. Sales, exchanges and preorder checkout build on the
 * same trade line, and the checkout extends the sale's input and output, so a change to a sale
 * reaches it too. The schemas check the form of the fields and leave the arithmetic between them
 * aside.
 */
import { z } from 'zod';
import { isoDateOnlySchema, uuidSchema } from '../fields/fields.ts';
import {
  RETAIL_TOP_UP_PAYMENT_METHODS,
  SALES_SETTLEMENT_METHODS,
  V2_SALES_PAYMENT_METHODS,
} from '../retail/settlement.ts';
import { defineV2Command, defineV2Query } from './envelopes.ts';
import {
  manualPreorderCreateSchema,
  preorderCountSchema,
  preorderDetailSchema,
  preorderListPageSchema,
  preorderListQuerySchema,
  preorderPickupSchema,
  seenRevisionSchema,
} from './preorders.ts';

const inShop = { auth: 'user', shopScoped: true } as const;
/**
 * Adds the permission shared by the preorder contracts and retail.createSale. Contracts with
 * another permission spread inShop and name their own.
 */
const atTheCounter = { ...inShop, permission: 'sales.create' } as const;
/** A trade is sent again under its key until its outcome is known: it must never run twice. */
const onceOnly = { idempotency: 'required', transactional: true } as const;
/**
 * For the preorder commands short of checkout: a key may be sent but is not demanded, while the
 * work is still transactional.
 */
const repeatable = { idempotency: 'optional', transactional: true } as const;

/**
 * Only refuses the empty text; no particular id format is assumed. Preorder request ids are the
 * exception and use uuidSchema.
 */
const id = z.string().min(1);

/**
 * A plain set of fields, not a schema, so that it can be spread into several inputs. A field
 * written after the spread replaces the one given here.
 */
const commonInputFields = {
  clientRequestId: z.string().optional(),
  businessDate: isoDateOnlySchema.optional(),
  remark: z.string().optional(),
};

/** One SKU. Quantity and price are those of the base unit. */
const tradeLineSchema = z.object({
  productBusinessId: id,
  productCode: z.string(),
  productName: z.string().optional(),
  skuBusinessId: id,
  /** The line of an earlier sale that comes back. */
  originalDetailId: z.string().optional(),
  sku: z.string().optional(),
  colorName: z.string().optional(),
  sizeName: z.string().optional(),
  quantity: z.number(),
  unitPrice: z.number(),
  costPrice: z.number().optional(),
  amount: z.number().optional(),
  isPackPrice: z.boolean(),
  packRatio: z.number().nullable(),
  packUnitName: z.string().nullable(),
});
export type TradeLine = z.infer<typeof tradeLineSchema>;

/** Open: the client keeps it whole, to print the document as the server has settled it. */
const printSnapshotSchema = z.looseObject({
  billDate: z.string(),
  customerName: z.string(),
  paymentMethod: z.string(),
  remark: z.string().nullish(),
});

/**
 * extend keeps the base open, so keys not named here still reach the client.
 */
const saleSnapshotSchema = printSnapshotSchema.extend({ pointsDiscountAmount: z.number().nullish() });

/**
 * The fields are not compared with one another: no rule here ties discount, paidAmount and points
 * to the sum of the items. Leaving out pointsRedeemed is allowed on input, though the output
 * always states it.
 */
export const retailCreateSaleInputSchema = z.object({
  ...commonInputFields,
  customerId: id,
  discount: z.number(),
  paidAmount: z.number(),
  paymentMethod: z.enum(V2_SALES_PAYMENT_METHODS),
  pointsRedeemed: z.number().optional(),
  items: z.array(tradeLineSchema),
});

/**
 * The reply carries the settled figures as numbers of its own, beside the open snapshot for
 * printing.
 */
export const retailCreateSaleOutputSchema = z.object({
  saleId: id,
  billNo: id,
  totalAmount: z.number(),
  totalQuantity: z.number(),
  discount: z.number(),
  pointsRedeemed: z.number(),
  pointsEarned: z.number(),
  finalAmount: z.number(),
  paidAmount: z.number(),
  status: z.string(),
  printSnapshot: saleSnapshotSchema,
});
export type RetailSaleResult = z.infer<typeof retailCreateSaleOutputSchema>;

/** A cancellation may be booked under a bill number of its own, `cancelBillNo`. */
const cancellationFields = {
  cancelBillNo: z.string().optional(),
  billNo: z.string().optional(),
  referenceNo: z.string().optional(),
  operationId: z.string().optional(),
};

/**
 * Strict on its own: an unknown key is an error. Spreading its shape elsewhere carries over the
 * requestId field but not the strictness.
 */
const preorderIdSchema = z.strictObject({ requestId: uuidSchema });
/**
 * A sale's input plus the preorder it settles and the revision the client has seen. Unknown keys
 * are dropped, not refused, because the base is an ordinary object schema.
 */
export const preorderCheckoutInputSchema = retailCreateSaleInputSchema.extend({
  ...preorderIdSchema.shape,
  seenRevision: seenRevisionSchema,
});
/** The sale exists by now: what the client knows itself must not make it refuse the answer. */
export const preorderCheckoutOutputSchema = retailCreateSaleOutputSchema
  .extend({
    ...preorderIdSchema.shape,
    printSnapshot: saleSnapshotSchema.partial({ paymentMethod: true }),
  })
  .partial({ totalQuantity: true, status: true });

/**
 * Takes an empty object and refuses one with any key.
 */
export const preorderCountContract = defineV2Query({
  name: 'preorder.count',
  ...atTheCounter,
  input: z.strictObject({}),
  output: preorderCountSchema,
});

export const preorderListContract = defineV2Query({
  name: 'preorder.list',
  ...atTheCounter,
  input: preorderListQuerySchema,
  output: preorderListPageSchema,
});

export const preorderGetContract = defineV2Query({
  name: 'preorder.get',
  ...atTheCounter,
  input: preorderIdSchema,
  output: preorderDetailSchema,
});

export const preorderPickupContract = defineV2Command({
  name: 'preorder.pickup',
  ...atTheCounter,
  ...repeatable,
  input: preorderIdSchema,
  output: preorderPickupSchema,
});

/**
 * Answers with the request id alone; the full preorder has to be fetched with preorder.get.
 */
export const preorderSaveContract = defineV2Command({
  name: 'preorder.save',
  ...atTheCounter,
  ...repeatable,
  input: manualPreorderCreateSchema,
  output: preorderIdSchema,
});

export const preorderCancelContract = defineV2Command({
  name: 'preorder.cancel',
  ...atTheCounter,
  ...repeatable,
  input: preorderIdSchema,
  output: preorderIdSchema,
});

/**
 * Unlike the other preorder commands this one creates a sale, so its key is required.
 */
export const preorderCheckoutContract = defineV2Command({
  name: 'preorder.checkout',
  ...atTheCounter,
  ...onceOnly,
  input: preorderCheckoutInputSchema,
  output: preorderCheckoutOutputSchema,
});

export const retailCreateSaleContract = defineV2Command({
  name: 'retail.createSale',
  ...atTheCounter,
  ...onceOnly,
  input: retailCreateSaleInputSchema,
  output: retailCreateSaleOutputSchema,
});

/**
 * Every field of the reply is optional, so even an empty object counts as a valid answer.
 */
export const retailCancelSaleContract = defineV2Command({
  name: 'retail.cancelSale',
  ...atTheCounter,
  ...onceOnly,
  input: z.object({ saleId: id, billNo: id, remark: z.string().optional() }),
  output: z.object({ saleId: z.string().optional(), ...cancellationFields }),
});

/**
 * Goods coming back and goods going out travel in separate lists of the same line type. The three
 * points fields become 0 when the reply lacks them, so callers can do sums without a check for
 * undefined.
 */
export const retailCreateExchangeContract = defineV2Command({
  name: 'retail.createExchange',
  ...inShop,
  permission: 'sales.return',
  ...onceOnly,
  input: z.object({
    ...commonInputFields,
    customerId: id,
    originalOrderId: z.string().optional(),
    discount: z.number(),
    /** Below zero when money goes back to the customer. */
    paidAmount: z.number(),
    /** A refund takes the way of its sale, which a wholesaler may have settled otherwise. */
    paymentMethod: z.enum(SALES_SETTLEMENT_METHODS),
    returnItems: z.array(tradeLineSchema),
    outItems: z.array(tradeLineSchema),
  }),
  output: z.object({
    exchangeId: id,
    billNo: id,
    netAmount: z.number(),
    paidAmount: z.number(),
    pointsRefunded: z.number().default(0),
    pointsClawedBack: z.number().default(0),
    pointsEarned: z.number().default(0),
    status: z.string(),
    printSnapshot: printSnapshotSchema.extend({
      returnAmount: z.number(),
      outAmount: z.number(),
      discount: z.number(),
    }),
  }),
});

/**
 * Mirrors the cancellation of a sale, but asks for the same permission as creating an exchange.
 */
export const retailCancelExchangeContract = defineV2Command({
  name: 'retail.cancelExchange',
  ...inShop,
  permission: 'sales.return',
  ...onceOnly,
  input: z.object({ exchangeId: id, billNo: id, remark: z.string().optional() }),
  output: z.object({ exchangeId: z.string().optional(), ...cancellationFields }),
});

/**
 * The snapshot may lack the customer's name and the payment method, but billDate stays required.
 */
export const retailTopUpContract = defineV2Command({
  name: 'retail.topUp',
  ...inShop,
  permission: 'customer.recharge',
  ...onceOnly,
  input: z.object({
    ...commonInputFields,
    customerId: id,
    amount: z.number(),
    paymentMethod: z.enum(RETAIL_TOP_UP_PAYMENT_METHODS),
  }),
  output: z.object({
    receiptId: id,
    billNo: id,
    customerId: id,
    amount: z.number(),
    printSnapshot: printSnapshotSchema.partial({ customerName: true, paymentMethod: true }),
  }),
});

/**
 * The reply consists of the shared cancellation fields only and does not repeat the receipt id.
 */
export const retailCancelReceiptContract = defineV2Command({
  name: 'retail.cancelReceipt',
  ...inShop,
  permission: 'customer.recharge',
  ...onceOnly,
  input: z.object({ ...commonInputFields, receiptId: id, billNo: id }),
  output: z.object(cancellationFields),
});

/**
 * The remark after the spread overrides the optional one, which makes it mandatory; in the other
 * order it would be optional again. The delta must be a whole number and may be negative, to take
 * points away.
 */
export const retailAdjustPointsContract = defineV2Command({
  name: 'retail.adjustPoints',
  ...inShop,
  permission: 'customer.points_adjust',
  ...onceOnly,
  input: z.object({ ...commonInputFields, customerId: id, delta: z.int(), remark: z.string() }),
  output: z.object({ flowId: id, customerId: id, delta: z.number(), referenceNo: z.string() }),
});
