import { ocrTableOf } from '@marwinto/shared/ocr/testing';
import { expect, it } from 'vitest';
import { parsePurchaseOcrTable } from './table-parser.ts';

it.each([
  [
    'A123 红色 M | | | 5 | 46 |',
    { productIdentifier: 'A123', colorName: '红色', sizeName: 'M', quantity: 5 },
  ],
  ['A123 红色 M | 蓝色 | | 5 | 46 |', { productIdentifier: 'A123 红色 M', colorName: '蓝色' }],
  ['A123 | 红色 | M | 5 46 230 | |', { quantity: 5, unitPrice: 46, amount: 230 }],
  ['A123 | | | 3 件 | 46 |', { quantity: 3, rawUnit: '件', unitPrice: 46, amount: 138 }],
  ['A123 | | | | 46 | 230', { quantityMissing: true, rawQuantity: null, unitPrice: 46 }],
  ['A123 | | | 5 | | 230', { quantity: 5, unitPrice: undefined, dataIssueType: 'invalid_price' }],
  ['A123 | | | 0 | 46 |', { quantity: 0, dataIssueType: 'invalid_quantity' }],
])('reads the row %s', (row, expected) => {
  const { items } = parsePurchaseOcrTable(ocrTableOf(`款号 | 颜色 | 尺码 | 数量 | 单价 | 金额\n${row}`));
  expect(items).toMatchObject([expected]);
});

it.each([
  ['3箱 | 件', 3, '箱'],
  ['2米5 | 米', 2.5, '米'],
  ['3 | 双', 3, '双'],
  // A box may hold 12, or the quantity may be written twice: only a user who knows the goods can decide.
  ['3 | 12件', 3, '12件'],
])('reads %s as %s %s', (written, rawQuantity, rawUnit) => {
  const { items } = parsePurchaseOcrTable(ocrTableOf(`款号 | 数量 | 单位 | 单价\nA1 | ${written} | 5`));
  expect(items).toMatchObject([{ rawQuantity, rawUnit }]);
});

it.each([
  ['品名 | 颜色 | 数量 | 单价\n圆领 T恤 | | 5 | 46', '圆领 T恤'],
  ['款号 | 数量 | 单价\nD905 灯芯绒衬衫 | | 43', 'D905 灯芯绒衬衫'],
])('keeps a name whole: %s', (note, productIdentifier) => {
  const { items } = parsePurchaseOcrTable(ocrTableOf(note));
  expect(items).toMatchObject([{ productIdentifier, colorName: undefined }]);
});

it('finds no price where the goods are counted in two ways', () => {
  const { logs } = parsePurchaseOcrTable(ocrTableOf('品名 | 件数 | 重量(kg) | 金额\n纽扣 | 2 | 25 | 300'));
  expect(logs.errors).toEqual(['缺少必需列: 单价']);
});

it('tells what it has changed and left out', () => {
  const { stats, logs, leftOut } = parsePurchaseOcrTable(
    ocrTableOf(
      '货号颜色 | 数量 | 单价\n补A1 红 | 2 | 5\nA2 | 2 | 5\nA3 | -1 | 5\nA4 | 0件 | 面议\n合计 | 4 |',
    ),
  );
  expect(stats).toEqual({ totalRows: 5, validRows: 2, skippedRows: 3, totalAmount: 20 });
  expect(leftOut).toMatchObject([
    { productIdentifier: 'A3', rawQuantityText: '-1', reason: 'returned' },
    { productIdentifier: 'A4', rawQuantityText: '0件', reason: 'unreadable' },
  ]);
  expect(logs.warnings).toEqual([
    '未找到金额列，将根据数量×单价计算',
    '第4行: 检测到退货行',
    '第5行: 数量和单价都无效',
  ]);
  expect(logs.corrections).toMatchObject([
    { type: 'column_split', original: '货号颜色', corrected: '货号 + 颜色', location: '列1' },
    { type: 'header', original: '货号', corrected: '款号', location: '列1' },
    { type: 'business_field', original: '补A1', corrected: 'A1', location: '第2行款号列' },
    { type: 'business_field', original: '-1', corrected: '1', reason: '退货数量转为正数' },
    { type: 'business_field', location: '第5行单价列' },
  ]);
});
