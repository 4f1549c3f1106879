/*
 * Ranks the products that were bought and lists the colours and sizes of a single one. Both
 * readers start from the same rows: purchased lines are checked, grouped by SKU, summed and sorted
 * by quantity. One reader then filters these rows by product, the other groups them once more.
 * Product and supplier stay on the inner rows for that purpose and are taken off before the rows
 * go out.
 */
import type { Database } from '@marwinto/object-store';
import type { RankingSort } from '@marwinto/shared/bridge';
import { ReportDataError, sumAmounts, sumQuantities } from '@marwinto/shared/reports';
import type { DocumentScope } from '../document-sums.ts';
import { readPurchasedLines } from '../purchase-lines.ts';
import { type DescribedSku, groupLinesBySku } from './sku-groups.ts';

/** The goods of one SKU that suppliers have delivered, less those that went back. */
export interface PurchaseSkuDetail extends Omit<DescribedSku, 'productBusinessId' | 'productCode'> {
  readonly quantity: number;
  /**
   * Net of discounts and returns: goods for 60 on a bill of 100 with 10 off count as 54.
   */
  readonly purchaseAmount: number;
}

export interface ProductPurchaseRankingRow {
  readonly productBusinessId: string;
  readonly productCode: string;
  readonly supplierName: string | null;
  readonly quantity: number;
  readonly purchaseAmount: number;
  /**
   * Counts the rows in `skus`, so one SKU bought in red and in blue counts as 2.
   */
  readonly skuCount: number;
  readonly skus: readonly PurchaseSkuDetail[];
}

interface PurchasedSku extends PurchaseSkuDetail {
  readonly productBusinessId: string;
  readonly productCode: string;
  readonly supplierName: string | null;
}

/** The colours and sizes of one product, most first. */
export function getPurchaseSkuDetails(
  database: Database,
  productBusinessId: string,
  scope: DocumentScope,
): PurchaseSkuDetail[] {
  // The check for a missing SKU runs over the lines of the whole scope, so a broken line of
  // another product makes this call fail too. A product without purchases gives an empty list.
  return collectPurchasedSkus(database, scope)
    .filter((sku) => sku.productBusinessId === productBusinessId)
    .map(toDetail);
}

/** The products that were bought for the largest amounts, or in the largest quantities. */
export function getProductPurchaseRanking(
  database: Database,
  scope: DocumentScope,
  sortBy: RankingSort = 'amount',
  limit?: number,
): ProductPurchaseRankingRow[] {
  const skus = collectPurchasedSkus(database, scope);
  // Without this check, goods of different products that lack an id would be grouped as one
  // product.
  if (skus.some(({ productBusinessId }) => !productBusinessId)) {
    throw new ReportDataError('Missing report product identity');
  }
  const measure = sortBy === 'quantity' ? 'quantity' : 'purchaseAmount';
  // Grouping keeps the order of `skus`, so the rows within a product stay sorted by quantity even
  // when the products are ranked by amount. Without a limit, `slice` returns the whole list.
  return Array.from(
    Map.groupBy(skus, ({ productBusinessId }) => productBusinessId),
    ([productBusinessId, ofProduct]) => ({
      productBusinessId,
      productCode: ofProduct.find(({ productCode }) => productCode)?.productCode ?? '',
      supplierName: ofProduct.find(({ supplierName }) => supplierName)?.supplierName ?? null,
      quantity: sumQuantities(ofProduct, ({ quantity }) => quantity),
      purchaseAmount: sumAmounts(ofProduct, ({ purchaseAmount }) => purchaseAmount),
      skuCount: ofProduct.length,
      skus: ofProduct.map(toDetail),
    }),
  )
    .sort((left, right) => right[measure] - left[measure])
    .slice(0, limit);
}

function collectPurchasedSkus(database: Database, scope: DocumentScope): PurchasedSku[] {
  const lines = readPurchasedLines(database, scope);
  if (lines.some(({ skuBusinessId }) => !skuBusinessId)) {
    throw new ReportDataError('Missing report SKU identity');
  }
  // Both figures are sums over purchases and returns together, so returned goods must come in as
  // negative lines: 6 bought and 5 sent back leave 1. The supplier is the first one named on a
  // line.
  return groupLinesBySku(database, scope.tenantId, lines)
    .map(({ sku, lines: ofSku }) => ({
      ...sku,
      supplierName: ofSku.find(({ supplierName }) => supplierName)?.supplierName ?? null,
      quantity: sumQuantities(ofSku, ({ quantity }) => quantity),
      purchaseAmount: sumAmounts(ofSku, ({ netAmount }) => netAmount),
    }))
    .sort((left, right) => right.quantity - left.quantity);
}

function toDetail(purchased: PurchasedSku): PurchaseSkuDetail {
  const { productBusinessId: _, productCode: __, supplierName: ___, ...detail } = purchased;
  return detail;
}
