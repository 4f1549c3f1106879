/*
 * Checks the requests and answers of table recognition and of order recognition from images. Cells
 * build up to a table and recognised lines to an order; both are then wrapped in the success
 * envelope, from which the parsers at the end return the data. Several schemas are tied by
 * `satisfies` to types declared in the OCR modules, so a schema that no longer fits its type fails
 * to compile.
 */
import { z } from 'zod';
import { createApiSuccessSchema, createDataParser } from '../fields/fields.ts';
import type { PurchaseOcrColumnRoleMapping } from '../ocr/column-roles.ts';
import {
  SALES_ORDER_OCR_MATCH_CONFIDENCES,
  SALES_ORDER_OCR_QUANTITY_DENOMINATIONS,
  SALES_ORDER_OCR_UNIT_CONVERSION_STATUSES,
  type SalesOrderOcrRecognizedItem,
} from '../ocr/sales-order.ts';
import type { OcrTableData } from '../ocr/table.ts';
import { CONTINUOUS_UNIT_IDS } from '../units/measure-units.ts';

/**
 * Serves positions and counts alike, so 0 is valid both as the first row and as the size of an
 * empty table.
 */
const gridIndexSchema = z.int().min(0);

export const ocrCellLineSchema = z.object({ text: z.string(), score: z.number() });

/**
 * Each index is checked by itself; how start relates to end, or a cell to the size of the table,
 * is left to the code that uses it.
 */
export const ocrTableCellSchema = z.object({
  startRow: gridIndexSchema,
  startCol: gridIndexSchema,
  endRow: gridIndexSchema,
  endCol: gridIndexSchema,
  text: z.string(),
  confidence: z.number(),
  lines: z.array(ocrCellLineSchema).readonly().optional(),
});

export const ocrTableMetadataSchema = z.object({
  source: z.string(),
  confidence: z.number(),
  duration: z.number().optional(),
});

export const ocrTableDataSchema = z.object({
  rows: gridIndexSchema,
  cols: gridIndexSchema,
  cells: z.array(ocrTableCellSchema).readonly(),
  type: z.enum(['with_line', 'without_line']).optional(),
  metadata: ocrTableMetadataSchema,
}) satisfies z.ZodType<OcrTableData>;

/** The answer of a language model that was asked for the meaning of a table's columns. */
export const purchaseOcrColumnRoleMappingSchema = z.object({
  styleColumn: z.string().nullable(),
  quantityColumn: z.string().nullable(),
  priceColumn: z.string().nullable(),
  unitColumn: z.string().nullish(),
  nameColumns: z.array(z.string()),
  nameJoinSeparator: z.string().optional(),
}) satisfies z.ZodType<PurchaseOcrColumnRoleMapping>;

/**
 * The allowed values live in the OCR module; a value added there is accepted here without a
 * change.
 */
export const salesOrderOcrMatchConfidenceSchema = z.enum(SALES_ORDER_OCR_MATCH_CONFIDENCES);
export const salesOrderOcrUnitConversionStatusSchema = z.enum(SALES_ORDER_OCR_UNIT_CONVERSION_STATUSES);
export const salesOrderOcrQuantityDenominationSchema = z.enum(SALES_ORDER_OCR_QUANTITY_DENOMINATIONS);

/**
 * Three kinds of gap differ here. `rawQuantity` and other nullable fields must be present, if only
 * as null; nullish ones such as `unitPrice` may be null or missing; optional ones such as
 * `colorName` may be missing but not null. Prices start at 0, while `quantity` has no lower bound.
 */
export const salesOrderOcrRecognizedItemSchema = z.object({
  rawName: z.string(),
  rawQuantityText: z.string(),
  rawQuantity: z.number().nullable(),
  rawUnit: z.string().nullable(),
  rawUnitPrice: z.number().min(0).nullish(),
  rawPriceUnit: z.string().nullish(),
  unitPrice: z.number().min(0).nullish(),
  quantity: z.number(),
  matchedProductBusinessId: z.string().nullable(),
  matchConfidence: salesOrderOcrMatchConfidenceSchema,
  candidateBusinessIds: z.array(z.string()).readonly(),
  unitConversionStatus: salesOrderOcrUnitConversionStatusSchema,
  quantityDenomination: salesOrderOcrQuantityDenominationSchema,
  inferredNewProductMeasureUnit: z.enum(CONTINUOUS_UNIT_IDS).nullable(),
  inferredNewProductBaseUnit: z.string().nullish(),
  matchReason: z.string().optional(),
  unitReason: z.string().optional(),
  colorName: z.string().optional(),
  sizeName: z.string().optional(),
}) satisfies z.ZodType<SalesOrderOcrRecognizedItem>;

/**
 * `source` and `strategy` are literals, so an answer that names another engine or strategy is
 * refused until this schema allows it.
 */
export const salesOrderOcrRecognizeDataSchema = z.object({
  items: z.array(salesOrderOcrRecognizedItemSchema).readonly(),
  metadata: z.object({
    source: z.literal('qwen'),
    duration: z.number(),
    catalogSize: z.int().min(0),
    strategy: z.literal('single_pass'),
  }),
});
export type SalesOrderOcrRecognizeData = z.infer<typeof salesOrderOcrRecognizeDataSchema>;

/**
 * Any non-empty text passes; whether it is base64 or a URL is not checked here.
 */
export const ocrRecognizeBodySchema = z.object({
  image: z.string().min(1, '请提供图片数据 (base64 或 URL)'),
});
/**
 * The same schema object under a second name: a change to one body changes both.
 */
export const salesOrderOcrRecognizeBodySchema = ocrRecognizeBodySchema;

export const ocrTableResponseSchema = createApiSuccessSchema(ocrTableDataSchema);
export const salesOrderOcrRecognizeResponseSchema = createApiSuccessSchema(salesOrderOcrRecognizeDataSchema);

export const parseOcrTableResponse = createDataParser(ocrTableResponseSchema);
export const parseSalesOrderOcrResponse = createDataParser(salesOrderOcrRecognizeResponseSchema);
