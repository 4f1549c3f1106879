import { expect, it } from 'vitest';
import { CUSTOMER, SELLER, SHOP, TENANT } from '../database/testing/shop.ts';
import {
  assertDocumentSubmitValid,
  validateInventoryCheckSubmitParams,
  validateSalesExchangeSubmitParams,
} from './submit-checks.ts';

it('an exchange with a walk-in customer is settled at once', async () => {
  const line = { productBusinessId: CUSTOMER, quantity: 1, unitPrice: 0 };
  const exchange = {
    tenantId: TENANT,
    shopId: SHOP,
    customerId: CUSTOMER,
    operatedBy: SELLER,
    billNo: 'EX-1',
    returnItems: [line],
    exchangeItems: [{ ...line, unitPrice: 100 }],
    returnTotalAmount: 0,
    outTotalAmount: 100,
    netAmount: 100,
    paidAmount: 50,
    totalQuantity: 2,
  };
  expect(await validateSalesExchangeSubmitParams(exchange, true)).toBe('散户退换货必须当场结清');
  expect(await validateSalesExchangeSubmitParams(exchange, false)).toBeUndefined();
  expect(await validateSalesExchangeSubmitParams({ ...exchange, returnItems: [] }, true)).toBe(
    '请至少填写一个退回商品的数量',
  );
});

it('the first finding stops a document', async () => {
  const header = { shopId: SHOP, billNo: 'CHK-1', checkDate: new Date() };
  const finding = await validateInventoryCheckSubmitParams(header, []);
  expect(() => assertDocumentSubmitValid(finding)).toThrow('盘点明细不能为空');
  expect(() => assertDocumentSubmitValid(undefined)).not.toThrow();
});
