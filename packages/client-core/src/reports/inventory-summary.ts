/*
 * Totals the stock of the scope and describes its largest items. The quantity, value and SKU count
 * cover all stocked SKUs, while only the listed ones are described in full. Without the right to
 * see costs, the total value and the cost fields of each item are null.
 */
import type { Database } from '@marwinto/object-store';
import type { InventorySummary } from '@marwinto/shared/bridge';
import { centsToUnit } from '@marwinto/shared/money';
import { sumQuantities } from '@marwinto/shared/reports';
import { describeStock, readStockedSkus, type StockScope } from './stock-values.ts';

const LISTED_ITEMS = 50;

/** The goods in stock and their cost, by balances that are up to date. */
export function getInventorySummary(
  database: Database,
  scope: StockScope,
  showsCosts: boolean,
): InventorySummary {
  const stock = readStockedSkus(database, scope);
  // toSorted leaves stock itself unsorted, and ties keep the order in which they were read.
  const top = stock.toSorted((left, right) => right.quantity - left.quantity).slice(0, LISTED_ITEMS);
  return {
    totalQuantity: sumQuantities(stock, ({ quantity }) => quantity),
    totalValue: showsCosts
      ? centsToUnit(stock.reduce((cents, { valueCents }) => cents + valueCents, 0))
      : null,
    skuCount: stock.length,
    topItems: describeStock(database, scope, top).map(({ productBusinessId: _, ...item }) =>
      showsCosts ? item : { ...item, costPrice: null, totalValue: null },
    ),
  };
}
