/*
 * Checks the breakdown that `SkuRefinementService` builds from a catalogue in a test database: a
 * full matrix with stock for a product with several specs, and the single state for products that
 * have nothing to lay out.
 */
import { expect, it } from 'vitest';
import { StockMovement } from '../database/index.ts';
import { storeRows } from '../database/schema/testing/memory-database.ts';
import { SHOP, TENANT } from '../database/testing/shop.ts';
import { TestCatalogue } from '../products/testing/catalogue.ts';
import { SkuRefinementService } from './refinement.ts';

it('lays out the colours and sizes that a product has, with their stock', async () => {
  const catalogue = await TestCatalogue.open();
  const specs = ['均色/均码', '红/L', '红/S', '蓝/S'];
  const product = await catalogue.addProduct('A1', { specMode: 'multi', skus: specs });
  const skus = catalogue.skus(product);
  // The 9 pieces lie in another shop, so 红/L is expected with a stock of 0. 红/S shows its 4.
  await storeRows(catalogue.database, StockMovement, [
    { tenant_id: TENANT, shop_id: SHOP, sku_business_id: skus['红/S']?.business_id, quantity: 4 },
    { tenant_id: TENANT, shop_id: 'other', sku_business_id: skus['红/L']?.business_id, quantity: 9 },
  ]);
  const breakdown = new SkuRefinementService(catalogue.database).getBreakdown(TENANT, SHOP, product);
  const size = (sizeName: string, inventory: number) =>
    expect.objectContaining({ sizeName, quantity: 0, inventory });
  // The default SKU appears only by its id and not as a cell. S is expected before L although L is
  // listed first among the specs.
  expect(breakdown).toMatchObject({
    hasRefinedSkus: true,
    defaultSkuBusinessId: skus['均色/均码']?.business_id,
    lockedColorIds: [skus['红/L']?.color_id, skus['蓝/S']?.color_id],
    skuState: { mode: 'matrix', policy: 'optional' },
    skuBreakdown: [
      { colorName: '红', sizes: [size('S', 4), size('L', 0)] },
      { colorName: '蓝', sizes: [size('S', 0)] },
    ],
  });
});

it('starts from the one SKU of a product without colours and sizes', async () => {
  const catalogue = await TestCatalogue.open();
  const service = new SkuRefinementService(catalogue.database);
  // Has a 红/S as well, yet is expected as single: the product's spec mode outweighs the SKUs it
  // happens to have.
  const single = await catalogue.addProduct('A1', { skus: ['均色/均码', '红/S'] });
  // Several specs but no SKU yet, so the state is single and names no SKU.
  const empty = await catalogue.addProduct('B1', { specMode: 'multi' });
  const skuBusinessId = catalogue.skus(single)['均色/均码']?.business_id;
  expect(service.getBreakdown(TENANT, SHOP, single).skuState).toEqual({ mode: 'single', skuBusinessId });
  expect(service.getBreakdown(TENANT, SHOP, empty).skuState).toEqual({ mode: 'single' });
  expect(() => service.getBreakdown(TENANT, SHOP, 'gone')).toThrow('product not found: businessId=gone');
});
