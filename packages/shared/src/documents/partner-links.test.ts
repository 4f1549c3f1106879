import { expect, it } from 'vitest';
import { BusinessValidationError } from '../errors/business-validation.ts';
import { CatalogUnavailableError, isActivePartnerRecord, PartnerUnavailableError } from './partner-links.ts';

it.each([
  ['customer', ' 张三 ', '张三', '客户「张三」已删除，请重新选择客户。'],
  ['customer', ' ', undefined, '客户已删除，请重新选择客户。'],
  ['supplier', undefined, undefined, '供应商已删除，请重新选择供应商。'],
] as const)('tells of a deleted %s named "%s"', (role, partnerName, kept, message) => {
  const error = new PartnerUnavailableError({ role, partnerId: 'p1', partnerName });
  expect(error).toBeInstanceOf(BusinessValidationError);
  expect(error).toMatchObject({
    name: 'PartnerUnavailableError',
    code: 'PARTNER_UNAVAILABLE',
    message,
    userMessage: message,
    role,
    partnerId: 'p1',
  });
  expect(error.partnerName).toBe(kept);
});

it.each([
  ['sku', ' A1 ', '商品「A1」的规格已删除，请移除该商品。'],
  ['product', 'A1', '商品「A1」已删除，请移除该商品。'],
  ['product', '', '商品已删除，请移除该商品。'],
])('tells of a deleted %s of the product "%s"', (kind, productCode, message) => {
  const error = new CatalogUnavailableError({ kind, productCode, skuBusinessId: '' });
  expect(error).toMatchObject({
    name: 'CatalogUnavailableError',
    code: 'CATALOG_UNAVAILABLE',
    userMessage: message,
  });
  expect(error.message).toBe(message);
  expect(error.skuBusinessId).toBeUndefined();
});

it('takes a record for live unless it is missing or deleted', () => {
  expect([{}, { isDeleted: false }, { isDeleted: true }, null].map(isActivePartnerRecord)).toEqual([
    true,
    true,
    false,
    false,
  ]);
});
