import { describe, expect, it } from 'vitest';
import {
  decideSalesProductMatch,
  findUniqueExactSalesProductMatch,
  resolveExistingSalesProductIntent,
  type SalesProductIntent,
} from './sales-match.ts';

const coat = { productCode: '外套', barcode: '690' };
const a123 = { productCode: 'A123 外套', barcode: '691', status: 'inactive' };

it.each<[SalesProductIntent, string]>([
  [{ productName: '外套' }, 'existing'],
  [{ productCode: '外套', productName: '裙子' }, 'existing'],
  [{ productCode: ' ', productName: '外套' }, 'new'],
  [{ productCode: '690', forceNew: true }, 'duplicate'],
])('%j: %s', (intent, kind) => {
  expect(decideSalesProductMatch(intent, [coat, a123]).kind).toBe(kind);
});

it('finds a product by its whole code or barcode when no other has it', () => {
  const candidates = [coat, a123, { productCode: 'B1', barcode: '690' }];
  expect(findUniqueExactSalesProductMatch('a123 外套', candidates)).toBe(a123);
  expect(findUniqueExactSalesProductMatch('691', candidates)).toBe(a123);
  expect(findUniqueExactSalesProductMatch('690', candidates)).toBeUndefined();
  expect(findUniqueExactSalesProductMatch(' ', [{ productCode: '' }])).toBeUndefined();
});

describe('an intent for a product that exists', () => {
  const CATALOGUE = 'catalog_fields_require_new_product';
  const LOCKED = 'matrix_required:existing_single_product_mode_locked';

  it.each<[SalesProductIntent, object]>([
    [{ salePrice: 30, archiveRetailPrice: 30.000000001 }, { salePrice: 30 }],
    [
      { archiveRetailPrice: 35, productCode: 'A' },
      { salePrice: 35, productCode: 'A' },
    ],
    [
      { specMode: 'multi', quantity: 2, pricingPlan: [] },
      { quantity: 2, pricingPlan: [] },
    ],
    [{ specMode: 'single' }, {}],
    [
      {
        matrixQuantities: [
          { axis1Value: '红', archiveRetailPrice: 35 },
          { salePrice: 20, archiveRetailPrice: 20 },
        ],
      },
      { matrixQuantities: [{ axis1Value: '红', salePrice: 35 }, { salePrice: 20 }] },
    ],
  ])('%j becomes %j', (intent, adapted) => {
    expect(resolveExistingSalesProductIntent(intent, 'single')).toStrictEqual({ ok: true, intent: adapted });
  });

  it.each<[SalesProductIntent, string]>([
    [{ salePrice: 30, archiveRetailPrice: 30.00000001 }, CATALOGUE],
    [{ catalogCostPrice: 0 }, CATALOGUE],
    [{ openingStock: 0, specMode: 'multi' }, CATALOGUE],
    [{ pricingPlan: [{}] }, CATALOGUE],
    [{ matrixQuantities: [{ salePrice: 20, archiveRetailPrice: 25 }] }, CATALOGUE],
    [{ specMode: 'multi' }, LOCKED],
  ])('%j is refused: %s', (intent, error) => {
    expect(resolveExistingSalesProductIntent(intent, 'single')).toEqual({ ok: false, error });
  });
});
