/*
 * Judges products, supplier links and master data before they are stored. For each kind, a
 * validator returns a result with issues and an assertion throws the same issues. Single records
 * go through the two factories, lists through mapArraySchemaToInputResult; either way the parsed
 * output is dropped and the checked input is handed back. Product creation has a step in front:
 * missing costs are filled in on copies, and those copies are what is checked and returned, so
 * callers must go on with the returned value.
 */
import { z } from 'zod';
import { decimalQuantitySchema4 } from '../fields/decimals.ts';
import { wholeNumberSchema } from '../fields/fields.ts';
import { resolveCreateCostPrice } from '../pricing/unit-price.ts';
import { isSameBaseOrPackUnitExact, validateBaseUnitName } from '../units/base-units.ts';
import { isValidProductQuantity } from '../units/measure-goods.ts';
import { CONTINUOUS_UNIT_IDS } from '../units/measure-units.ts';
import { isValidPackRatio } from '../units/pack.ts';
import {
  categorySchema,
  colorSchema,
  productPersistenceSchema,
  productSpecAxisLabelFields,
  validateProductSpecAxisLabelPair,
} from './input-schemas.ts';
import {
  assertValidationResult,
  createPersistenceAssertion,
  createPersistenceValidator,
  mapArraySchemaToInputResult,
  type PersistenceValidationResult,
  validateFields,
} from './issues.ts';
import {
  nonBlankStringSchema,
  nonNegativeNumberSchema,
  optionalTextSchema,
  packRatioSchema,
  purchaseDraftIdentifierFieldsSchema,
  uuidStringSchema,
} from './line-schemas.ts';

const nullableTextSchema = z.string().trim().nullish();

/**
 * Kept apart from the refined schema below, so that the type of the parsed fields can be inferred
 * for the rules between them.
 */
const productCreationFieldsSchema = z.object({
  identifierFields: purchaseDraftIdentifierFieldsSchema,
  ...productSpecAxisLabelFields,
  colorName: optionalTextSchema,
  sizeName: optionalTextSchema,
  unitPrice: nonNegativeNumberSchema,
  retailPrice: nonNegativeNumberSchema.optional(),
  quantity: decimalQuantitySchema4,
  measureUnit: z.enum(CONTINUOUS_UNIT_IDS).optional(),
  baseUnitName: nullableTextSchema,
  tenantId: uuidStringSchema.optional(),
  specMode: z.enum(['single', 'multi'], {
    // Tells a missing mode from a wrong one, and takes precedence over the general wording for
    // failures.
    error: ({ input }) => (input === undefined ? 'specMode 必填' : 'specMode 必须为 single 或 multi'),
  }),
  isPackPrice: z.boolean(),
  packRatio: packRatioSchema,
  packUnitName: nullableTextSchema,
});

type ProductCreationFields = z.infer<typeof productCreationFieldsSchema>;

/** A product that a purchase document creates. */
export const productCreationInputSchema = productCreationFieldsSchema.superRefine((product, context) => {
  const { measureUnit, isPackPrice, packRatio } = product;
  const refuse = (field: keyof ProductCreationFields, message: string) =>
    context.addIssue({ code: 'custom', message, path: [field] });

  // Reports into the same context, so its issues come before those added below.
  validateProductSpecAxisLabelPair(product, context);
  // The whole product is passed because its unit decides what is valid: 1.25 passes in
  // centimetres, but 1.5 without a measure unit is refused.
  if (!isValidProductQuantity(product.quantity, product)) {
    refuse('quantity', measureUnit ? '无效计量数量' : '必须为正整数');
  }
  // One issue covers all three conflicts. The loose comparison lets a ratio of null count as
  // absent, like undefined.
  if (measureUnit && (product.specMode !== 'single' || isPackPrice || packRatio != null)) {
    refuse('measureUnit', '连续计量商品固定单规格且不能使用包装换算');
  }
  const baseUnitProblem = findBaseUnitProblem(product);
  if (baseUnitProblem !== undefined) refuse('baseUnitName', baseUnitProblem);
  // The field's schema lets an absent ratio pass; with pack prices it is required, which can be
  // judged only here.
  if (isPackPrice && !isValidPackRatio(packRatio)) refuse('packRatio', '按盒建档必须填写有效 pack_ratio');
});

/**
 * Returns the first problem found, so a base unit gets at most one message from here. The name
 * itself is judged before its conflict with a measure unit or the pack unit.
 */
function findBaseUnitProblem({
  baseUnitName,
  measureUnit,
  packUnitName,
}: ProductCreationFields): string | undefined {
  // Covers null, undefined and a text that trimming has left empty.
  if (!baseUnitName) return undefined;
  const verdict = validateBaseUnitName(baseUnitName);
  if (!verdict.ok) return verdict.error;
  if (measureUnit) return '连续计量商品不能设置离散基本单位';
  return isSameBaseOrPackUnitExact(baseUnitName, packUnitName) ? '基本单位不能与包装单位重名' : undefined;
}

/**
 * Uses the plain whole number schema for the ratio, so the minimum of 2 doesn't apply and 1 is
 * accepted.
 */
export const productSupplierLinkPersistenceSchema = z.object({
  productBusinessId: uuidStringSchema,
  supplierProductCode: optionalTextSchema,
  supplierPrice: nonNegativeNumberSchema.nullish(),
  isPackPrice: z.boolean().optional(),
  packRatio: wholeNumberSchema.nullish(),
  packUnitName: z.string().nullish(),
});

export const masterDataCategorySchema = categorySchema.extend({ name: nonBlankStringSchema });
export const masterDataColorSchema = colorSchema.extend({ name: nonBlankStringSchema });
/**
 * The same schema object as for colours: a rule added there holds for sizes too.
 */
export const masterDataSizeSchema = masterDataColorSchema;

export const warehouseLocationPersistenceSchema = z.object({
  name: nonBlankStringSchema,
  shopId: uuidStringSchema,
  code: optionalTextSchema,
  sortOrder: wholeNumberSchema.optional(),
  remark: z.string().optional(),
});

const creationInputsSchema = z.array(productCreationInputSchema).min(1, '至少需要一个待创建商品');

/** A product may be bought before its cost is known. Anything but a number is left for the schema to refuse. */
export function coerceProductCreationInputCost<Input>(input: Input): Input {
  // Spreading an array or null would turn it into a plain object and hide the wrong type from the
  // schema, so such values pass through untouched.
  if (typeof input !== 'object' || input === null || Array.isArray(input)) return input;
  const { unitPrice }: { readonly unitPrice?: unknown } = input;
  if (unitPrice != null && typeof unitPrice !== 'number') return input;
  // Builds a copy, so the caller's object keeps its missing cost.
  return { ...input, unitPrice: resolveCreateCostPrice(unitPrice) };
}

export function validateProductCreationInputsForPersistence<Input>(
  inputs: readonly Input[],
): PersistenceValidationResult<readonly Input[]> {
  const priced = inputs.map(coerceProductCreationInputCost);
  // The priced list is passed twice, once to be checked and once to be returned. Returning
  // `inputs` instead would lose the filled costs.
  return mapArraySchemaToInputResult(validateFields(creationInputsSchema, priced), priced);
}

/**
 * Throws for an empty list too. The returned products carry the filled costs, the argument
 * doesn't.
 */
export function assertProductCreationInputsForPersistence<Input>(inputs: readonly Input[]): readonly Input[] {
  return assertValidationResult(validateProductCreationInputsForPersistence(inputs));
}

/**
 * The type bound merely asks for an object; which fields it must have is decided by the schema at
 * run time.
 */
export const validateProductForPersistence = createPersistenceValidator<object>(productPersistenceSchema);
export const assertProductForPersistence = createPersistenceAssertion<object>(validateProductForPersistence);

export const validateProductSupplierLinkForPersistence = createPersistenceValidator<object>(
  productSupplierLinkPersistenceSchema,
);
export const assertProductSupplierLinkForPersistence = createPersistenceAssertion<object>(
  validateProductSupplierLinkForPersistence,
);

/**
 * Has no minimum length, so a product without supplier links is accepted, unlike an empty list of
 * products to create.
 */
const supplierLinksSchema = z.array(productSupplierLinkPersistenceSchema);

export function validateProductSupplierLinksForPersistence<Input>(
  inputs: readonly Input[],
): PersistenceValidationResult<readonly Input[]> {
  // Nothing is filled in here, so the caller gets its own array back.
  return mapArraySchemaToInputResult(validateFields(supplierLinksSchema, inputs), inputs);
}

export function assertProductSupplierLinksForPersistence<Input>(inputs: readonly Input[]): readonly Input[] {
  return assertValidationResult(validateProductSupplierLinksForPersistence(inputs));
}

export const validateCategoryForPersistence = createPersistenceValidator<object>(masterDataCategorySchema);
export const assertCategoryForPersistence = createPersistenceAssertion<object>(
  validateCategoryForPersistence,
);

export const validateColorForPersistence = createPersistenceValidator<object>(masterDataColorSchema);
export const assertColorForPersistence = createPersistenceAssertion<object>(validateColorForPersistence);

export const validateSizeForPersistence = createPersistenceValidator<object>(masterDataSizeSchema);
export const assertSizeForPersistence = createPersistenceAssertion<object>(validateSizeForPersistence);

export const validateWarehouseLocationForPersistence = createPersistenceValidator<object>(
  warehouseLocationPersistenceSchema,
);
/**
 * Like the other assertions, throws a PersistenceValidationError that holds every issue found and
 * takes its message from the first.
 */
export const assertWarehouseLocationForPersistence = createPersistenceAssertion<object>(
  validateWarehouseLocationForPersistence,
);
