import type { PrefillLine, SpecRegistration } from '@marwinto/shared/bridge';
import { safeAdd, safeMultiply } from '@marwinto/shared/money';
import type { Clerk } from '../clerk.ts';

export interface Goods {
  readonly productId: string;
  readonly skuId: string;
  readonly code: string;
  readonly specMode: 'single' | 'multi';
  /** The retail price, or what a cashier asks for goods without one. */
  readonly price: number;
  readonly isOnSale: 0 | 1;
  readonly stock: number;
  /** The unit of goods that are measured. */
  readonly measureUnit: string | null;
  readonly packRatio: number | null;
  /** Whether the whole pack is sold. */
  readonly isByPack?: boolean;
  /** A colour and size that the catalogue may lack. */
  readonly registration?: SpecRegistration;
}

export const COLOURS = ['红', '黑', '白', '蓝'];
export const SIZES = ['S', 'M'];

const GOODS_SQL = `
  select p.business_id as productId, s.business_id as skuId, p.code, p.spec_mode as specMode,
    coalesce(s.retail_price, p.retail_price, 10) as price, p.status = 'active' as isOnSale,
    p.measure_unit as measureUnit, (
      select pack_ratio from product_unit_conversions c where c.product_business_id = p.business_id and c.is_deleted = 0
    ) as packRatio, ifnull((
      select b.quantity from sku_inventory_balances b where b.sku_business_id = s.business_id and b.shop_id = ?
    ), 0) as stock
  from products p join product_skus s on s.product_business_id = p.business_id
  where p.is_latest = 1 and p.is_deleted = 0 and s.is_latest = 1 and s.is_deleted = 0
  order by p.code, s.business_id`;

export function findAllGoods({ till }: Clerk): Goods[] {
  return till.rows<Goods>(GOODS_SQL, till.scope.shopId);
}

/** Up to so many different products on sale, each with one of its colours and sizes. */
export function pickGoods(clerk: Clerk, most: number): Goods[] {
  return pickSome(
    clerk,
    findAllGoods(clerk).filter(({ isOnSale }) => isOnSale),
    most,
  );
}

/** The same of all goods in the shop: last year's are counted, moved and sent back too. */
export function pickShopGoods(clerk: Clerk, most: number): Goods[] {
  return pickSome(
    clerk,
    findAllGoods(clerk).filter(({ isOnSale, stock }) => isOnSale || stock !== 0),
    most,
  );
}

function pickSome({ random }: Clerk, all: readonly Goods[], most: number): Goods[] {
  const products = new Map(random.sample(all, all.length).map((goods) => [goods.productId, goods]));
  return [...products.values()].slice(0, random.between(1, most)).map((goods) => {
    if (goods.specMode === 'multi' && random.chance(0.15)) {
      return { ...goods, registration: { colorName: random.pick(COLOURS), sizeName: random.pick(SIZES) } };
    }
    return { ...goods, isByPack: goods.packRatio !== null && random.chance(0.5) };
  });
}

/** The goods of recorded lines, unless some of them are gone. */
export function findGoods(clerk: Clerk, lines: readonly PrefillLine[]): (readonly [Goods, PrefillLine])[] {
  const all = new Map(findAllGoods(clerk).map((goods) => [goods.skuId, goods]));
  const found = lines.flatMap((line) => {
    const goods = all.get(line.skuBusinessId);
    return goods ? [[goods, line] as const] : [];
  });
  return found.length === lines.length ? found : [];
}

/** A line of a document as the forms send it. */
export function lineOf(goods: Goods, count: number, unitPrice: number) {
  // Measured goods are sold by the quarter.
  return lineWith(goods, goods.measureUnit ? safeMultiply(count, 0.25) : count, unitPrice);
}

export function lineWith(
  { skuId, specMode, registration, isByPack }: Goods,
  quantity: number,
  unitPrice: number,
) {
  const cell = registration ? { skuBusinessId: 'temp_1', registration } : { skuBusinessId: skuId };
  const allocations = specMode === 'multi' ? [{ ...cell, quantity, unitPrice }] : undefined;
  return { quantity, unitPrice, ...(allocations && { allocations }), ...(isByPack && { sellByPack: true }) };
}

export function totalOf(lines: readonly { readonly quantity: number; readonly unitPrice: number }[]): number {
  return safeAdd(...lines.map(({ quantity, unitPrice }) => safeMultiply(quantity, unitPrice)));
}
