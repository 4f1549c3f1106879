import type { ContinuousUnitId } from '../units/measure-units.ts';

/** "ambiguous": several products fit, and the match is the likeliest of them. */
export const SALES_ORDER_OCR_MATCH_CONFIDENCES = ['exact', 'inferred', 'ambiguous', 'none'] as const;
export type SalesOrderOcrMatchConfidence = (typeof SALES_ORDER_OCR_MATCH_CONFIDENCES)[number];

/** "incompatible": the written quantity can't be taken over and waits for the user. */
export const SALES_ORDER_OCR_UNIT_CONVERSION_STATUSES = [
  'exact',
  'converted',
  'incompatible',
  'none',
] as const;
export type SalesOrderOcrUnitConversionStatus = (typeof SALES_ORDER_OCR_UNIT_CONVERSION_STATUSES)[number];

/** The product's base unit, or the one it is shown in. */
export const SALES_ORDER_OCR_QUANTITY_DENOMINATIONS = ['base', 'screen'] as const;
export type SalesOrderOcrQuantityDenomination = (typeof SALES_ORDER_OCR_QUANTITY_DENOMINATIONS)[number];

/** `raw` fields are as written on the sheet, the others as resolved for the matched product. */
export interface SalesOrderOcrRecognizedItem {
  readonly rawName: string;
  readonly rawQuantityText: string;
  readonly rawQuantity: number | null;
  readonly rawUnit: string | null;
  readonly rawUnitPrice?: number | null | undefined;
  readonly rawPriceUnit?: string | null | undefined;
  readonly unitPrice?: number | null | undefined;
  readonly quantity: number;
  readonly matchedProductBusinessId: string | null;
  readonly matchConfidence: SalesOrderOcrMatchConfidence;
  readonly candidateBusinessIds: readonly string[];
  readonly unitConversionStatus: SalesOrderOcrUnitConversionStatus;
  readonly quantityDenomination: SalesOrderOcrQuantityDenomination;
  readonly inferredNewProductMeasureUnit: ContinuousUnitId | null;
  readonly inferredNewProductBaseUnit?: string | null | undefined;
  readonly matchReason?: string | undefined;
  readonly unitReason?: string | undefined;
  readonly colorName?: string | undefined;
  readonly sizeName?: string | undefined;
}
