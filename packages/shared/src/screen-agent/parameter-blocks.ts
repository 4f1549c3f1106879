import { z } from 'zod';
import { trimmedText } from '../fields/fields.ts';
import { isWritableUnitPrice } from '../pricing/unit-price.ts';
import { SPEC_AXIS_LABEL_MAX_LENGTH } from '../tenant/feature-settings.ts';
import { BASE_UNIT_MAX_LENGTH, validateBaseUnitName } from '../units/base-units.ts';
import { CONTINUOUS_UNIT_IDS } from '../units/measure-units.ts';

/** Schemas shared by the parameters of all tools. The model reads their descriptions. */

export const filledText = z.string().trim().min(1);

export const productLinePriceValueSchema = z
  .number()
  .min(0)
  .refine((price) => price < 0 || isWritableUnitPrice(price), 'invalid_price');
export const productLineQuantityValueSchema = z.number().min(0);

const SPOKEN_AXIS_NAMES: ReadonlyMap<string, string> = new Map([
  ['规格一', 'axis1'],
  ['规格1', 'axis1'],
  ['规格二', 'axis2'],
  ['规格2', 'axis2'],
]);

export function normalizeScreenAgentSpecAxis(value: unknown): unknown {
  return typeof value === 'string' ? (SPOKEN_AXIS_NAMES.get(value.trim()) ?? value) : value;
}

export const axisSchema = z
  .preprocess(normalizeScreenAgentSpecAxis, z.enum(['axis1', 'axis2']))
  .describe('axis1=商品当前规格一，axis2=当前规格二；也接受「规格一」「规格二」');

export const requiredLineRefSchema = filledText.describe(
  '商品行的稳定引用：列表页必须用页面快照中的真实 lineRef，草稿页固定为 draft',
);
export const specAxisLabelParamSchema = trimmedText(SPEC_AXIS_LABEL_MAX_LENGTH).min(1);
export const continuousUnitSchema = z.enum(CONTINUOUS_UNIT_IDS);

export const baseUnitParamSchema = trimmedText(BASE_UNIT_MAX_LENGTH)
  .min(1)
  .superRefine((name, context) => {
    const validation = validateBaseUnitName(name);
    if (!validation.ok) context.addIssue({ code: 'custom', message: validation.error });
  });

export const measureDraftSchema = z
  .strictObject({
    archiveUnit: continuousUnitSchema.optional(),
    openingStockUnit: continuousUnitSchema.optional(),
    priceUnits: z
      .strictObject({
        deal: continuousUnitSchema.optional(),
        archiveRetail: continuousUnitSchema.optional(),
        catalogCost: continuousUnitSchema.optional(),
      })
      .optional(),
  })
  .describe('新品的连续计量单位：仅当用户明确按重量、长度或面积交易时填写；空对象表示有此意图但未说档案单位');

/** In the unit that the screen shows, by the pack, or by the piece. */
export const spokenDenominationSchema = z.enum(['screen', 'pack', 'piece']);
export type SpokenDenomination = z.infer<typeof spokenDenominationSchema>;

interface CellAxes {
  readonly axis1Value?: string | undefined;
  readonly axis2Value?: string | undefined;
}

const namesAnAxis = ({ axis1Value, axis2Value }: CellAxes): boolean =>
  axis1Value !== undefined || axis2Value !== undefined;

const cellAxes = {
  axis1Value: filledText.optional().describe('规格一的值，仅当该规格存在且用户说到时填写'),
  axis2Value: filledText.optional().describe('规格二的值，仅当该规格存在且用户说到时填写'),
};
const unnamedCellAxes = { axis1Value: filledText.optional(), axis2Value: filledText.optional() };

export const specCellSchema = z.strictObject(cellAxes).refine(namesAnAxis, 'spec_cell_requires_axis_value');
export const specCellQuantitySchema = z
  .strictObject({
    ...cellAxes,
    quantity: productLineQuantityValueSchema.describe('该最终规格格子的数量，整数件'),
  })
  .refine(namesAnAxis, 'spec_cell_requires_axis_value');

export const productLinePriceOperationSchema = z.discriminatedUnion('kind', [
  z.strictObject({ kind: z.literal('set'), value: productLinePriceValueSchema }),
  z.strictObject({ kind: z.literal('delta'), value: z.number() }),
  z.strictObject({ kind: z.literal('percent'), value: z.number() }),
  z.strictObject({ kind: z.literal('markup') }),
]);

export const productLinePriceCellSchema = z
  .strictObject({
    ...unnamedCellAxes,
    value: productLinePriceValueSchema.optional().describe('直接设定该格价格的数值；与 price 二选一'),
    price: productLinePriceOperationSchema
      .optional()
      .describe('价格操作；set 自带 value，此时不填同级 value；与 value 二选一'),
  })
  .refine(namesAnAxis, 'price_cell_requires_axis_value')
  .refine(
    ({ value, price }) => (value === undefined) !== (price === undefined),
    'price_cell_requires_one_operation',
  );

export const ocrPriceCellSchema = z
  .strictObject({ ...unnamedCellAxes, value: productLinePriceValueSchema })
  .refine(namesAnAxis, 'price_cell_requires_axis_value');

export const productLinePriceRoleSchema = z.enum([
  'purchaseCost',
  'catalogCost',
  'saleDeal',
  'archiveRetail',
]);
/** The price that is written: that of the document, or that of the product's record. */
export type ProductLinePriceRole = z.infer<typeof productLinePriceRoleSchema>;

export const productLinePricingPlanSchema = z
  .array(
    z.discriminatedUnion('scope', [
      z.strictObject({
        role: productLinePriceRoleSchema,
        scope: z.literal('all'),
        unit: spokenDenominationSchema
          .optional()
          .describe('用户明确说每包/每件时填 pack/piece；不填表示本次调用后的显示单位'),
        priceMeasureUnit: continuousUnitSchema.optional().describe('连续计量单价或变动金额的口述单位'),
        price: productLinePriceOperationSchema,
      }),
      z.strictObject({
        role: productLinePriceRoleSchema,
        scope: z.literal('cells'),
        unit: spokenDenominationSchema.optional(),
        cells: z.array(productLinePriceCellSchema).min(1),
      }),
    ]),
  )
  .min(1);

const singleQuantity = {
  quantity: productLineQuantityValueSchema,
  unit: spokenDenominationSchema.optional(),
  measureUnit: continuousUnitSchema.optional().describe('连续计量商品行的口述单位；不填表示档案单位'),
};
const cellQuantities = {
  cells: z.array(specCellQuantitySchema).min(1),
  unit: spokenDenominationSchema.optional(),
};

export const quantityPlanSchema = z.discriminatedUnion('kind', [
  z.strictObject({ kind: z.literal('set_single'), ...singleQuantity }),
  z.strictObject({ kind: z.literal('set_all'), ...singleQuantity }),
  z.strictObject({ kind: z.literal('patch_cells'), ...cellQuantities }),
  z.strictObject({ kind: z.literal('replace_cells'), ...cellQuantities }),
]);
export type QuantityPlan = z.infer<typeof quantityPlanSchema>;

export const uniqueLineRefs = z
  .array(filledText)
  .min(1)
  .refine((lineRefs) => new Set(lineRefs).size === lineRefs.length, 'duplicate_lineRef');

export const changePricesTargetSchema = z.discriminatedUnion('scope', [
  z.strictObject({ scope: z.literal('all') }),
  z.strictObject({ scope: z.literal('lines'), lineRefs: uniqueLineRefs }),
]);
