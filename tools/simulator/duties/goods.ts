import type { PrefillLine } from '@marwinto/shared/bridge';
import type { Clerk } from '../clerk.ts';

export interface Goods {
  readonly productId: string;
  readonly skuId: string;
  readonly code: string;
  readonly specMode: 'single' | 'multi';
  /** Somebody has to ask for it where nobody has set one. */
  readonly price: number;
  readonly isOnSale: 0 | 1;
  readonly isInStock: 0 | 1;
}

const GOODS_SQL = `
  select p.business_id as productId, s.business_id as skuId, p.code, p.spec_mode as specMode,
    coalesce(s.retail_price, p.retail_price, 10) as price, p.status = 'active' as isOnSale,
    exists (
      select 1 from sku_inventory_balances b
      where b.sku_business_id = s.business_id and b.shop_id = ? and b.quantity <> 0
    ) as isInStock
  from products p join product_skus s on s.product_business_id = p.business_id
  where p.is_latest = 1 and p.is_deleted = 0 and s.is_latest = 1 and s.is_deleted = 0
  order by p.code, s.business_id`;

const goodsOf = ({ till }: Clerk) => till.rows<Goods>(GOODS_SQL, till.scope.shopId);

/** Up to so many different products on sale, each with one of its colours and sizes. */
export function pickGoods(clerk: Clerk, most: number): Goods[] {
  return pickSome(
    clerk,
    goodsOf(clerk).filter(({ isOnSale }) => isOnSale),
    most,
  );
}

/** The same of all that hangs in the shop: last year's goods are counted, moved and sent back too. */
export function pickShopGoods(clerk: Clerk, most: number): Goods[] {
  return pickSome(
    clerk,
    goodsOf(clerk).filter(({ isOnSale, isInStock }) => isOnSale || isInStock),
    most,
  );
}

function pickSome({ random }: Clerk, all: readonly Goods[], most: number): Goods[] {
  const products = new Map(random.sample(all, all.length).map((goods) => [goods.productId, goods]));
  return [...products.values()].slice(0, random.between(1, most));
}

/** The goods of recorded lines, unless some of them are gone. */
export function findGoods(clerk: Clerk, lines: readonly PrefillLine[]): (readonly [Goods, PrefillLine])[] {
  const all = new Map(goodsOf(clerk).map((goods) => [goods.skuId, goods]));
  const found = lines.flatMap((line) => {
    const goods = all.get(line.skuBusinessId);
    return goods ? [[goods, line] as const] : [];
  });
  return found.length === lines.length ? found : [];
}

/** A line of a document as the forms send it. */
export function lineOf({ skuId, specMode }: Goods, quantity: number, unitPrice: number) {
  const allocations = specMode === 'multi' ? [{ skuBusinessId: skuId, quantity, unitPrice }] : undefined;
  return { quantity, unitPrice, ...(allocations && { allocations }) };
}

export function totalOf(lines: readonly { readonly quantity: number; readonly unitPrice: number }[]): number {
  return lines.reduce((sum, { quantity, unitPrice }) => sum + quantity * unitPrice, 0);
}
