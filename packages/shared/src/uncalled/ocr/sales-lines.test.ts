import { expect, it } from 'vitest';
import {
  classifySalesOrderOcrRow,
  getSalesOrderOcrBlockingIssue,
  type SalesOrderOcrProductSelection,
  type SalesOrderOcrReviewRow,
} from './sales-lines.ts';

const row: SalesOrderOcrReviewRow = { quantity: 2, unitConversionStatus: 'exact', matchConfidence: 'exact' };
const capabilities = { canCreateProductDraft: true, isOffline: false };
const created: SalesOrderOcrProductSelection = { type: 'new' };
const existing = (confirmedByUser: boolean): SalesOrderOcrProductSelection => ({
  type: 'existing',
  product: {},
  confirmedByUser,
});

it.each([
  [
    {},
    created,
    { canCreateProductDraft: false },
    '当前账号不能加新货，请点「换个商品」或删掉这行',
    'attention',
  ],
  [{}, created, { isOffline: true }, '没网时不能加新货，请点「换个商品」或连上网再试', 'attention'],
  [{ newProductName: ' ' }, created, {}, '请填一下新货名字，或点「换个商品」', 'attention'],
  [
    { newProductName: '裙', newProductMeasureUnit: 'kg', quantity: 1.25 },
    created,
    {},
    undefined,
    'new_product',
  ],
  [{ newProductName: '裙', quantity: 1.5 }, created, {}, '数量还没填对，请改一下', 'attention'],
  [
    { unitConversionStatus: 'incompatible' },
    existing(true),
    {},
    '单位对不上，请核对并改一下数量',
    'attention',
  ],
  [
    { unitConversionStatus: 'incompatible', quantityEditedByUser: true },
    existing(true),
    {},
    undefined,
    'matched',
  ],
  [{ quantity: 0 }, existing(true), {}, '数量还没填对，请改一下', 'attention'],
  [{ matchConfidence: 'inferred' }, existing(false), {}, undefined, 'attention'],
  [{ matchConfidence: 'inferred' }, existing(true), {}, undefined, 'matched'],
  [{ matchConfidence: 'none' }, existing(false), {}, undefined, 'matched'],
] as const)('a line with %j for %j and %j', (change, selection, limits, issue, category) => {
  const line = [{ ...row, ...change }, selection, { ...capabilities, ...limits }] as const;
  expect(getSalesOrderOcrBlockingIssue(...line)).toBe(issue);
  expect(classifySalesOrderOcrRow(...line)).toBe(category);
});
