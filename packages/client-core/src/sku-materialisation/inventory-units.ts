import type { Database } from '@marwinto/object-store';
import { quantitiesEqual } from '@marwinto/shared/money';
import { isValidProductQuantity, type ProductMeasureFields } from '@marwinto/shared/units';
import { ValidationError } from '../database/index.ts';
import { fetchProductsByBusinessIds } from '../reads/index.ts';
import { productLabelOf } from './cart-item.ts';
import type { AnalyzedLine } from './lines.ts';
import type { SkuRegistry } from './sku-registry.ts';

/** Pieces come whole; weights, lengths and areas have the decimals of their unit. */
export function assertInventoryProductQuantity(
  quantity: number,
  product: ProductMeasureFields,
  { signed, productCode }: { readonly signed: boolean; readonly productCode: string },
): void {
  if (isValidProductQuantity(quantity, product, { signed })) return;
  throw new ValidationError(`商品「${productCode}」的数量不符合商品单位精度`);
}

/**
 * Gives the lines of a count or a transfer the unit of their product, and refuses quantities that it can't have. A
 * count that agrees with the books passes: an old fraction of a piece must not hold up the whole count.
 */
export function bindInventoryQuantityUnits(
  database: Database,
  tenantId: string,
  lines: readonly AnalyzedLine[],
  registry: SkuRegistry,
  scene: 'inventoryCheck' | 'inventoryTransfer',
): AnalyzedLine[] {
  const isCheck = scene === 'inventoryCheck';
  const productIds = lines.map((line) => productIdOf(line, registry));
  const products = new Map(
    fetchProductsByBusinessIds(database, tenantId, productIds).map((product) => [
      product.business_id,
      product,
    ]),
  );
  return lines.map((line, index) => {
    const { item, requirement } = line;
    const productId = productIds[index] ?? '';
    const product = products.get(productId);
    if (!product) throw new ValidationError(`未找到商品「${item.productCode || productId}」的档案`);

    const measureUnit = product.measure_unit;
    for (const { quantity, bookQuantity } of countedQuantities(line)) {
      if (isCheck && bookQuantity !== undefined && quantitiesEqual(bookQuantity, quantity)) continue;
      assertInventoryProductQuantity(
        quantity,
        { measureUnit },
        { signed: isCheck, productCode: productLabelOf(item) },
      );
    }
    return { item: { ...item, measureUnit: measureUnit ?? undefined }, requirement };
  });
}

function productIdOf({ item, requirement }: AnalyzedLine, registry: SkuRegistry): string {
  if (requirement.type !== 'resolved') return requirement.productBusinessId;
  return registry.get(requirement.skuBusinessId)?.product_business_id ?? item.productBusinessId ?? '';
}

function countedQuantities({ item, requirement }: AnalyzedLine) {
  if (requirement.type === 'resolved' || requirement.type === 'default') {
    return [{ quantity: item.quantity, bookQuantity: item.bookQuantitySnapshot }];
  }
  return requirement.entries.map(({ quantity, inventory }) => ({ quantity, bookQuantity: inventory }));
}
