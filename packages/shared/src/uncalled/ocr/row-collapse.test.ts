import { expect, it } from 'vitest';
import {
  PurchaseOcrColumnMappingError,
  resolvePurchaseOcrCollapseKey,
  shouldCollapsePurchaseOcrConfirmGroup,
} from './row-collapse.ts';

it.each([
  [{}, 'A100::12.5'],
  [{ rawUnit: ' 公斤 ' }, 'A100::12.5::u:kg::pu:'],
  [{ rawUnit: 'Box' }, 'A100::12.5::u:box::pu:'],
  [{ hasSkuGranularity: true, rawUnit: ' ', rawPriceUnit: '米' }, 'A100::u:::pu:m'],
])('groups a row with %j under %s', (change, key) => {
  const row = { productIdentifier: 'A100', unitPrice: 12.5, hasSkuGranularity: false };
  expect(resolvePurchaseOcrCollapseKey({ ...row, ...change })).toBe(key);
});

it('shows several rows of one price as one', () => {
  const collapses = (...prices: (number | null)[]) =>
    shouldCollapsePurchaseOcrConfirmGroup({ groupItems: prices.map((unitPrice) => ({ unitPrice })) });
  expect([collapses(5), collapses(5, 5), collapses(5, 5.00000001), collapses(null, null)]).toEqual([
    false,
    true,
    false,
    true,
  ]);
});

it('names the columns that are missing', () => {
  expect(new PurchaseOcrColumnMappingError(['款号', '单价']).message).toBe(
    '采购 OCR 表头映射失败，缺少必需列: 款号、单价',
  );
});
