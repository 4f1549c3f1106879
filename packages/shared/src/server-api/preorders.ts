import { z } from 'zod';
import {
  decimalAmountSchema,
  decimalPiecePriceSchema,
  nonNegativeDecimalQuantitySchema4,
} from '../fields/decimals.ts';
import { createPageLimitSchema, isoTimeSchema, limitedText, uuidSchema } from '../fields/fields.ts';
import { safeSubtract } from '../money/amount.ts';
import { isFiniteNumber } from '../money/decimal.ts';
import { V2_SALES_PAYMENT_METHODS } from '../retail/settlement.ts';
import { normalizeRegisteredSkuAttributes } from '../sku/sku-code.ts';
import { limitReached } from '../text/limits.ts';

/** "submitted" waits for its pickup, "finish" is done; any other status counts as waiting. */
const customerOrderStatusSchema = z.string().min(1);

export const customerOrderRequestListItemSchema = z.object({
  requestId: uuidSchema,
  customerName: z.string(),
  status: customerOrderStatusSchema,
  itemCount: z.int().min(0),
  totalAmount: z.number(),
  submittedAt: isoTimeSchema,
  remark: z.string().optional(),
});

const orderedSpecSchema = z.object({
  productBusinessId: z.string().min(1),
  skuBusinessId: z.string().min(1),
  productCode: z.string(),
  /** A "single" line names the colour and size that a product of one SKU was sold in. */
  specMode: z.enum(['single', 'multi']),
  colorName: z.string(),
  sizeName: z.string(),
  specLabel: z.string(),
  unitPrice: decimalPiecePriceSchema,
  isPackPrice: z.boolean(),
  packRatio: z.number().nullable(),
  /** The name of the pack; for measured goods, the symbol of the unit. */
  packUnitName: z.string().nullable(),
});

/** Quantities and prices are those of the base unit. */
export const customerOrderRequestLineSchema = orderedSpecSchema.extend({
  quantity: z.number(),
  amount: z.number(),
  baseUnitName: z.string().optional(),
  showBaseUnitPriceSuffix: z.boolean().optional(),
  quantityText: z.string().optional(),
  unitPriceText: z.string().optional(),
});
export type CustomerOrderRequestLine = z.infer<typeof customerOrderRequestLineSchema>;

export const customerOrderRequestDetailDataSchema = z.object({
  status: customerOrderStatusSchema,
  customerId: z.string().optional(),
  customerName: z.string(),
  remark: z.string().optional(),
  items: z.array(customerOrderRequestLineSchema),
  summary: z.object({ itemCount: z.int().min(0), totalQuantity: z.number(), totalAmount: z.number() }),
});

const preorderSourceSchema = z.enum(['manual', 'miniprogram']);

export const preorderListItemSchema = customerOrderRequestListItemSchema.extend({
  source: preorderSourceSchema.default('miniprogram'),
});
export type PreorderListItem = z.infer<typeof preorderListItemSchema>;

export const preorderListQuerySchema = z.strictObject({
  cursor: uuidSchema.optional(),
  includeCompleted: z
    .union([z.boolean(), z.enum(['true', 'false']).transform((text) => text === 'true')])
    .optional(),
  limit: createPageLimitSchema(50),
});

export const preorderListPageSchema = z.object({
  list: z.array(preorderListItemSchema),
  nextCursor: uuidSchema.nullable(),
});
export type PreorderListPage = z.infer<typeof preorderListPageSchema>;

export const preorderCountSchema = z.object({ count: z.int().min(0) });
export const preorderOrderDetailSchema = customerOrderRequestDetailDataSchema;

/** `paidAmount` is the payment expected at the pickup; null when none was entered. */
export const preorderSettlementSchema = z.strictObject({
  discount: decimalAmountSchema,
  paidAmount: decimalAmountSchema.nullable(),
  paymentMethod: z.enum(V2_SALES_PAYMENT_METHODS),
});
export type PreorderSettlement = z.infer<typeof preorderSettlementSchema>;

export const DEFAULT_PREORDER_SETTLEMENT: PreorderSettlement = {
  discount: 0,
  paidAmount: null,
  paymentMethod: 'wechat',
};

const MOST_LINES = 200;

/** The server prices the line and words its texts. */
export const preorderCreateLineSchema = z.strictObject({
  ...orderedSpecSchema.shape,
  quantity: nonNegativeDecimalQuantitySchema4.gt(0),
});
export type PreorderCreateLine = z.infer<typeof preorderCreateLineSchema>;

/**
 * The revision of the preorder that the till has on screen when it changes or sells it. The server refuses when there
 * is a newer one. Only servers that send revisions know the field.
 */
export const seenRevisionSchema = uuidSchema.optional();

export const manualPreorderCreateSchema = z
  .strictObject({
    requestId: uuidSchema,
    seenRevision: seenRevisionSchema,
    /** The id of the form. It lets the form save again when the answer to its first attempt was lost. */
    clientRequestId: uuidSchema.optional(),
    customerId: uuidSchema,
    remark: limitedText(500).optional(),
    settlement: preorderSettlementSchema.optional(),
    items: z
      .array(preorderCreateLineSchema)
      .min(1)
      .max(MOST_LINES, limitReached('一张预订单', MOST_LINES, '个颜色尺码')),
  })
  .refine(({ items }) => new Set(items.map(specIdentity)).size === items.length, {
    path: ['items'],
    message: '重复的规格不能重复提交',
  });

function specIdentity(line: PreorderCreateLine): string {
  const { productBusinessId, skuBusinessId, specMode } = line;
  if (specMode !== 'single') return skuBusinessId;
  const { colorName, sizeName } = normalizeRegisteredSkuAttributes(line);
  return JSON.stringify([productBusinessId, skuBusinessId, colorName, sizeName]);
}

export const preorderDetailSchema = z.object({
  requestId: uuidSchema,
  source: preorderSourceSchema,
  submittedAt: isoTimeSchema,
  /** Changes whenever the preorder is changed. */
  revision: uuidSchema.optional(),
  detail: preorderOrderDetailSchema,
  settlement: preorderSettlementSchema.optional(),
});
export type PreorderDetail = z.infer<typeof preorderDetailSchema>;

export const preorderPickupSchema = preorderDetailSchema.extend({
  pickup: z.object({
    validSkuBusinessIds: z.array(uuidSchema),
    skippedLabels: z.array(z.string()),
    removed: z.boolean(),
  }),
});
export type PreorderPickup = z.infer<typeof preorderPickupSchema>;

export type PreorderSettlementCheck =
  { readonly ok: true } | { readonly ok: false; readonly message: string };

export function validatePreorderSettlementAgainstTotal({
  totalAmount,
  discount,
  paidAmount,
}: {
  readonly totalAmount: number;
  readonly discount: number;
  readonly paidAmount: number | null;
}): PreorderSettlementCheck {
  if (!isAmount(totalAmount)) return refuse('预订金额无效');
  if (!isAmount(discount)) return refuse('优惠金额无效');
  const receivable = safeSubtract(totalAmount, discount);
  if (receivable < 0) return refuse('优惠金额不能大于预订金额');
  if (paidAmount === null) return { ok: true };
  if (!isAmount(paidAmount)) return refuse('预计实收金额无效');
  return paidAmount > receivable ? refuse('预计实收不能大于应收金额') : { ok: true };
}

function isAmount(value: unknown): boolean {
  return isFiniteNumber(value) && value >= 0;
}

function refuse(message: string): PreorderSettlementCheck {
  return { ok: false, message };
}
