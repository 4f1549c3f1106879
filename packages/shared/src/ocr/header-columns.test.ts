import { expect, it } from 'vitest';
import { resolvePurchaseOcrColumns } from './header-columns.ts';
import { applyPurchaseOcrStyleHeaderFallbacks } from './header-inference.ts';

it.each([
  ['序号 条码 数量 单价', '序 款号 数量 单价'],
  ['编码 商品 数量', '编码 款号 数量'],
  ['品名 数量 单价(元)', '款号 数量 单价'],
  ['条码 品名 数量', '条码 款号 数量'],
  ['编号 品名及规格 数量', '款号 名称 数量'],
  ['货号 货名 数量 金额(元)', '款号 名称 数量 金额'],
  ['款号 件数 重量(kg) 单价', '款号 数量 - 单价'],
  ['款号 数量 件数 重量 单价', '款号 数量 - - 单价'],
  ['品名 净重(kg) 单价(元/斤)', '款号 数量 单价'],
  ['客户名称 款号 数量', '- 款号 数量'],
  ['颜色 S M', '颜色 S M'],
])('reads the headers %s as %s', (headers, meanings) => {
  expect(resolvePurchaseOcrColumns(headers.split(' ')).map((header) => header ?? '-')).toEqual(
    meanings.split(' '),
  );
});

it('tells which header stands for the style', () => {
  const headers = ['编码', '数量'];
  const cells = headers.map((text, columnIndex) => ({ columnIndex, text }));
  expect(applyPurchaseOcrStyleHeaderFallbacks(headers, cells)).toEqual([
    { columnIndex: 0, original: '编码', corrected: '款号' },
  ]);
  expect(applyPurchaseOcrStyleHeaderFallbacks(headers, cells)).toEqual([]);
});
