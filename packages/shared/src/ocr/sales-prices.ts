import { type ContinuousUnitId, resolveContinuousUnitInput } from '../units/measure-units.ts';
import type { SalesOrderOcrUnitConversionStatus } from './sales-order.ts';
import { type OcrUnitInput, resolveWrittenAmounts } from './unit-resolution.ts';
import { type NewProductUnitParams, resolvePurchaseOcrNewProductBaseUnit } from './units.ts';

export type SalesOrderOcrUnitInput = OcrUnitInput;

export interface SalesOrderOcrUnitResolution {
  /** In the product's base or measure unit, as read when it can't be taken over. */
  readonly quantity: number;
  /** Absent when the sheet has no price, null when its price is per a unit that the product doesn't have. */
  readonly unitPrice?: number | null | undefined;
  readonly unitConversionStatus: SalesOrderOcrUnitConversionStatus;
  readonly quantityDenomination: 'base';
  readonly reason?: string | undefined;
}

export function resolveSalesOrderOcrUnitForProduct(
  input: SalesOrderOcrUnitInput,
): SalesOrderOcrUnitResolution {
  // Suppliers write packs without a word. A customer who names no unit asks for pieces, at what he pays for them.
  const isUnitNamed = Boolean(input.rawUnit?.trim() || input.rawPriceUnit?.trim());
  const product = {
    ...input.product,
    productIsPackPrice: false,
    usualPrice: isUnitNamed ? input.product.usualPrice : null,
  };
  const { quantity, unitPrice, status, reason } = resolveWrittenAmounts({ ...input, product });
  return {
    quantity,
    ...(unitPrice !== undefined && { unitPrice }),
    unitConversionStatus: status,
    quantityDenomination: 'base',
    ...(reason !== undefined && { reason }),
  };
}

export function resolveSalesOrderOcrNewProductMeasureUnit({
  rawUnit,
  enabledDimensions,
}: NewProductUnitParams): ContinuousUnitId | null {
  return resolveContinuousUnitInput(rawUnit, enabledDimensions)?.id ?? null;
}

export { resolvePurchaseOcrNewProductBaseUnit as resolveSalesOrderOcrNewProductBaseUnit };
