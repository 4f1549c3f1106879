import { describe, expect, it, vi } from 'vitest';
import {
  aggregateDocumentLinesByVirtualSku,
  buildVirtualSkuKey,
  countDistinctRealSkus,
  mergeVirtualSkusByRealSku,
  upsertVirtualSkuAggregate,
  type VirtualSkuAggregate,
  type VirtualSkuInput,
} from './virtual-sku.ts';

it.each([
  ['single', ' 红', 'M', 's1__红__M'],
  ['single', '红__1', 'M', 's1__红_1__M'],
  ['single', undefined, 'M', 's1____M'],
  ['multi', '红', 'M', 's1'],
  [undefined, '红', 'M', 's1'],
])('the key of a %s-spec SKU in %s and %s is %s', (specMode, colorName, sizeName, key) => {
  expect(buildVirtualSkuKey({ skuBusinessId: 's1', specMode, colorName, sizeName })).toBe(key);
});

describe('aggregates', () => {
  const input = (fields: Partial<VirtualSkuInput>): VirtualSkuInput => ({
    skuBusinessId: 's1',
    productBusinessId: 'p1',
    specMode: 'multi',
    ...fields,
  });

  it('add up exactly and complete missing texts', () => {
    const store = new Map<string, VirtualSkuAggregate & { bills: number }>();
    const add = (fields: Partial<VirtualSkuInput>) =>
      upsertVirtualSkuAggregate(store, input(fields), (seed) => ({ ...seed, bills: 0 }));

    add({ quantity: 1, salesAmount: 10.1, colorName: '红' });
    add({ quantity: 2, salesAmount: 0.2, colorName: '蓝', costAmount: Number.NaN });
    add({ quantity: 0, productCode: 'A01', sizeName: 'M' });
    expect([...store.values()]).toEqual([
      {
        skuBusinessId: 's1',
        virtualSkuKey: 's1',
        productBusinessId: 'p1',
        productCode: 'A01',
        sku: '',
        colorName: '红',
        sizeName: 'M',
        quantity: 3,
        salesAmount: 10.3,
        costAmount: 0,
        bills: 0,
      },
    ]);
  });
});

describe('document lines by virtual SKU', () => {
  const line = (id: string, quantity: number, amount: number, fields = {}) => ({
    id,
    skuBusinessId: 's1',
    colorName: '红',
    sizeName: 'M',
    quantity,
    amount,
    unitPrice: 8.5,
    ...fields,
  });
  const group = (...lines: ReturnType<typeof line>[]) =>
    aggregateDocumentLinesByVirtualSku(lines, ({ amount }) => amount);

  it.each([
    ['averages the price of several lines', [line('1', 2, 20), line('2', 3, 33)], 5, 53, 10.6],
    ["keeps a pack's piece price", [line('1', 2, 20, { isPackPrice: true }), line('2', 3, 33)], 5, 53, 8.5],
    ["keeps a single line's own price", [line('1', 3, 10)], 3, 10, 8.5],
    [
      'keeps the first price when the quantities cancel out',
      [line('1', 2, 20), line('2', -2, -20)],
      0,
      0,
      8.5,
    ],
  ])('%s', (_, lines, quantity, amount, unitPrice) => {
    expect(group(...lines)).toEqual([
      expect.objectContaining({ ids: lines.map(({ id }) => id), id: '1', quantity, amount, unitPrice }),
    ]);
  });

  it('splits colours and takes missing texts from later lines', () => {
    const groups = group(
      line('1', 1, 5),
      line('2', 1, 5, { colorName: '蓝' }),
      line('3', 1, 5, { productCode: 'A01', baseUnitName: '件' }),
    );
    expect(groups).toEqual([
      expect.objectContaining({ ids: ['1', '3'], colorName: '红', productCode: 'A01', baseUnitName: '件' }),
      expect.objectContaining({ ids: ['2'], colorName: '蓝', productCode: '', packRatio: null }),
    ]);
  });

  it('warns of a multi-spec SKU whose lines disagree on its colour', () => {
    const warn = vi.fn();
    const lines = [line('1', 1, 5), line('2', 1, 5, { colorName: '蓝' }), line('3', 1, 5)];
    aggregateDocumentLinesByVirtualSku(lines, () => 0, { specModeOf: () => 'multi', warn });
    aggregateDocumentLinesByVirtualSku(lines, () => 0, { specModeOf: () => 'single', warn });
    expect(warn.mock.calls).toEqual([
      [
        expect.stringContaining('多规格商品同一 skuBusinessId 出现多个 virtualSkuKey'),
        { skuBusinessId: 's1', firstKey: 's1__红__M', conflictKey: 's1__蓝__M', lineId: '2' },
      ],
    ]);
  });
});

it('real SKUs are summed and counted without items that have none', () => {
  const items = [
    { skuBusinessId: 's1', quantity: 0.1 },
    { skuBusinessId: '', quantity: 9 },
    { skuBusinessId: 's2', quantity: 4 },
    { skuBusinessId: 's1', quantity: 0.2 },
  ];
  expect([...mergeVirtualSkusByRealSku(items)]).toEqual([
    ['s1', 0.3],
    ['s2', 4],
  ]);
  expect(countDistinctRealSkus(items)).toBe(2);
});
