/*
 * Runs purchases through the stock room's runtime and reads the stored rows back, to check what a
 * purchase does to the catalogue. The tests cover new products described on a line, descriptions
 * that are refused, and prices of known goods that follow the purchase. They share one helper that
 * fills in a valid order, and a test overrides what it wants to vary.
 */
import { createMatrixPricingState } from '@marwinto/shared/pricing';
import { createMatrixSkuState, createSkuAllocation } from '@marwinto/shared/sku';
import { asPiecePrice } from '@marwinto/shared/units';
import { beforeEach, expect, it } from 'vitest';
import { Color, Product, ProductSku, StockMovement } from '../database/index.ts';
import { MANAGER, StockRoom, SUPPLIER } from '../inventory/testing/stock-room.ts';
import type { PurchaseOrderParams } from './create-order.ts';
import { buildPurchaseCreateIntent } from './new-product-drafts/index.ts';
import type { PurchaseLine } from './purchase-line.ts';

const DRAFT = 'a0000000-0000-4000-8000-000000000099';
/**
 * With these numbers a cost of 20 rises by 50 percent to 30, and the last test expects 29, which
 * ends in the tail digit.
 */
const purchasePricingConfig = { markupRatePercent: 50, tailDigit: 9 } as const;

let room: StockRoom;
// A fresh room for each test lets them all use the bill number PO-1.
beforeEach(async () => {
  room = await StockRoom.open();
});

/**
 * The overrides are spread last, so passing undefined for a field takes its default away; the
 * second test removes the pricing configuration in this way.
 */
const buy = (items: readonly PurchaseLine[], more: Partial<PurchaseOrderParams> = {}) =>
  room.runtime.purchaseOrders.create({
    ...MANAGER,
    operatedBy: MANAGER.userId,
    billNo: 'PO-1',
    supplierId: SUPPLIER,
    supplierName: '李厂',
    items,
    purchasePricingConfig,
    ...more,
  });

/** A new style in red and in blue, which is dearer. */
function newStyle(): PurchaseLine {
  const size = { id: 'm', name: 'M' };
  const colors = [
    { id: 'red', name: '红' },
    { id: 'blue', name: '蓝' },
  ];
  // Two colours in one size with 3 pieces each make the quantity of 6 on the line, and later the
  // two stock movements of 3.
  const cells = colors.map((color) => ({
    ...createSkuAllocation(color, size, 3),
    entered: asPiecePrice(10),
  }));
  const matrix = createMatrixSkuState({
    policy: 'required',
    catalog: { colors, sizes: [size] },
    allocations: Object.fromEntries(cells.map((cell) => [cell.key, cell])),
  });
  // Shared by the line and its draft, so that both name the same product under the same id.
  const goods = { productBusinessId: DRAFT, productCode: 'N1', specMode: 'multi' } as const;
  return {
    ...goods,
    isNewProductDraft: true,
    identifierFields: [{ name: '款号', value: 'N1' }],
    purchaseNewProductDraft: {
      ...goods,
      pricing: createMatrixPricingState(matrix, { cost: 10, archiveRetail: 25 }),
    },
    skuState: matrix,
    quantity: 6,
    unitPrice: 10,
  };
}

it('a purchase creates the products that it describes', async () => {
  await buy([newStyle()]);
  expect(room.rows(Product)).toMatchObject([{ business_id: DRAFT, code: 'N1', spec_mode: 'multi' }]);
  expect(room.rows(ProductSku).map((sku) => [sku.cost_price, sku.retail_price])).toEqual([
    [10, 25],
    [10, 25],
  ]);
  expect(room.rows(Color).map(({ name }) => name)).toEqual(['均色', '红', '蓝']);
  expect(room.rows(StockMovement).map(({ quantity }) => quantity)).toEqual([3, 3]);
});

it('a description that is not complete is refused before anything is read', async () => {
  const line = newStyle();
  const draft = line.purchaseNewProductDraft;
  if (!draft) throw new Error('no draft');
  // Each case spoils one part of a line that is otherwise complete, so the message can be traced
  // to that part.
  const cases: readonly (readonly [Partial<PurchaseLine>, string])[] = [
    [{ purchaseNewProductDraft: undefined }, '草稿数据不完整'],
    [{ purchaseNewProductDraft: { ...draft, pricing: null } }, '规格尚未完成'],
    [{ purchaseNewProductDraft: { ...draft, specMode: 'single', spuRetailPrice: -1 } }, '售价无效'],
  ];
  for (const [change, message] of cases) {
    await expect(buy([{ ...line, ...change }])).rejects.toThrow(`「N1」${message}`);
  }
  await expect(buy([line], { purchasePricingConfig: undefined })).rejects.toThrow('缺少定价配置');
  // Called directly with an empty permission list: a missing permission switches the price update
  // off with a reason instead of throwing.
  expect(buildPurchaseCreateIntent({ items: [], purchasePricingConfig }, [])).toMatchObject({
    writebackEnabled: false,
    writebackDisabledReason: 'missing_products_update_permission',
  });
});

it('the catalogue learns what goods cost now, and prices those that had no price', async () => {
  const priced = await room.catalogue.addProduct('A1', { retailPrice: 99, costPrice: 1 });
  const unpriced = await room.catalogue.addProduct('B1');
  // The code is x for both products, although the catalogue has A1 and B1: the ids tie a line to
  // its goods.
  const lineOf = (productBusinessId: string, unitPrice: number): PurchaseLine => ({
    productBusinessId,
    productCode: 'x',
    skuBusinessId: room.skuOf(productBusinessId),
    quantity: 1,
    unitPrice,
  });
  // The same product is bought at 30 and then at 28, and the later line decides its cost. Its
  // retail price of 99 stays, while the product without one gets 29 on itself and on its SKU.
  await buy([lineOf(priced, 30), lineOf(priced, 28), lineOf(unpriced, 20)]);
  const pricesOf = (id: string) => {
    const { cost_price: cost, retail_price: retail } = room.catalogue.product(id);
    return { cost, retail, sku: room.catalogue.skus(id)['均色/均码']?.retail_price };
  };
  expect(pricesOf(priced)).toMatchObject({ cost: 28, retail: 99 });
  expect(pricesOf(unpriced)).toEqual({ cost: 20, retail: 29, sku: 29 });
});
