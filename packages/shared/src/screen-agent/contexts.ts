import { z } from 'zod';
import { trimmedText } from '../fields/fields.ts';
import { BASE_UNIT_MAX_LENGTH } from '../units/base-units.ts';
import { screenAgentCollectionRefSchema } from './collection-ref.ts';
import { continuousUnitSchema, specAxisLabelParamSchema } from './parameter-blocks.ts';
import type { ScreenAgentScreenId } from './steps.ts';

const MAX_AXIS_VALUES = 20;

const baseUnitNameSchema = trimmedText(BASE_UNIT_MAX_LENGTH).min(1);
const specAxesSchema = z.strictObject({ axis1: specAxisLabelParamSchema, axis2: specAxisLabelParamSchema });
const axisValuesSchema = z.array(z.string().trim().min(1)).max(MAX_AXIS_VALUES);
const referenceSchema = z.string().min(1);

const productLineSchema = z.strictObject({
  lineRef: referenceSchema,
  collectionRef: screenAgentCollectionRefSchema.optional(),
  label: z.string().optional(),
  specMode: z.enum(['single', 'multi']),
  isNewProductDraft: z.boolean(),
  canRegisterSpecs: z.boolean(),
  axis1Label: specAxisLabelParamSchema.optional(),
  axis2Label: specAxisLabelParamSchema.optional(),
  axis1Values: axisValuesSchema.optional(),
  axis2Values: axisValuesSchema.optional(),
  measureUnit: continuousUnitSchema.optional(),
  baseUnitName: baseUnitNameSchema.optional(),
});

const anyScreen = {
  specAxes: specAxesSchema.optional(),
  tenantDefaultBaseUnit: baseUnitNameSchema.optional(),
  productLines: z.array(productLineSchema).optional(),
};

const rights = { canEdit: z.boolean(), canViewPrice: z.boolean(), canViewInventory: z.boolean() };

const entrySchema = z.strictObject({ ...anyScreen, supportsMeasureDrafts: z.literal(true).optional() });

const draftSchema = z.strictObject({
  ...anyScreen,
  draftMeasureUnit: continuousUnitSchema.optional(),
  draftBaseUnitName: baseUnitNameSchema.optional(),
  draftSpecAxes: specAxesSchema.optional(),
  draftAxis1Values: axisValuesSchema.optional(),
  draftAxis2Values: axisValuesSchema.optional(),
});

const countSchema = z.strictObject({
  lineRef: referenceSchema,
  actualQuantity: z.number(),
  bookQuantity: z.number().optional(),
  cells: z
    .array(
      z.strictObject({
        axis1Value: z.string(),
        axis2Value: z.string(),
        actualQuantity: z.number(),
        bookQuantity: z.number().optional(),
      }),
    )
    .optional(),
});

const transferStockSchema = z.strictObject({
  lineRef: referenceSchema,
  skuRef: referenceSchema,
  axis1Value: z.string(),
  axis2Value: z.string(),
  quantity: z.number(),
});

const inventoryTransferSchema = z
  .strictObject({
    ...anyScreen,
    ...rights,
    activeCollectionRef: z.literal('inventoryTransfer'),
    currentShopId: z.string().min(1),
    sourceShopId: z.string(),
    sourceShopName: z.string(),
    targetShopId: z.string().nullable(),
    targetShopName: z.string().nullable(),
    inventory: z.array(transferStockSchema).optional(),
  })
  .refine(({ canViewInventory, inventory }) => canViewInventory || inventory === undefined, {
    path: ['inventory'],
    error: 'inventory_permission_required',
  });

/** The state of each screen that the model is told. */
export const SCREEN_AGENT_CONTEXT_SCHEMAS = {
  purchase: entrySchema,
  purchaseOcr: z.strictObject(anyScreen),
  purchaseDraft: draftSchema,
  sales: entrySchema,
  salesDraft: draftSchema,
  salesReturnExchange: z.strictObject({
    ...anyScreen,
    ...rights,
    activeCollectionRef: z.enum(['salesExchangeReturn', 'salesExchangeOut']),
    customerId: z.string().nullable(),
    customerLocked: z.boolean(),
  }),
  purchaseReturn: z.strictObject({
    ...anyScreen,
    ...rights,
    activeCollectionRef: z.literal('purchaseReturn'),
    supplierId: z.string().nullable(),
    supplierLocked: z.boolean(),
  }),
  inventoryCheck: z.strictObject({
    ...anyScreen,
    ...rights,
    activeCollectionRef: z.literal('inventoryCheck'),
    counts: z.array(countSchema).optional(),
  }),
  inventoryTransfer: inventoryTransferSchema,
} as const satisfies Record<ScreenAgentScreenId, z.ZodType>;
