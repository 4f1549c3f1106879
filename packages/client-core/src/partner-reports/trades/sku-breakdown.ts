/*
 * Splits a customer's purchases of one product into its SKUs, with quantity, sales, cost and
 * profit. The aggregates of all SKUs in the scope are collected first and then narrowed to the
 * product, so the work grows with the whole scope.
 */
import type { Database } from '@marwinto/object-store';
import { safeSubtract } from '@marwinto/shared/money';
import { collectSalesSkuAggregates, type DocumentScope } from '../../reports/index.ts';

export interface PartnerSkuBreakdownRow {
  readonly skuBusinessId: string;
  readonly virtualSkuKey: string;
  readonly sku: string;
  readonly colorName: string | null;
  readonly sizeName: string | null;
  readonly quantity: number;
  readonly salesAmount: number;
  readonly costAmount: number;
  readonly profit: number;
}

/** A customer's purchases of one product, by colours and sizes, those that he takes most of first. */
export function getPartnerSkuBreakdown(
  database: Database,
  scope: DocumentScope,
  productBusinessId: string,
): PartnerSkuBreakdownRow[] {
  // Settles equal quantities by colour, then size, then id. A missing name counts as empty text,
  // and the id separates SKUs whose names are alike.
  const names = ({ colorName, sizeName, skuBusinessId }: PartnerSkuBreakdownRow) => [
    colorName ?? '',
    sizeName ?? '',
    skuBusinessId,
  ];
  return [...collectSalesSkuAggregates(database, scope).values()]
    .filter((sku) => sku.productBusinessId === productBusinessId)
    .map((sku) => ({
      skuBusinessId: sku.skuBusinessId,
      virtualSkuKey: sku.virtualSkuKey,
      sku: sku.sku,
      colorName: sku.colorName,
      sizeName: sku.sizeName,
      quantity: sku.quantity,
      salesAmount: sku.salesAmount,
      costAmount: sku.costAmount,
      profit: safeSubtract(sku.salesAmount, sku.costAmount),
    }))
    .sort((left, right) => right.quantity - left.quantity || compareTexts(names(left), names(right)));
}

/**
 * Compares the texts at the first place where the lists differ: red, L against red, M is decided
 * by L and M. Equal lists give 0. Only the places of the left list are searched, so both must have
 * the same length.
 */
function compareTexts(left: readonly string[], right: readonly string[]): number {
  const different = left.findIndex((text, index) => text !== right[index]);
  return different < 0 ? 0 : (left[different] ?? '').localeCompare(right[different] ?? '');
}
