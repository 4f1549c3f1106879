import * as fc from 'fast-check';
import { describe, expect, it } from 'vitest';
import { safeAdd } from '../money/amount.ts';
import { addQuantities } from '../money/quantity.ts';
import { buildDetailRows } from './detail-rows.ts';
import { buildStockRow, toPositiveMoneyAmount } from './rows.ts';
import { line } from './testing/documents.ts';

describe('the lines of a document', () => {
  it('carry their amount, cost and pack', () => {
    const items = [
      line({ quantity: 24, unitPrice: 1.125, sku: '', packRatio: 12, isPackPrice: true, packUnitName: '盒' }),
      line({
        sku: 'A1__红',
        colorName: '红',
        quantity: 1.5,
        amount: 99,
        originalDetailId: 'd1',
        reason: '破',
      }),
    ];
    expect(buildDetailRows(items)).toEqual([
      {
        lineIndex: 1,
        sortOrder: 1,
        productBusinessId: 'p1',
        productCode: 'A1',
        skuBusinessId: 's1',
        sku: 'A1',
        colorName: '',
        sizeName: '',
        quantity: 24,
        unitPrice: 1.125,
        amount: 27,
        finalAmount: 27,
        unitCost: 60,
        totalCost: 1440,
        isPackPrice: true,
        packRatio: 12,
        packUnitName: '盒',
      },
      expect.objectContaining({
        lineIndex: 2,
        sku: 'A1__红',
        colorName: '红',
        amount: 99,
        finalAmount: 99,
        totalCost: 90,
        isPackPrice: false,
        originalDetailId: 'd1',
        reason: '破',
      }),
    ]);
  });

  it.each([
    [{ quantity: 1.23456, measureUnit: 'kg' }, '商品数量与计量单位不符'],
    [{ quantity: 1.5, measureUnit: null }, '商品数量与计量单位不符'],
    [{ quantity: 1.5, measureUnit: null, packUnitName: 'kg' }, '商品数量与计量单位不符'],
    [{ quantity: 1, measureUnit: null, packUnitName: 'kg' }, '按件商品的单据行不能使用连续计量单位快照'],
    [{ quantity: 1, measureUnit: 'furlong' }, '商品计量单位无效'],
    [{ quantity: 1, measureUnit: 'kg', packUnitName: 'm' }, '单据行的计量单位与商品档案不一致'],
  ])('with %o are refused: %s', (fields, message) => {
    expect(() => buildDetailRows([line(fields)])).toThrow(message);
  });

  it('of measured goods name their unit', () => {
    const [row] = buildDetailRows([line({ quantity: 1.2345, measureUnit: 'kg', packRatio: 12 })]);
    expect(row).toMatchObject({ isPackPrice: false, packRatio: undefined, packUnitName: 'kg' });
  });
});

describe('the stock value of a SKU', () => {
  const costs = (quantities: number[], preciseCost: { inventoryValue: number; inventoryQty: number }) =>
    buildDetailRows(
      quantities.map((quantity) => line({ quantity, preciseCost })),
      { trackPreciseStock: true },
    ).map(({ totalCost }) => totalCost);

  it.each([
    [[1, 1, 1], { inventoryValue: 10, inventoryQty: 3 }, [3.33, 3.34, 3.33]],
    [[10, 5], { inventoryValue: 100, inventoryQty: 10 }, [100, 300]],
    [[2, 1], { inventoryValue: 10, inventoryQty: 1 }, [20, 60]],
    [[1, 1], { inventoryValue: 10, inventoryQty: 0 }, [60, 60]],
    [[1, 1], { inventoryValue: -1, inventoryQty: 5 }, [60, 60]],
  ])('is shared by lines of %j over %o as %j', (quantities, preciseCost, expected) => {
    expect(costs(quantities, preciseCost)).toStrictEqual(expected);
  });

  it('is used up to the cent by a document that takes all the stock', async () => {
    const quantity = fc.integer({ min: 1, max: 1e7 }).map((ticks) => ticks / 1e4);
    const value = fc.integer({ min: 0, max: 1e9 }).map((cents) => cents / 100);
    await fc.assert(
      fc.property(
        fc.array(quantity, { minLength: 1, maxLength: 40 }),
        value,
        (quantities, inventoryValue) => {
          const shares = costs(quantities, { inventoryValue, inventoryQty: addQuantities(...quantities) });
          expect(safeAdd(...shares)).toBe(inventoryValue);
        },
      ),
    );
  });

  it('is taken for each line by itself without tracking', () => {
    const preciseCost = { inventoryValue: 10, inventoryQty: 3 };
    const rows = buildDetailRows([line({ preciseCost }), line({ preciseCost })]);
    expect(rows.map(({ totalCost }) => totalCost)).toStrictEqual([3.33, 3.33]);
  });
});

it.each([
  ['sale', -3, 12.5, { absQuantity: 3, quantity: -3, totalCost: -12.5 }],
  ['sale_return', -3, -12.5, { absQuantity: 3, quantity: 3, totalCost: 12.5 }],
  ['sale', 3, 0, { absQuantity: 3, quantity: -3, totalCost: 0 }],
] as const)('signs a stock row of type %s for %s pieces at %s', (type, absQuantity, totalCost, signed) => {
  const row = buildStockRow({
    tenantId: 't1',
    shopId: 'shop1',
    skuBusinessId: 's1',
    type,
    absQuantity,
    referenceType: 'sale',
    referenceNo: 'SO-1',
    operatedBy: 'u1',
    occurredAt: new Date(0),
    totalCost,
    packUnitName: null,
  });
  expect(row).toMatchObject({ ...signed, sku: '', packUnitName: null });
});

it.each([
  [0.005, 0.01],
  ['12.345', 12.35],
  [0.004, undefined],
  [-1, undefined],
  ['ten', undefined],
  [1e300, undefined],
])('reads %s as the positive amount %s', (value, amount) => {
  const read = () => toPositiveMoneyAmount(value, '收款金额');
  if (amount === undefined) expect(read).toThrow('收款金额必须大于0');
  else expect(read()).toBe(amount);
});
