/*
 * Checks whether the goods on a document line can be read and identified. The Zod schemas cover
 * single fields, drafts of new products and whole sales lines; rules that span several fields sit
 * in refinements, which run on the parsed, trimmed values. The field sets are spread into larger
 * schemas, so a change to lineCellFields reaches the full line schemas and the lenient filter
 * behind totals alike. The reference checks are plain functions instead: they return lists of
 * issues under a path that the caller supplies.
 */
import { z } from 'zod';
import type { SubmitCartLine } from '../checks/submit-lines.ts';
import {
  decimalAmountSchema,
  decimalQuantitySchema4,
  nonNegativeDecimalQuantitySchema4,
} from '../fields/decimals.ts';
import { uuidSchema, wholeNumberSchema } from '../fields/fields.ts';
import { isFiniteNumber } from '../money/decimal.ts';
import type { MatrixPricingState } from '../pricing/matrix-pricing.ts';
import { mediaReferenceSchema } from '../server-api/media.ts';
import type { SkuState } from '../sku/sku-state.ts';
import { isNonBlankText, isRecord } from '../text/values.ts';
import { buildValidationIssue, findSchemaIssues, type IssuePath, type ValidationIssue } from './issues.ts';

/**
 * Trimming comes before the length check, so a text of blanks fails like an empty one. A message
 * set here wins over the wording that validateFields supplies.
 */
export const nonBlankStringSchema = z.string('不能为空').trim().min(1, '不能为空');
export const uuidStringSchema = uuidSchema;
export const nonNegativeNumberSchema = decimalAmountSchema;
export const optionalTextSchema = z.string().trim().optional();
export const specModeSchema = z.enum(['single', 'multi']);

/**
 * Null and undefined pass. A fraction such as 1.5 breaks two rules, whole number and minimum, and
 * both are reported.
 */
export const packRatioSchema = wholeNumberSchema.min(2, '包装换算比须为不小于 2 的整数').nullish();

/** The fields that identify a new product entered on a purchase document. */
export const purchaseDraftIdentifierFieldsSchema = z
  .array(z.object({ name: nonBlankStringSchema, value: z.string() }))
  .min(1, '新品必须提供商品识别字段');

/** The length comes first: two pictures are too many, whatever else is wrong with them. */
export const productImageListSchema = z
  .array(z.unknown())
  .refine(({ length }) => length <= 1, '商品最多只能上传1张图片')
  .superRefine((images, context) => {
    // The elements are parsed separately, so the issues already carry worded messages and paths
    // such as 0.originalKey. An issue with `continue` false stops the later refinements of the
    // enclosing object.
    for (const { message, path, code } of findSchemaIssues(z.array(mediaReferenceSchema), images)) {
      // Rules between fields are checked only while every field has its type.
      context.addIssue({ code: 'custom', message, path: [...path], continue: code !== 'invalid_type' });
    }
  });

/**
 * The predicate must stay a function declaration: it is hoisted, while a const declared further
 * down could not be read yet when this module loads.
 */
export const matrixPricingStateSchema = z.custom<MatrixPricingState>(
  isMatrixPricingState,
  '无效的多规格价格与期初库存草稿',
);

function isMatrixPricingState(value: unknown): boolean {
  if (!isRecord(value) || !isRecord(value.matrix)) return false;
  const isMatrix = value.matrix.mode === 'matrix' && isReadableSkuState(value.matrix);
  // Both parts must be present, but their content is not looked into.
  return isMatrix && value.uniform != null && value.overrides != null;
}

export const salesProductCatalogDraftSchema = z.object({
  spuCostPrice: nonNegativeNumberSchema.nullable(),
  spuRetailPrice: nonNegativeNumberSchema.nullable(),
  retailManuallyEdited: z.boolean(),
  singleOpeningQuantity: nonNegativeDecimalQuantitySchema4,
  pricing: matrixPricingStateSchema.nullable(),
  pricingStash: matrixPricingStateSchema.nullable(),
});

export const salesNewProductDraftSchema = z.object({
  productBusinessId: nonBlankStringSchema,
  productCode: nonBlankStringSchema,
  catalogDraft: salesProductCatalogDraftSchema.optional(),
  categoryId: z.string().optional(),
  barcode: z.string().optional(),
  description: z.string().optional(),
  images: productImageListSchema.optional(),
  isPackPrice: z.boolean().optional(),
  packRatio: z.number().nullish(),
  packUnitName: z.string().nullish(),
});

/** The fields from which, besides its quantity and price, the amount of a line is computed. */
export const lineCellFields = {
  skuState: z.custom<SkuState>(isReadableSkuState, '多规格明细格式不正确').nullish(),
  skus: z.array(z.looseObject({})).optional(),
};
/**
 * Judges the cell fields alone, so a line with a bad quantity or reference still counts as
 * readable.
 */
const readableLineSchema = z.object(lineCellFields);

/**
 * A state whose mode isn't 'matrix' passes without a look at its other fields. A matrix with empty
 * allocations passes too, since `every` holds for an empty list.
 */
function isReadableSkuState(state: unknown): boolean {
  if (!isRecord(state)) return false;
  if (state.mode !== 'matrix') return true;
  const { allocations } = state;
  return (
    isRecord(allocations) &&
    Object.values(allocations).every((cell) => isRecord(cell) && isFiniteNumber(cell.quantity))
  );
}

/** Totals are told even when some lines are refused: over those that have an amount at all. */
export function readableLines<Line>(lines: readonly Line[] | null | undefined): Line[] {
  // Keeps the original line objects, not the parsed copies. Anything that isn't an array yields an
  // empty list.
  return Array.isArray(lines) ? lines.filter((line) => readableLineSchema.safeParse(line).success) : [];
}

/** How a line names its goods, which need not exist yet. */
export const draftLineGoodsFields = {
  ...lineCellFields,
  productBusinessId: optionalTextSchema,
  skuBusinessId: optionalTextSchema,
  productCode: optionalTextSchema,
  sku: optionalTextSchema,
  colorName: optionalTextSchema,
  sizeName: optionalTextSchema,
};

/** One line of a sale or an exchange, which may bring the draft of a product that doesn't exist yet. */
export const salesDraftItemSchema = z
  .object({
    ...draftLineGoodsFields,
    specMode: specModeSchema.optional(),
    quantity: decimalQuantitySchema4,
    unitPrice: nonNegativeNumberSchema.optional(),
    isNewProductDraft: z.boolean().optional(),
    salesNewProductDraft: salesNewProductDraftSchema.optional(),
  })
  .superRefine((line, context) => {
    const { salesNewProductDraft: draft } = line;
    const refuse = (message: string, ...path: readonly string[]) =>
      context.addIssue({ code: 'custom', message, path: ['salesNewProductDraft', ...path] });

    // Compares two booleans: a missing flag counts as false, so a line with neither flag nor draft
    // passes, and either one alone is refused.
    if ((line.isNewProductDraft === true) !== (draft !== undefined)) {
      refuse('销售新品草稿标记与档案数据必须同时存在');
      // Without a matching pair, comparing references would merely add follow-up messages.
      return;
    }
    if (draft === undefined) return;
    // Both sides are trimmed by now, so ' A1 ' and 'A1' agree. A line that leaves the reference
    // out is refused, because undefined differs from the draft's text.
    if (line.productBusinessId !== draft.productBusinessId) {
      refuse('销售新品草稿商品引用不一致', 'productBusinessId');
    }
    if (line.productCode !== draft.productCode) refuse('销售新品草稿款号不一致', 'productCode');
  });

/** A document line as the checks before storing read it. */
export interface DraftLine extends SubmitCartLine {
  readonly productBusinessId?: string | null | undefined;
  readonly skuBusinessId?: string | null | undefined;
}

/**
 * The third group must start with a digit from 1 to 8 and the fourth with 8, 9, a or b. There is
 * no `g` flag, so repeated tests keep no position.
 */
const STRICT_UUID = /^[0-9a-f]{8}-[0-9a-f]{4}-[1-8][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i;

/** A SKU that is created together with the document has one of these until then. */
export const tempBusinessIdPrefixes = ['temp_', 'new_'] as const;

/**
 * Purchase checks recognise this issue by its text, so no other issue may use the same sentence.
 */
export const UNRESOLVABLE_LINE_MESSAGE = '明细必须包含可解析的商品或规格引用';

export function isStrictUuid(value: unknown): boolean {
  return typeof value === 'string' && STRICT_UUID.test(value.trim());
}

/**
 * Compares the beginning alone and minds case: 'temp_1' matches, 'Temp_1' doesn't.
 */
export function isTemporaryBusinessId(value: unknown): boolean {
  if (typeof value !== 'string') return false;
  const id = value.trim();
  return tempBusinessIdPrefixes.some((prefix) => id.startsWith(prefix));
}

export function isResolvableSkuReference(value: unknown): boolean {
  return isStrictUuid(value) || isTemporaryBusinessId(value);
}

/**
 * A product needs a real UUID, while a SKU may also be temporary. With productBusinessId 'temp_1'
 * and no SKU there are two issues: the format on the field, then the missing reference on the
 * line. With SKU 'new_1' added, the format issue alone remains.
 */
export function validateDraftResolvableSkuLine(
  { productBusinessId, skuBusinessId }: Pick<DraftLine, 'productBusinessId' | 'skuBusinessId'>,
  path: IssuePath,
): ValidationIssue[] {
  const issues: ValidationIssue[] = [];
  const namesProduct = isStrictUuid(productBusinessId);
  const namesSku = isResolvableSkuReference(skuBusinessId);
  if (!namesProduct && isNonBlankText(productBusinessId)) {
    issues.push(buildValidationIssue('无效的ID格式', [...path, 'productBusinessId']));
  }
  if (!namesSku && isNonBlankText(skuBusinessId)) {
    issues.push(buildValidationIssue('无效的ID格式', [...path, 'skuBusinessId']));
  }
  if (!namesProduct && !namesSku) issues.push(buildValidationIssue(UNRESOLVABLE_LINE_MESSAGE, path));
  return issues;
}

/**
 * Paths take the form field, index, so the second line of 'items' reports under items.1. An empty
 * list gives no issues.
 */
export function validateDraftResolvableSkuLines(
  lines: readonly DraftLine[],
  field: string,
): ValidationIssue[] {
  return lines.flatMap((line, index) => validateDraftResolvableSkuLine(line, [field, String(index)]));
}
