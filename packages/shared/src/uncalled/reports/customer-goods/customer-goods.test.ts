import { describe, expect, it } from 'vitest';
import { buildCustomerGoodsSessionKey, parseCustomerGoodsCursor } from './cursor.ts';
import type { CustomerGoodsLine } from './details.ts';
import { buildCustomerGoodsDocuments, type CustomerGoodsDocumentSlices } from './documents.ts';
import { customerGoodsWeighedSummary, summarizeCustomerGoodsProductRows } from './metrics.ts';
import {
  buildCustomerGoodsBillDateMsByBillNo,
  buildCustomerGoodsProductRowsFromDetailSlices,
  buildCustomerGoodsSkuRowsFromDetailSlices,
} from './products.ts';

const line = (
  billNo: string,
  productBusinessId: string,
  quantity: number,
  amount: number,
  change: Partial<CustomerGoodsLine> = {},
): CustomerGoodsLine => ({
  tenantId: 't',
  billNo,
  lineBusinessId: `${productBusinessId}-${quantity}`,
  productBusinessId,
  productCode: productBusinessId.toUpperCase(),
  colorName: '红',
  quantity,
  amount,
  ...change,
});
const document = (billNo: string, day: number) => ({
  tenantId: 't',
  id: `id-${billNo}`,
  billNo,
  billDate: new Date(Date.UTC(2026, 0, day)),
});

/** A discount of 10 on the order, and an exchange of one coat for another. */
const SLICES: CustomerGoodsDocumentSlices = {
  orders: [
    { ...document('SO-1', 1), totalAmount: 110, discountAmount: 10, finalAmount: 100, paidAmount: 40 },
  ],
  orderDetails: [
    line('SO-1', 'coat', 1, 55),
    line('SO-1', 'hat', 5, 55, { productBusinessId: '', skuBusinessId: 'hat-sku', productCode: '' }),
  ],
  exchanges: [
    { ...document('EX-1', 2), outTotalAmount: 20, returnTotalAmount: 70, discountAmount: 0, netAmount: -50 },
  ],
  outDetails: [line('EX-1', 'coat', 1, 20, { colorName: ' 蓝 ' })],
  returnDetails: [line('EX-1', 'coat', 1, 70)],
};

describe('what a customer has bought', () => {
  const products = buildCustomerGoodsProductRowsFromDetailSlices(SLICES);
  const coat = {
    productBusinessId: 'coat',
    productCode: 'COAT',
    documentCount: 2,
    primaryQuantity: 2,
    returnQuantity: 1,
    netQuantity: 1,
    primaryAmount: 75,
    returnAmount: 70,
    netAmount: 0,
  };

  it('is told by product, after discounts', () => {
    expect(products).toEqual([
      expect.objectContaining({
        productBusinessId: 'hat-sku',
        productCode: '-',
        documentCount: 1,
        netQuantity: 5,
        netAmount: 50,
      }),
      coat,
    ]);
    expect(summarizeCustomerGoodsProductRows(products)).toMatchObject({ netQuantity: 6, netAmount: 50 });
  });

  it('can begin with what was bought last', () => {
    const times = buildCustomerGoodsBillDateMsByBillNo(SLICES);
    expect(buildCustomerGoodsProductRowsFromDetailSlices(SLICES, times, 'latest')[0]).toEqual(coat);
  });

  it('is told by colour and size', () => {
    expect(buildCustomerGoodsSkuRowsFromDetailSlices(SLICES, 'coat')).toMatchObject([
      { colorName: '蓝', sizeName: '', documentCount: 1, netQuantity: 1, netAmount: 20 },
      { colorName: '红', sizeName: '', documentCount: 2, netQuantity: 0, netAmount: -20 },
    ]);
  });
});

describe('the documents with some goods', () => {
  it('tell how much of them they moved, and how they are settled as a whole', () => {
    expect(buildCustomerGoodsDocuments(SLICES, { productBusinessId: 'coat' })).toEqual([
      {
        id: 'sales_exchange:id-EX-1',
        eventType: 'sales_exchange',
        billNo: 'EX-1',
        billDate: '2026-01-02T00:00:00.000Z',
        primaryAmount: -50,
        primaryQuantity: 0,
        returnQuantity: 1,
        outQuantity: 1,
        title: '销售退换货',
        subtitle: '应退 ¥50',
      },
      expect.objectContaining({
        id: 'sales_order:id-SO-1',
        primaryAmount: 50,
        primaryQuantity: 1,
        subtitle: '未结 ¥60',
      }),
    ]);
  });

  it('can be those of one colour', () => {
    const blue = buildCustomerGoodsDocuments(SLICES, { productBusinessId: 'coat', colorName: '蓝' });
    expect(blue).toMatchObject([{ billNo: 'EX-1', outQuantity: 1, returnQuantity: 0 }]);
  });
});

it.each([
  [['kg'], ['kg'], ['10 kg', '2 kg', '8 kg']],
  [['kg'], ['jin'], ['10 kg', '2 斤', '8']],
  [[undefined], [undefined], [undefined, undefined, undefined]],
])('writes what was shipped in %j and returned in %j as %j', (shipped, returned, [primary, back, net]) => {
  const quantities = { primaryQuantity: 10, returnQuantity: 2, netQuantity: 8 };
  const summary = { ...quantities, primaryAmount: 0, returnAmount: 0, netAmount: 0 };
  expect(customerGoodsWeighedSummary(summary, shipped, returned)).toEqual({
    ...(primary && { primaryWeighedQuantityText: primary }),
    ...(back && { returnWeighedQuantityText: back }),
    ...(net && { netWeighedQuantityText: net }),
  });
});

describe('a cursor', () => {
  const key = buildCustomerGoodsSessionKey({ kind: 'products', search: ' ABC ' });
  const cursor = { v: 2, key, offset: 20, fp: 'f' };

  it.each([
    [cursor, { version: 2, offset: 20, fp: 'f' }],
    [
      { v: 1, key, offset: 20, sessionId: 's' },
      { version: 1, offset: 20, sessionId: 's' },
    ],
    [{ ...cursor, key: buildCustomerGoodsSessionKey({ kind: 'products' }) }, null],
    [{ ...cursor, v: 3 }, null],
    [{ ...cursor, fp: '' }, null],
    [null, null],
  ])('%j reads as %j', (payload, expected) => {
    const sameKey = buildCustomerGoodsSessionKey({ kind: 'products', search: 'abc', sort: 'most' });
    expect(parseCustomerGoodsCursor(JSON.stringify(payload), sameKey)).toEqual(expected);
  });
});
