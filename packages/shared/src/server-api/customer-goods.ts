/*
 * Describes the queries and answers about the goods a customer has bought and returned. One set of
 * trade figures serves as the summary and as the base of each product row, which the rows by
 * colour and size extend in turn. From a product the documents behind it can be asked for. The
 * lists of products and documents are read page by page, that of colours and sizes in one go.
 */
import { z } from 'zod';
import {
  createApiSuccessSchema,
  createPageLimitSchema,
  isoDateOnlySchema,
  isoTimeSchema,
} from '../fields/fields.ts';
import { CONTINUOUS_UNIT_IDS } from '../units/measure-units.ts';
import { wechatMiniProductImageFieldsSchema } from './media.ts';

const measureUnitSchema = z.enum(CONTINUOUS_UNIT_IDS);
/**
 * Whole and never negative, unlike the quantities, which may be fractions and, for a net figure,
 * fall below zero.
 */
const countSchema = z.int().min(0);

/** Primary is what the customer received, return what came back, net the balance of the two. */
export const customerGoodsTradeMetricsSchema = z.object({
  discountAmount: z.number().optional(),
  measureUnit: measureUnitSchema.optional(),
  primaryWeighedQuantityText: z.string().optional(),
  returnWeighedQuantityText: z.string().optional(),
  netWeighedQuantityText: z.string().optional(),
  primaryQuantity: z.number(),
  returnQuantity: z.number(),
  netQuantity: z.number(),
  primaryAmount: z.number(),
  returnAmount: z.number(),
  netAmount: z.number(),
});

/**
 * Carries the same figures as the summary, for one product.
 */
export const customerGoodsProductItemSchema = customerGoodsTradeMetricsSchema.extend({
  productBusinessId: z.string().min(1),
  productCode: z.string(),
  documentCount: countSchema,
  netQuantityGloss: z.string().optional(),
  baseUnitName: z.string().optional(),
  ...wechatMiniProductImageFieldsSchema.shape,
});

/**
 * A product row narrowed to one colour and size. Both names must be present but may be empty.
 */
export const customerGoodsSkuItemSchema = customerGoodsProductItemSchema.extend({
  colorName: z.string(),
  sizeName: z.string(),
});

export const customerGoodsDocumentEventTypeSchema = z.enum(['sales_order', 'sales_exchange']);

/**
 * `primaryQuantity` is required for both kinds of document, and the two sides of an exchange come
 * on top of it.
 */
export const customerGoodsDocumentItemSchema = z.object({
  id: z.string().min(1),
  eventType: customerGoodsDocumentEventTypeSchema,
  billNo: z.string().min(1),
  billDate: isoTimeSchema,
  primaryAmount: z.number(),
  primaryQuantity: z.number(),
  /** The two sides of an exchange. */
  returnQuantity: z.number().optional(),
  outQuantity: z.number().optional(),
  measureUnit: measureUnitSchema.optional(),
  baseUnitName: z.string().optional(),
  title: z.string(),
  subtitle: z.string().optional(),
});

export const customerGoodsSortSchema = z.enum(['latest', 'most']);

/**
 * Plain fields rather than a schema, so that each query can spread them into its own. Either end
 * of the period may be left out.
 */
const periodFields = { startDate: isoDateOnlySchema.optional(), endDate: isoDateOnlySchema.optional() };
const pageFields = { cursor: z.string().optional(), limit: createPageLimitSchema(20) };

/**
 * Without a `sort` the query parses to "most".
 */
export const customerGoodsProductsQuerySchema = z.object({
  ...periodFields,
  search: z.string().optional(),
  sort: customerGoodsSortSchema.default('most'),
  ...pageFields,
});
/**
 * Takes the period alone, without a cursor or limit, to match an answer that has no page end.
 */
export const customerGoodsSkusQuerySchema = z.object(periodFields);
/**
 * The product is required; colour and size each narrow the list independently and may be left out.
 */
export const customerGoodsDocumentsQuerySchema = z.object({
  ...periodFields,
  productBusinessId: z.string().min(1),
  colorName: z.string().optional(),
  sizeName: z.string().optional(),
  ...pageFields,
});

/** `nextCursor` goes back unchanged as the next query's `cursor`; null ends the list. */
const pageEndFields = { total: countSchema, nextCursor: z.string().nullable() };

/**
 * The summary comes with each page, beside the rows and the page end.
 */
export const customerGoodsProductsDataSchema = z.object({
  summary: customerGoodsTradeMetricsSchema,
  list: z.array(customerGoodsProductItemSchema),
  ...pageEndFields,
});
export const customerGoodsSkusDataSchema = z.object({ list: z.array(customerGoodsSkuItemSchema) });
export const customerGoodsDocumentsDataSchema = z.object({
  list: z.array(customerGoodsDocumentItemSchema),
  ...pageEndFields,
});

/**
 * The answers as they are sent: the data above inside the common success envelope.
 */
export const customerGoodsProductsResponseSchema = createApiSuccessSchema(customerGoodsProductsDataSchema);
export const customerGoodsSkusResponseSchema = createApiSuccessSchema(customerGoodsSkusDataSchema);
export const customerGoodsDocumentsResponseSchema = createApiSuccessSchema(customerGoodsDocumentsDataSchema);
