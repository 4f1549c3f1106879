import { RETAIL_METHOD_NAMES } from '@marwinto/shared/retail';
import { createMatrixSkuState } from '@marwinto/shared/sku';
import { describe, expect, it } from 'vitest';
import { buildPreorderV2CheckoutInput, mapOrderItemToV2Input, type SaleTradeParams } from './trade-input.ts';

const line = { productBusinessId: 'product', skuBusinessId: 'sku', skuCode: 'A1', quantity: 2, unitPrice: 5 };

describe('a line for the server', () => {
  it('names its SKU and how it is counted', () => {
    const counted = { isPackPrice: true, packRatio: 10, packUnitName: '包' };
    expect(mapOrderItemToV2Input({ ...line, ...counted, colorName: '' })).toEqual({
      ...counted,
      productBusinessId: 'product',
      productCode: '',
      skuBusinessId: 'sku',
      sku: 'A1',
      quantity: 2,
      unitPrice: 5,
    });
    expect(mapOrderItemToV2Input({ ...line, ...counted, measureUnit: 'kg' })).toMatchObject({
      isPackPrice: false,
      packRatio: null,
      packUnitName: 'kg',
    });
  });

  it('can not stand for several SKUs', () => {
    const skuState = createMatrixSkuState({ allocations: {} });
    expect(() => mapOrderItemToV2Input({ ...line, skuState })).toThrow(
      '未展开的多规格矩阵行不能直接映射为 V2 SKU 明细',
    );
  });
});

describe('a sale for the server', () => {
  const build = (params: Partial<SaleTradeParams>) =>
    buildPreorderV2CheckoutInput({ requestId: 'preorder', customerId: 'customer', items: [line], ...params });

  it('says what was entered, and no more', () => {
    const input = build({ remark: '', pointsUsed: 0 });
    expect(JSON.parse(JSON.stringify(input))).toEqual({
      requestId: 'preorder',
      customerId: 'customer',
      discount: 0,
      paidAmount: 0,
      paymentMethod: 'cash',
      pointsRedeemed: 0,
      items: [expect.objectContaining({ skuBusinessId: 'sku' })],
    });
    expect(build({}).pointsRedeemed).toBeUndefined();
  });

  it('is paid as the server can book it', () => {
    expect(() => build({ paymentMethod: 'other' })).toThrow(
      expect.objectContaining({
        message: `零售与V2开单仅支持${RETAIL_METHOD_NAMES}`,
        userMessage: `这笔开单仅支持${RETAIL_METHOD_NAMES}`,
      }),
    );
  });
});
