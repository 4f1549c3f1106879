/*
 * Defines the zod schemas that check input for sales, stock checks, money movements, products and
 * partners, and that fill in defaults on the way. Small field schemas at the top are shared by the
 * objects below, so a change to one of them reaches several inputs. Product rules that span fields
 * are added with superRefine on top of the plain object. Parsing returns a new value: dates become
 * Date objects, and missing flags and some amounts get their defaults.
 */
import { z } from 'zod';
import {
  decimalQuantitySchema4,
  nonNegativeDecimalQuantitySchema4,
  signedDecimalQuantitySchema4,
} from '../fields/decimals.ts';
import {
  amountSchema,
  billNoSchema,
  codeSchema,
  limitedText,
  nameSchema,
  priceSchema,
  remarkSchema,
  statusSchema,
  trimmedText,
  uuidSchema,
} from '../fields/fields.ts';
import { hasDuplicateSpecAxisLabels, SPEC_AXIS_LABELS_DUPLICATE_ERROR } from '../sku/spec-axis-labels.ts';
import { documentLineSnapshotCoreSchema } from '../sync/snapshots.ts';
import { SPEC_AXIS_LABEL_MAX_LENGTH } from '../tenant/feature-settings.ts';
import { validateBaseUnitName } from '../units/base-units.ts';
import { CONTINUOUS_UNIT_IDS, hasValidProductQuantityUnit } from '../units/measure-units.ts';
import { isValidPackRatio } from '../units/pack.ts';
import { PAYMENT_METHODS } from '../vocabulary/codes.ts';
import { findSchemaIssues } from './issues.ts';
import { productImageListSchema, specModeSchema } from './line-schemas.ts';

/**
 * Accepts a missing or null id. A guid only needs the usual shape of hex groups, without the
 * version check of a strict uuid.
 */
const optionalIdSchema = z.guid().nullish();
const textSchema = z.string().optional();
const nullableTextSchema = z.string().nullish();
const optionalPriceSchema = priceSchema.nullish();
/**
 * Only a missing flag becomes false; null is refused.
 */
const flagSchema = z.boolean().default(false);
/**
 * The union comes first because coercion alone would turn null into 1 January 1970. Text that
 * can't be read as a date passes the union and then fails in the second step with the same
 * message.
 */
const dateSchema = z.union([z.date(), z.number(), z.string()], '日期无效').pipe(z.coerce.date('日期无效'));
const positiveAmountSchema = amountSchema.positive('金额必须大于0');
export const paymentMethodSchema = z.enum(PAYMENT_METHODS);

/**
 * Adds quantity, price and pack fields to the core of a line snapshot. The ratio check sits inside
 * nullish, so null and a missing ratio skip it, while 1 or 2.5 is refused.
 */
export const salesOrderItemInputSchema = documentLineSnapshotCoreSchema.extend({
  quantity: decimalQuantitySchema4,
  unitPrice: amountSchema,
  amount: amountSchema,
  isPackPrice: flagSchema,
  packRatio: z.number().refine(isValidPackRatio, '包装换算比须为不小于 2 的整数').nullish(),
  packUnitName: limitedText(50).nullish(),
});

/**
 * Inherits every rule of a sold line, including the quantity and pack checks.
 */
export const salesExchangeItemSchema = salesOrderItemInputSchema.extend({
  reason: textSchema,
  /** The sold line that is returned. */
  originalDetailId: optionalIdSchema,
});

/**
 * Accepts some fields in two spellings. Each is read on its own: discountAmount and
 * discount_amount both default to 0, and neither is copied to the other. The payment method is
 * free text here, unlike in the money inputs below.
 */
export const createSalesOrderInputSchema = z.object({
  tenantId: uuidSchema.optional(),
  shopId: uuidSchema,
  customerId: uuidSchema,
  billNo: billNoSchema,
  billDate: dateSchema,
  totalAmount: amountSchema,
  discountAmount: amountSchema.default(0),
  discount_amount: amountSchema.default(0),
  finalAmount: amountSchema,
  paidAmount: amountSchema.default(0),
  details: z.array(salesOrderItemInputSchema).min(1, '明细列表不能为空'),
  remark: textSchema,
  status: textSchema,
  customerName: textSchema,
  paymentMethod: textSchema,
  payment_method: textSchema,
  totalQuantity: nonNegativeDecimalQuantitySchema4.optional(),
  operatedBy: textSchema,
  operated_by: textSchema,
});

/**
 * Both quantities are signed, so a negative stock figure can be recorded.
 */
export const inventoryCheckDetailInputSchema = z.object({
  skuId: uuidSchema,
  bookQuantity: signedDecimalQuantitySchema4,
  actualQuantity: signedDecimalQuantitySchema4,
  remark: textSchema,
});

export const createInventoryCheckInputSchema = z.object({
  shopId: uuidSchema,
  billNo: billNoSchema,
  checkDate: dateSchema,
  details: z.array(inventoryCheckDetailInputSchema).min(1),
});

/**
 * The amount must be above zero, and the payment method must be one of the known codes.
 */
export const expenseInputSchema = z.object({
  shopId: uuidSchema,
  expenseType: z.string().min(1, '费用类型不能为空'),
  amount: positiveAmountSchema,
  expenseDate: dateSchema,
  paymentMethod: paymentMethodSchema,
  remark: textSchema,
});

export const paymentInputSchema = z.object({
  shopId: uuidSchema,
  supplierId: uuidSchema,
  amount: positiveAmountSchema,
  paymentDate: dateSchema,
  paymentMethod: paymentMethodSchema,
  remark: textSchema,
});

export const receiptInputSchema = z.object({
  shopId: uuidSchema,
  customerId: uuidSchema,
  amount: positiveAmountSchema,
  receiptDate: dateSchema,
  paymentMethod: paymentMethodSchema,
  remark: textSchema,
});

export const categorySchema = z.object({
  name: nameSchema,
  parentId: optionalIdSchema,
  status: statusSchema,
});

export const colorSchema = z.object({ name: nameSchema, code: codeSchema.optional() });
/**
 * The same object as colorSchema, so a change to the colour rules applies to sizes too.
 */
export const sizeSchema = colorSchema;

export const productSkuInputSchema = z.object({
  sku: codeSchema,
  colorId: optionalIdSchema,
  sizeId: optionalIdSchema,
  barcode: nullableTextSchema,
  costPrice: optionalPriceSchema,
  retailPrice: optionalPriceSchema,
  isPackPrice: flagSchema,
});

const specAxisLabelSchema = trimmedText(
  SPEC_AXIS_LABEL_MAX_LENGTH,
  `规格名称最多 ${SPEC_AXIS_LABEL_MAX_LENGTH} 个字符`,
).nullish();
/**
 * A bare set of fields for spreading into object schemas. The rule that the two labels must differ
 * isn't part of it; a schema that spreads these has to call validateProductSpecAxisLabelPair as
 * well.
 */
export const productSpecAxisLabelFields = {
  axis1Label: specAxisLabelSchema,
  axis2Label: specAxisLabelSchema,
};

/**
 * Asks for addIssue only, so that a caller needn't hold a full zod context.
 */
type IssueSink = Pick<z.RefinementCtx, 'addIssue'>;

/**
 * Takes the labels as unknown, which lets it run on values that haven't been narrowed to strings.
 */
export function validateProductSpecAxisLabelPair(
  { axis1Label, axis2Label }: { readonly axis1Label?: unknown; readonly axis2Label?: unknown },
  context: IssueSink,
): void {
  if (!hasDuplicateSpecAxisLabels({ color: axis1Label, size: axis2Label })) return;
  // Puts the issue on the second label, so a duplicate is reported once and not on both fields.
  context.addIssue({ code: 'custom', message: SPEC_AXIS_LABELS_DUPLICATE_ERROR, path: ['axis2Label'] });
}

const baseUnitSchema = z
  .string()
  .trim()
  .superRefine((name, context) => {
    // The name is trimmed by now, so one made of blanks is an empty string, which passes without
    // the name check and stays empty.
    const verdict = name === '' ? undefined : validateBaseUnitName(name);
    if (verdict?.ok === false) context.addIssue({ code: 'custom', message: verdict.error });
  })
  .nullish();

/** A product's pictures are stored as JSON text. */
const productImagesSchema = z.string().superRefine((text, context) => {
  // Stays unknown until the list schema has checked it, since JSON.parse promises nothing about
  // the shape.
  let images: unknown;
  try {
    images = JSON.parse(text);
  } catch {
    context.addIssue({ code: 'custom', message: '商品图片数据格式不正确' });
    // Unreadable text gets this one issue, as there is no list to check.
    return;
  }
  // Reports each fault with its path inside the parsed list, so a bad picture can be found by its
  // position. The parsed list serves the check only; the field's value remains the text.
  for (const { message, path } of findSchemaIssues(productImageListSchema, images)) {
    context.addIssue({ code: 'custom', message, path: [...path] });
  }
});

/**
 * Checks each field by itself. Rules between fields, such as the unit against the spec mode, are
 * left to productPersistenceSchema.
 */
export const createProductInputSchema = z.object({
  code: codeSchema,
  categoryId: optionalIdSchema,
  isPackPrice: flagSchema,
  measureUnit: z.enum(CONTINUOUS_UNIT_IDS).nullish(),
  baseUnitName: baseUnitSchema,
  ...productSpecAxisLabelFields,
  costPrice: optionalPriceSchema,
  retailPrice: optionalPriceSchema,
  status: statusSchema,
  specMode: specModeSchema.default('single'),
  images: productImagesSchema.optional(),
  skus: z.array(productSkuInputSchema).optional(),
});

export const INVALID_MEASURED_PRODUCT_MESSAGE = '连续计量商品必须有合法计量单位、采用单规格且不使用包装换算';

/**
 * Adds the two rules that need several fields at once. Both run without an early return, so one
 * product can get an issue for its unit and another for its labels.
 */
export const productPersistenceSchema = createProductInputSchema.superRefine((product, context) => {
  // Sees the parsed product, in which a missing specMode is already 'single' and a missing
  // isPackPrice is false.
  if (!hasValidProductQuantityUnit(product)) {
    context.addIssue({ code: 'custom', message: INVALID_MEASURED_PRODUCT_MESSAGE, path: ['measureUnit'] });
  }
  validateProductSpecAxisLabelPair(product, context);
});

/**
 * The phone is required here, with the same message for a missing and an empty one; a supplier may
 * do without.
 */
export const customerInputSchema = z.object({
  name: nameSchema,
  phone: z.string('手机号必填').min(1, '手机号必填'),
  mobile: nullableTextSchema,
  address: nullableTextSchema,
  memberLevelId: optionalIdSchema,
  remark: remarkSchema,
});

export const supplierInputSchema = z.object({
  name: nameSchema,
  phone: nullableTextSchema,
  contact: nullableTextSchema,
  mobile: nullableTextSchema,
  address: nullableTextSchema,
  remark: remarkSchema,
});
