import { createMatrixPricingState } from '@marwinto/shared/pricing';
import { createMatrixSkuState, createSkuAllocation, type SkuMatrixAllocation } from '@marwinto/shared/sku';
import { asPiecePrice } from '@marwinto/shared/units';
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { Product, ProductSku, SalesOrder, SalesOrderDetail, StockMovement } from '../../database/index.ts';
import type { SalesOrderItem } from '../create-input.ts';
import { TestCounter } from '../testing/counter.ts';
import type { SalesNewProductDraft, SalesProductCatalogDraft } from './draft.ts';

const permissions = ['*'];
const emptyCatalog: SalesProductCatalogDraft = {
  spuCostPrice: null,
  spuRetailPrice: null,
  retailManuallyEdited: false,
  singleOpeningQuantity: 0,
  pricing: null,
  pricingStash: null,
};
let counter: TestCounter;

beforeEach(async () => {
  counter = await TestCounter.open();
});

function lineOf(
  productCode: string,
  catalogDraft: Partial<SalesProductCatalogDraft> = {},
  line: Partial<SalesOrderItem> = {},
  draft: Partial<SalesNewProductDraft> = {},
): SalesOrderItem {
  const productBusinessId = draft.productBusinessId ?? crypto.randomUUID();
  return {
    productBusinessId,
    productCode,
    isNewProductDraft: true,
    specMode: 'single',
    quantity: 1,
    unitPrice: 30,
    linePricing: { entered: asPiecePrice(30) },
    salesNewProductDraft: {
      productBusinessId,
      productCode,
      catalogDraft: { ...emptyCatalog, ...catalogDraft },
      ...draft,
    },
    ...line,
  };
}

describe('a new product is created with the sale that sells it', () => {
  it('once, with its first stock, however many lines it has', async () => {
    const line = lineOf('N1', { spuCostPrice: 12, singleOpeningQuantity: 5 });
    await counter.sell([line, { ...line, quantity: 2 }], { permissions });

    expect(counter.rows(Product)).toMatchObject([
      { code: 'N1', cost_price: 12, retail_price: 30, origin_bill_no: 'SO-20260101-120000-abc' },
    ]);
    expect(counter.rows(ProductSku)).toHaveLength(1);
    expect(counter.rows(StockMovement)).toMatchObject([
      { reference_type: 'product_init', quantity: 5, total_cost: 60 },
      { quantity: -1, total_cost: -12 },
      { quantity: -2, total_cost: -24 },
    ]);
    expect(counter.rows(SalesOrderDetail)).toMatchObject([{ product_code: 'N1' }, { product_code: 'N1' }]);
  });

  it('in all its colours and sizes, with the stock that each has', async () => {
    const red = { id: 'red', name: '红' };
    const [m, l] = [
      { id: 'm', name: 'M' },
      { id: 'l', name: 'L' },
    ];
    const matrixOf = (...cells: readonly SkuMatrixAllocation[]) =>
      createMatrixSkuState({
        policy: 'required',
        catalog: { colors: [red], sizes: [m, l] },
        allocations: Object.fromEntries(cells.map((cell) => [cell.key, cell])),
      });
    const stock = matrixOf(createSkuAllocation(red, m, 4), createSkuAllocation(red, l, 0));
    const pricing = createMatrixPricingState(stock, { cost: 8, archiveRetail: 20 });
    const skuState = matrixOf({ ...createSkuAllocation(red, m, 1), entered: asPiecePrice(30) });
    await counter.sell([lineOf('N2', { pricing }, { specMode: 'multi', skuState })], { permissions });
    expect(counter.rows(ProductSku)).toMatchObject([
      { cost_price: 8, retail_price: 20 },
      { cost_price: 8, retail_price: 20 },
    ]);
    expect(counter.rows(StockMovement).map((row) => row.quantity)).toEqual([4, -1]);
  });

  it('before the server books the sale, and not again when that is tried again', async () => {
    const execute = vi.fn(() =>
      Promise.reject(Object.assign(new Error('余额不足'), { status: 422, code: 'DOMAIN_X' })),
    );
    const till = new TestCounter(counter.catalogue, execute);
    const line = lineOf('N3', { spuCostPrice: 1, singleOpeningQuantity: 5 });
    const sale = { permissions, paymentMethod: 'balance', paidAmount: 30 };
    await expect(till.sell([line], sale)).rejects.toThrow('余额不足');
    await expect(till.sell([line], sale)).rejects.toThrow('余额不足');
    expect(counter.rows(Product)).toHaveLength(1);
    expect(counter.rows(StockMovement).map((row) => row.quantity)).toEqual([5]);
  });
});

describe('a sale with a new product is refused', () => {
  it.each<[string, () => Promise<unknown>]>([
    [
      '销售单内新建商品需要商品新增权限和进货价查看权限',
      () => counter.sell([lineOf('N1')], { permissions: ['sales.create'] }),
    ],
    [
      '同款新品「N1」的档案设置不一致，请核对后再结账',
      () => {
        const line = lineOf('N1');
        const { salesNewProductDraft: draft } = line;
        return counter.sell([line, { ...line, salesNewProductDraft: draft && { ...draft, barcode: '1' } }], {
          permissions,
        });
      },
    ],
    [
      '当前处于离线模式',
      () => {
        counter.catalogue.isOffline = true;
        return counter.sell([lineOf('N1')], { permissions });
      },
    ],
    [
      '已有款号 N1',
      async () => {
        await counter.catalogue.addProduct('N1');
        return counter.sell([lineOf('N1')], { permissions });
      },
    ],
  ])('%s', async (message, sell) => {
    await expect(sell()).rejects.toThrow(message);
    expect(counter.rows(SalesOrder)).toEqual([]);
  });
});
