/*
 * Reads what a tenant, or one shop of it, has in stock and what that is worth. `readStockedSkus`
 * takes the quantities from the balances table, joins the latest SKU and product, settles on a
 * unit cost and values each row in cents; `describeStock` then adds the descriptors and turns the
 * cents into units. Nothing here brings the balances up to date, so a caller has to see to that
 * before reading. Amounts stay in cents until the last step, so sums over shops are made before
 * the conversion.
 */
import type { Database } from '@marwinto/object-store';
import { EFFECT_CANCEL_REFERENCE_TYPES_BY_TABLE } from '@marwinto/shared/documents';
import {
  addQuantities,
  centsToUnit,
  lineAmountCents,
  quantityFromTicks,
  sqlRoundHalfUpQuantityTicks,
} from '@marwinto/shared/money';
import { firstExplicitCatalogPrice } from '@marwinto/shared/pricing';
import { sqlStringLiteral } from '@marwinto/shared/text';
import { loadSkuDescriptors, type SkuDescriptor } from './sku-descriptors.ts';

export interface StockScope {
  /**
   * The balances and the last movements are looked up within this tenant.
   */
  readonly tenantId: string;
  /**
   * Left out, the figures cover all the tenant's shops, with one entry for a SKU.
   */
  readonly shopId?: string | undefined;
}

/** One SKU in stock or oversold, with what a piece of it has cost. */
export interface StockedSku {
  readonly skuBusinessId: string;
  readonly productBusinessId: string;
  readonly productCode: string;
  /**
   * Below zero when oversold. A sum over shops can come to 0, as with 3 in one shop and -3 in
   * another, and the SKU then stays in the list.
   */
  readonly quantity: number;
  readonly costPrice: number;
  readonly valueCents: number;
}

export interface InventoryBalanceItem extends SkuDescriptor {
  readonly productCode: string;
  readonly currentQuantity: number;
  readonly costPrice: number;
  readonly totalValue: number;
}

interface StockRow {
  readonly skuBusinessId: string;
  readonly productBusinessId: string;
  readonly productCode: string;
  /**
   * The balance rounded in SQL to whole ticks; `quantityFromTicks` turns it back into a quantity.
   */
  readonly ticks: number;
  readonly skuCost: number | null;
  readonly productCost: number | null;
  /**
   * Null when the SKU or the product has a cost other than 0, or when no movement fits. Otherwise
   * it is the newest fitting movement's unit cost or, where that is 0 or null, its total divided
   * by its quantity: 30 for 6 pieces gives 5.
   */
  readonly lastCost: number | null;
}

/**
 * A movement whose reference number also appears under one of these types doesn't count for the
 * last cost.
 */
const CANCELLATIONS = [...(EFFECT_CANCEL_REFERENCE_TYPES_BY_TABLE.get('stock_movements') ?? [])];

/** The cost of a piece when the SKU last moved, for goods whose cost nobody has entered. */
const LAST_COST = `case when coalesce(k.cost_price, 0) = 0 and coalesce(p.cost_price, 0) = 0 then (
  select coalesce(nullif(m.unit_cost, 0), m.total_cost / m.quantity) from stock_movements m
  where m.tenant_id = k.tenant_id and m.sku_business_id = k.business_id and +m.is_deleted = 0
    and m.quantity <> 0 and (m.unit_cost > 0 or m.total_cost <> 0)
    and m.reference_no not in (
      select c.reference_no from stock_movements c
      where c.reference_type in (${CANCELLATIONS.map(sqlStringLiteral).join(', ')})
    )
  order by m.occurred_at desc, m.created_at desc limit 1
) end`;

/** The SKUs in stock, without deleted goods. The balances are up to date. */
export function readStockedSkus({ storage }: Database, { tenantId, shopId }: StockScope): StockedSku[] {
  // The joins drop balances whose SKU or product is deleted or has no latest row. The shop's
  // condition and its parameter depend on the same test and must change together, or the
  // placeholders no longer match the values.
  const rows = storage.all<StockRow>(
    `select k.business_id as skuBusinessId, p.business_id as productBusinessId, p.code as productCode,
      ${sqlRoundHalfUpQuantityTicks('b.quantity')} as ticks, k.cost_price as skuCost, p.cost_price as productCost,
      ${LAST_COST} as lastCost
    from sku_inventory_balances b
    cross join product_skus k on k.business_id = b.sku_business_id and k.is_latest = 1 and k.is_deleted = 0
    cross join products p on p.business_id = k.product_business_id and p.is_latest = 1 and p.is_deleted = 0
    where b.tenant_id = ? ${shopId ? 'and b.shop_id = ?' : ''} and b.quantity <> 0`,
    [tenantId, ...(shopId ? [shopId] : [])],
  );
  const stock = rows.map(({ ticks, skuCost, productCost, lastCost, ...sku }) => {
    const quantity = quantityFromTicks(ticks);
    // `lastCost` can't override an entered cost, because the query yields it only when both
    // catalogue costs are 0 or null. With no cost known at all, the stock is valued at 0.
    const costPrice = lastCost ?? firstExplicitCatalogPrice(skuCost, productCost) ?? 0;
    return { ...sku, quantity, costPrice, valueCents: lineAmountCents(costPrice, quantity) };
  });
  // Without a shop, a SKU comes back once for each shop that has a balance of it.
  return shopId ? stock : addUpShops(stock);
}

/** Adds up the shops, so that the value of all of them is the sum of theirs, to the cent. */
function addUpShops(stock: readonly StockedSku[]): StockedSku[] {
  // The map keeps the order in which the SKUs first appeared.
  const skus = new Map<string, StockedSku>();
  for (const sku of stock) {
    // The values are added, not worked out again from the summed quantity. With lines rounded to
    // the nearest cent, 0.1 at a cost of 0.33 in three shops is 3 cents each and 9 together, where
    // 0.3 at once would give 10. The cost price is the same in all shops, so it doesn't matter
    // whose is kept.
    const { quantity = 0, valueCents = 0 } = skus.get(sku.skuBusinessId) ?? {};
    skus.set(sku.skuBusinessId, {
      ...sku,
      quantity: addQuantities(quantity, sku.quantity),
      valueCents: valueCents + sku.valueCents,
    });
  }
  return [...skus.values()];
}

/** Every SKU in stock, with its value. */
export function getInventoryBalance(database: Database, scope: StockScope): InventoryBalanceItem[] {
  return describeStock(database, scope, readStockedSkus(database, scope));
}

/**
 * Takes stock that has been read already and keeps its order and length.
 */
export function describeStock(
  database: Database,
  { tenantId }: StockScope,
  stock: readonly StockedSku[],
): InventoryBalanceItem[] {
  const skus = loadSkuDescriptors(
    database,
    tenantId,
    stock.map(({ skuBusinessId }) => skuBusinessId),
  );
  return stock.map(({ skuBusinessId, productBusinessId, productCode, quantity, costPrice, valueCents }) => {
    // A SKU without a descriptor still gets its item, so the total value doesn't lose it.
    const { sku = '', colorName = null, sizeName = null } = skus.get(skuBusinessId) ?? {};
    return {
      skuBusinessId,
      productBusinessId,
      productCode,
      sku,
      colorName,
      sizeName,
      currentQuantity: quantity,
      costPrice,
      totalValue: centsToUnit(valueCents),
    };
  });
}
