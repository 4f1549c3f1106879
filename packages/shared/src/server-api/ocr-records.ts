import { z } from 'zod';
import { createApiSuccessSchema, createDataParser } from '../fields/fields.ts';
import { CONTINUOUS_UNIT_IDS } from '../units/measure-units.ts';

const gridIndexSchema = z.int().min(0);

export const ocrCellLineSchema = z.object({ text: z.string(), score: z.number() });
export type OcrCellLine = z.infer<typeof ocrCellLineSchema>;

/** The last row and column that the cell covers are included. */
export const ocrTableCellSchema = z.object({
  startRow: gridIndexSchema,
  startCol: gridIndexSchema,
  endRow: gridIndexSchema,
  endCol: gridIndexSchema,
  text: z.string(),
  confidence: z.number(),
  lines: z.array(ocrCellLineSchema).optional(),
});
export type OcrTableCell = z.infer<typeof ocrTableCellSchema>;

export const ocrTableMetadataSchema = z.object({
  source: z.string(),
  confidence: z.number(),
  duration: z.number().optional(),
});
export type OcrTableMetadata = z.infer<typeof ocrTableMetadataSchema>;

/** Recognised cells in any order; they may lie outside the grid or on top of each other. */
export const ocrTableDataSchema = z.object({
  rows: gridIndexSchema,
  cols: gridIndexSchema,
  cells: z.array(ocrTableCellSchema),
  type: z.enum(['with_line', 'without_line']).optional(),
  metadata: ocrTableMetadataSchema,
});
export type OcrTableData = z.infer<typeof ocrTableDataSchema>;

/** "ambiguous": several products fit, and the match is the likeliest of them. */
export const salesOrderOcrMatchConfidenceSchema = z.enum(['exact', 'inferred', 'ambiguous', 'none']);
/** "incompatible": the written quantity can't be taken over and waits for the user. */
export const salesOrderOcrUnitConversionStatusSchema = z.enum(['exact', 'converted', 'incompatible', 'none']);
/** The product's base unit, or the one it is shown in. */
export const salesOrderOcrQuantityDenominationSchema = z.enum(['base', 'screen']);

/** `raw` fields are as written on the sheet, the others as resolved for the matched product. */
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
  candidateBusinessIds: z.array(z.string()),
  unitConversionStatus: salesOrderOcrUnitConversionStatusSchema,
  quantityDenomination: salesOrderOcrQuantityDenominationSchema,
  inferredNewProductMeasureUnit: z.enum(CONTINUOUS_UNIT_IDS).nullable(),
  inferredNewProductBaseUnit: z.string().nullish(),
  matchReason: z.string().optional(),
  unitReason: z.string().optional(),
  colorName: z.string().optional(),
  sizeName: z.string().optional(),
});
export type SalesOrderOcrRecognizedItem = z.infer<typeof salesOrderOcrRecognizedItemSchema>;

export const salesOrderOcrRecognizeDataSchema = z.object({
  items: z.array(salesOrderOcrRecognizedItemSchema),
  metadata: z.object({
    source: z.literal('qwen'),
    duration: z.number(),
    catalogSize: z.int().min(0),
    strategy: z.literal('single_pass'),
  }),
});
export type SalesOrderOcrRecognizeData = z.infer<typeof salesOrderOcrRecognizeDataSchema>;

export const ocrRecognizeBodySchema = z.object({
  image: z.string().min(1, '请提供图片数据 (base64 或 URL)'),
});
export const salesOrderOcrRecognizeBodySchema = ocrRecognizeBodySchema;

export const ocrTableResponseSchema = createApiSuccessSchema(ocrTableDataSchema);
export const salesOrderOcrRecognizeResponseSchema = createApiSuccessSchema(salesOrderOcrRecognizeDataSchema);

export const parseOcrTableResponse = createDataParser(ocrTableResponseSchema);
export const parseSalesOrderOcrResponse = createDataParser(salesOrderOcrRecognizeResponseSchema);

type Maybe<Value> = Value | null | undefined;

/** A cell as recognisers write it. */
export interface LooseOcrTableCell {
  readonly startRow?: Maybe<number>;
  readonly start_row?: Maybe<number>;
  readonly startCol?: Maybe<number>;
  readonly start_col?: Maybe<number>;
  readonly endRow?: Maybe<number>;
  readonly end_row?: Maybe<number>;
  readonly endCol?: Maybe<number>;
  readonly end_col?: Maybe<number>;
  readonly text?: Maybe<string>;
  readonly confidence?: Maybe<number>;
  readonly lines?: OcrCellLine[] | undefined;
}

export interface LooseOcrTable {
  readonly rows: number;
  readonly cols: number;
  readonly cells: readonly LooseOcrTableCell[];
  readonly type?: unknown;
  readonly metadata: OcrTableMetadata;
}

const TABLE_TYPES: ReadonlyMap<unknown, OcrTableData['type']> = new Map([
  ['with_line', 'with_line'],
  ['table_with_line', 'with_line'],
  ['without_line', 'without_line'],
  ['table_without_line', 'without_line'],
]);

/** Only renames and fills in: the values are as the recogniser wrote them. */
export function normalizeOcrTableCell(cell: LooseOcrTableCell): OcrTableCell {
  const startRow = cell.startRow ?? cell.start_row ?? 0;
  const startCol = cell.startCol ?? cell.start_col ?? 0;
  return {
    startRow,
    startCol,
    endRow: cell.endRow ?? cell.end_row ?? startRow,
    endCol: cell.endCol ?? cell.end_col ?? startCol,
    text: cell.text ?? '',
    confidence: cell.confidence ?? 0,
    lines: cell.lines,
  };
}

export function normalizeOcrTableData({ rows, cols, cells, type, metadata }: LooseOcrTable): OcrTableData {
  const { source, confidence, duration } = metadata;
  return {
    rows,
    cols,
    cells: cells.map(normalizeOcrTableCell),
    type: TABLE_TYPES.get(type),
    metadata: { source, confidence, duration },
  };
}
