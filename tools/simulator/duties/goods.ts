import type { Clerk } from '../clerk.ts';

export interface Goods {
  readonly productId: string;
  readonly skuId: string;
  readonly code: string;
  readonly specMode: 'single' | 'multi';
  readonly price: number;
}

const GOODS_SQL = `
  select p.business_id as productId, s.business_id as skuId, p.code, p.spec_mode as specMode,
    coalesce(s.retail_price, p.retail_price, 10) as price
  from products p join product_skus s on s.product_business_id = p.business_id
  where p.is_latest = 1 and p.is_deleted = 0 and p.status = 'active' and s.is_latest = 1 and s.is_deleted = 0
  order by p.code, s.business_id`;

/** Up to so many different products, each with one of its colours and sizes. */
export function pickGoods({ till, random }: Clerk, most: number): Goods[] {
  const all = till.rows<Goods>(GOODS_SQL);
  const products = new Map(random.sample(all, all.length).map((goods) => [goods.productId, goods]));
  return [...products.values()].slice(0, random.between(1, most));
}

/** The goods of a recorded line, as long as they are sold. */
export function findGoods({ till }: Clerk, skuId: string): Goods | undefined {
  return till.rows<Goods>(GOODS_SQL).find((goods) => goods.skuId === skuId);
}

/** A line of a document as the forms send it. */
export function lineOf({ skuId, specMode }: Goods, quantity: number, unitPrice: number) {
  const allocations = specMode === 'multi' ? [{ skuBusinessId: skuId, quantity, unitPrice }] : undefined;
  return { quantity, unitPrice, ...(allocations && { allocations }) };
}

export function totalOf(lines: readonly { readonly quantity: number; readonly unitPrice: number }[]): number {
  return lines.reduce((sum, { quantity, unitPrice }) => sum + quantity * unitPrice, 0);
}
