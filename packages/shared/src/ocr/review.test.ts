import { expect, it } from 'vitest';
import { matchOcrSku, proposeOcrSkus, reviewOcrAmounts } from './review.ts';
import { RECORDED_GOODS, RECORDED_SALES_ORDERS } from './testing/index.ts';

it.each(RECORDED_SALES_ORDERS)('reads an order with $name', ({ answer, lines }) => {
  const read = answer.items.map((item) => {
    const productId = item.matchConfidence === 'ambiguous' ? null : item.matchedProductBusinessId;
    const goods = RECORDED_GOODS.find(({ id }) => id === productId);
    if (!goods) return '?';
    const { quantity, price } = reviewOcrAmounts(
      {
        quantity: item.rawQuantity,
        unit: item.rawUnit,
        price: item.rawUnitPrice ?? null,
        priceUnit: item.rawPriceUnit,
      },
      {
        businessId: goods.id,
        measureUnit: goods.measureUnit,
        baseUnitName: goods.baseUnitName,
        isPackPrice: goods.pack !== undefined,
        packUnitName: goods.pack?.unitName,
        packRatio: goods.pack?.ratio,
      },
      'sales',
    );
    return `${goods.id} ${quantity || '?'} @ ${price || '?'}`;
  });
  expect(read).toEqual(lines);
});

it("takes the server's price for its own product alone, and only where the sheet has none", () => {
  const row = { quantity: 2, price: null, productId: 'a', matchedBasePrice: 9 };
  const priceOf = (change: object, businessId: string) =>
    reviewOcrAmounts({ ...row, ...change }, { businessId }, 'sales').price;
  expect([priceOf({}, 'a'), priceOf({}, 'b'), priceOf({ price: 8 }, 'a')]).toEqual(['9', '', '8']);
});

it('asks about a price that only the shop knows to be wrong', () => {
  const gloves = { businessId: 'a', packUnitName: '包', packRatio: 10, costPrice: 4, retailPrice: 7 };
  const review = (scene: 'purchase' | 'sales', unit: string, price: number) =>
    reviewOcrAmounts({ quantity: 3, unit, price }, gloves, scene);
  expect(review('sales', '包', 7)).toMatchObject({ quantity: '', price: '' });
  expect(review('sales', '', 70)).toMatchObject({ price: '70', isPriceImplausible: true });
  expect(review('purchase', '件', 7)).toMatchObject({ price: '7', isPriceImplausible: false });
});

it.each([
  ['藏青色', 'l', '藏青L'],
  ['不分色', 'M', ''],
  [' ', '2XL', '红2XL'],
  ['红', 'xxl', '红2XL'],
  ['红', null, ''],
  ['绿', 'L', ''],
])('%s %s is SKU %j', (color, size, sku) => {
  const skus = ['藏青/M', '藏青/L', '红/M', '红/2XL'].map((name) => {
    const [colorName = '', sizeName = ''] = name.split('/');
    return { businessId: colorName + sizeName, colorName, sizeName };
  });
  expect(matchOcrSku({ specMode: 'multi', skus }, color, size)).toBe(sku);
  expect(matchOcrSku({ specMode: 'single', skus: skus.slice(0, 1) }, color, size)).toBe('藏青M');
  expect(matchOcrSku(undefined, color, size)).toBe('');
});

it.each([
  ['红', 'L', ['大红L']],
  ['红色', 'XL', ['大红XL']],
  ['蓝', 'L', ['宝蓝L', '湖蓝L']],
  ['绿', 'L', []],
  ['黑', 'F', ['黑白拼均码']],
  // A product with both XXL and 2XL treats them as different sizes.
  ['大红', 'XXL', ['大红XXL']],
])('%s %s may be %j', (color, size, proposed) => {
  const skus = ['大红/L', '大红/XL', '大红/XXL', '大红/2XL', '宝蓝/L', '湖蓝/L', '黑白拼/均码'].map(
    (name) => {
      const [colorName = '', sizeName = ''] = name.split('/');
      return { businessId: colorName + sizeName, colorName, sizeName };
    },
  );
  expect(proposeOcrSkus({ specMode: 'multi', skus }, color, size)).toEqual(proposed);
});
