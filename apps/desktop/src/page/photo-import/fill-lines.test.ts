import type { AdminProductRecord } from '@marwinto/shared/bridge';
import { describe, expect, it } from 'vitest';
import { type CartLine, fromAdminProduct, validateCartLinesForSubmit } from '../bills/index.ts';
import { mergeQuotesIntoCartLines, prepareCartLinesForCustomerSwitch } from '../bills/quotes/index.ts';
import { findProduct, quoteOf } from '../bills/testing/goods.ts';
import { connectScene } from '../testing/show-scene.tsx';
import { fillLines } from './fill-lines.ts';
import { type ImportScene, indexGoods, type OcrImportRow } from './import-row.ts';
import { PhotoImport } from './photo-import.ts';

const goods = indexGoods(['M307', 'T118', 'B08'].map((id) => fromAdminProduct(findProduct(id), 'cost')));

const rowOf = (place: number, sku: string, quantity: number | null, price: number | null): OcrImportRow => ({
  place,
  sku,
  quantity,
  price,
  acknowledged: false,
  isChecked: false,
  source: { label: sku, code: sku, productId: null, candidateIds: [], quantity, price },
});

const fill = (scene: ImportScene, ...rows: readonly OcrImportRow[]) => {
  const filled = fillLines(rows, goods, scene);
  if ('problem' in filled) throw new Error(`${filled.place}: ${filled.problem}`);
  return filled.lines;
};

it('makes one line of a style, priced as the paper says, in pieces', () => {
  const lines = fill(
    'purchase',
    rowOf(3, 'M307-藏青M', 4, 50),
    rowOf(1, 'T118-', 50, 16.5),
    rowOf(2, 'M307-藏青L', 20, 52),
  );
  expect(lines.map(({ productId }) => productId)).toEqual(['T118', 'M307']);
  expect(lines[0]).toMatchObject({
    sellByPack: false,
    qtyBySku: { 'T118-': 50 },
    priceBySku: { 'T118-': 16.5 },
  });
  expect(lines[1]).toMatchObject({
    pricedByDocument: true,
    quoteStatus: 'loaded',
    qtyBySku: { 'M307-藏青M': 4, 'M307-藏青L': 20, 'M307-黑色L': 0 },
    priceEditedBySku: { 'M307-藏青M': true, 'M307-藏青L': true },
  });
  expect(validateCartLinesForSubmit(lines, undefined, { requiredCustomerId: 'z' })).toBeNull();
});

it('takes no figure onto the bill that is half typed after the key was pressed', async () => {
  const known = Promise.withResolvers<readonly AdminProductRecord[]>();
  connectScene({ render: () => null, answers: { ocrProducts: () => known.promise } });
  const filled: CartLine[] = [];
  const photos = new PhotoImport({
    scene: 'purchase',
    search: () => {
      throw new Error('Nobody searches');
    },
    accept: async (lines) => filled.push(...lines) > 0,
  });
  const product = findProduct('T118');
  photos.resume({
    lines: [{ address: '' }, fromAdminProduct(product, 'cost'), rowOf(1, 'T118-', 50, 16.5)],
  });
  const applied = photos.apply(null);
  photos.type(1, { quantity: 7 });
  known.resolve([product]);
  expect(await applied).toBe(true);
  expect(filled).toMatchObject([{ qtyBySku: { 'T118-': 50 } }]);
});

it('leaves a price that a customer has not written to the counter', () => {
  const [line] = fill('sales', rowOf(1, 'M307-藏青M', 4, 80), rowOf(2, 'M307-藏青L', 2, null)) as [CartLine];
  expect(line).toMatchObject({ quoteStatus: 'idle', quoteLoaded: false });
  // The prices on the paper hold for every customer, and the others follow the customer's own.
  const product = findProduct('M307');
  let lines: readonly CartLine[] = [line];
  for (const [customerId, factor] of [
    ['chen', 0.9],
    ['wang', 0.8],
  ] as const) {
    lines = prepareCartLinesForCustomerSwitch(lines, customerId);
    lines = mergeQuotesIntoCartLines(lines, [quoteOf(product, factor)], true, customerId);
    const own = Math.round((product.retailPrice ?? 0) * factor * 100) / 100;
    expect(lines[0]?.priceBySku).toMatchObject({ 'M307-藏青M': 80, 'M307-藏青L': own });
  }
  const [alone] = prepareCartLinesForCustomerSwitch(lines, null);
  expect(alone?.priceBySku).toEqual({ 'M307-藏青M': 80 });
});

describe('keeps everything back for a row', () => {
  const incomplete = '2: 请逐行核对规格、基础数量和基础单价';
  it.each([
    ['without goods', rowOf(2, '', 4, 50), incomplete],
    ['whose goods are deleted', rowOf(2, 'K1-', 4, 50), '2: 商品「K1-」的规格已删除，请移除该商品。'],
    ['without a quantity', rowOf(2, 'M307-藏青L', null, 50), incomplete],
    ['of none', rowOf(2, 'M307-藏青L', 0, 50), incomplete],
    ['of half a piece', rowOf(2, 'M307-藏青L', 0.5, 50), incomplete],
    ['without a price', rowOf(2, 'M307-藏青L', 4, null), incomplete],
    ['at an impossible price', rowOf(2, 'M307-藏青L', 4, 1e11), incomplete],
    [
      'of goods that another row brings',
      rowOf(2, 'M307-藏青M', 4, 50),
      '2: 同一规格有多行，请手动合并后填入：单上第 1 行和第 2 行',
    ],
  ])('%s', (_, row, problem) => {
    expect(() => fill('purchase', rowOf(1, 'M307-藏青M', 1, 50), row)).toThrow(problem);
  });

  it('but takes half a metre, and passes over what went back', () => {
    const returned = rowOf(1, '', null, null);
    const rows = [
      { ...returned, source: { ...returned.source, isReturned: true as const } },
      rowOf(2, 'B08-', 0.5, 18),
    ];
    expect(fill('purchase', ...rows)).toMatchObject([{ qtyBySku: { 'B08-': 0.5 } }]);
  });
});
