import { describe, expect, it } from 'vitest';
import {
  type CartLine,
  createCartLine,
  droppedPriceOf,
  fallbackProductFromCatalogRow,
  formerPriceOf,
  fromAdminProduct,
  registerCartLineSpecs,
  setSingleProductQty,
  toggleCartLinePackUnit,
  updateCartLineSkuPrice,
} from '../lines/index.ts';
import { findProduct, quoteOf } from '../testing/goods.ts';
import { validateCartLinesForSubmit } from '../totals/index.ts';
import {
  applyQuoteToCartLine,
  markCartLinesQuoteLoading,
  mergeQuotesIntoCartLines,
  prepareCartLinesForCustomerSwitch,
} from './index.ts';

/** A shirt from the quick catalogue, which knows one piece at 28 and nothing of its packs of 5. */
const teeRow = fallbackProductFromCatalogRow({ id: 'T118', label: 'T118', retailPrice: 28 });
const teeQuote = quoteOf(findProduct('T118'));
const scarf = createCartLine(fromAdminProduct(findProduct('W66')), 'sales');
const shown = (line: CartLine) => {
  const [sku] = line.skus;
  const id = sku?.skuBusinessId ?? '';
  return [line.sellByPack ? '手' : '件', line.qtyBySku[id], line.priceBySku[id]];
};
const first = (lines: readonly CartLine[]) => lines[0] as CartLine;
const setSingleQuantity = (line: CartLine, quantity: number) =>
  first(setSingleProductQty([line], line.productId, quantity));

describe('the first quote of a product that is priced by pack', () => {
  it.each([
    ['taken once', undefined, ['手', 1, 140]],
    ['10 pieces typed', 10, ['手', 2, 140]],
    ['7 pieces typed', 7, ['件', 7, 28]],
  ])('%s', (_, typed, expected) => {
    const line = createCartLine(teeRow, 'sales');
    const lines = typed ? setSingleProductQty([line], 'T118', typed) : [line];
    expect(shown(applyQuoteToCartLine(first(lines), teeQuote, true, 'chen'))).toEqual(expected);
  });

  it('turns a price that was typed for a piece into one for a pack', () => {
    const line = first(updateCartLineSkuPrice([createCartLine(teeRow, 'sales')], 'T118', 'T118', 25));
    expect(shown(applyQuoteToCartLine(line, teeQuote, true, 'chen'))).toEqual(['手', 1, 125]);
  });
});

describe('pieces that somebody has entered', () => {
  const tee = createCartLine(fromAdminProduct(findProduct('T118')), 'sales');
  const packsOf = (ratio: number) => ({ ...teeQuote, pack: { ratio, unitName: '手' } });

  it.each([
    ['one pack switched to its 5 pieces', toggleCartLinePackUnit(tee), teeQuote, ['手', 1, 140]],
    [
      '7 pieces instead of a pack',
      setSingleQuantity(toggleCartLinePackUnit(tee), 7),
      teeQuote,
      ['件', 7, 28],
    ],
    ['4 packs that hold 10 by now', setSingleQuantity(tee, 4), packsOf(10), ['手', 2, 140]],
    ['3 packs that hold 10 by now', setSingleQuantity(tee, 3), packsOf(10), ['件', 15, 28]],
  ])('stay as many with another customer: %s', (_, line, quote, expected) => {
    const [next] = prepareCartLinesForCustomerSwitch([line], 'wang');
    expect(shown(applyQuoteToCartLine(next as CartLine, quote, true, 'wang'))).toEqual(expected);
  });
});

describe('goods that the supplier has no price for', () => {
  const goods = fromAdminProduct(findProduct('W66'), 'cost');
  const unpriced = (price: number | null, history: number | null = null) => {
    const quote = quoteOf(findProduct('W66'));
    const skus = quote.skus.map((sku) => ({ ...sku, activePiecePrice: price, historyPiecePrice: history }));
    return { ...quote, skus };
  };
  const problemOf = (line: CartLine) =>
    validateCartLinesForSubmit([line], undefined, { requiredCustomerId: 'li' });

  it.each([
    ['never bought', null, null, undefined],
    ['on file without a cost', 0, null, undefined],
    ['a gift the last time too', 0, 0, 0],
  ])('%s', (_, price, history, expected) => {
    const line = applyQuoteToCartLine(
      createCartLine(goods, 'purchase'),
      unpriced(price, history),
      true,
      'li',
    );
    expect(shown(line)[2]).toBe(expected);
    expect(problemOf(line)).toBe(
      expected === undefined ? '款号 W66 羊绒围巾 缺少单价，请明确录入后再提交' : null,
    );
  });

  it.each([
    ['filed without one', null, null],
    ['filed without one by an older till', 0, null],
    ['given to this customer as a gift once', 0, 0],
  ])('are not sold for nothing either: %s', (_, price, history) => {
    const taken = createCartLine(fromAdminProduct(findProduct('W66')), 'sales');
    const line = applyQuoteToCartLine(taken, unpriced(price, history), true, 'li');
    expect([shown(line)[2], problemOf(line)]).toEqual([
      undefined,
      '款号 W66 羊绒围巾 缺少单价，请明确录入后再提交',
    ]);
    const [gift] = updateCartLineSkuPrice([line], 'W66', 'W66-', 0);
    expect(
      problemOf(applyQuoteToCartLine(first([gift as CartLine]), unpriced(price), true, 'li')),
    ).toBeNull();
  });

  it('cost what is typed, nothing included', () => {
    const typed = first(updateCartLineSkuPrice([createCartLine(goods, 'purchaseReturn')], 'W66', 'W66-', 0));
    const line = applyQuoteToCartLine(typed, unpriced(null), true, 'li');
    expect([shown(line)[2], problemOf(line)]).toEqual([0, null]);
  });
});

describe('a typed price', () => {
  const typed = first(updateCartLineSkuPrice([scarf], 'W66', 'W66-', 30));

  it('stays through all quotes for the same customer', () => {
    const once = applyQuoteToCartLine(typed, quoteOf(findProduct('W66'), 0.9), true, 'chen');
    expect(shown(applyQuoteToCartLine(once, quoteOf(findProduct('W66'), 0.8), true, 'chen'))[2]).toBe(30);
  });

  it('goes with the customer, as do the prices that were his', () => {
    const his = applyQuoteToCartLine(scarf, quoteOf(findProduct('W66'), 0.9), true, 'chen');
    const [next] = prepareCartLinesForCustomerSwitch(
      updateCartLineSkuPrice([his], 'W66', 'W66-', 30),
      'wang',
    );
    expect(next).toMatchObject({
      quoteStatus: 'loading',
      priceBySku: { 'W66-': 35.5 },
      quotedCustomerId: null,
    });
    expect(next?.priceEditedBySku).toBeUndefined();
  });

  it.each([
    ['is told for the unit shown', 'T118', 150, 0.9, 150],
    ['is not missed where the next customer pays the same', 'W66', 30, 30 / 35.5, undefined],
  ])('that went with the last customer %s', (_, id, price, factor, expected) => {
    const line = createCartLine(fromAdminProduct(findProduct(id)), 'sales');
    const [next] = prepareCartLinesForCustomerSwitch(
      updateCartLineSkuPrice([line], id, `${id}-`, price),
      'wang',
    );
    const quoted = applyQuoteToCartLine(next as CartLine, quoteOf(findProduct(id), factor), true, 'wang');
    expect(droppedPriceOf(quoted)).toBe(expected);
    const [retyped] = updateCartLineSkuPrice([quoted], id, `${id}-`, price);
    expect(droppedPriceOf(retyped as CartLine)).toBeUndefined();
  });
});

describe('a price that the shop changes while the bill is open', () => {
  const priced = applyQuoteToCartLine(scarf, quoteOf(findProduct('W66')), true, 'chen');
  const dearer = quoteOf(findProduct('W66'), 2);

  it('is told beside what the goods cost before', () => {
    const repriced = applyQuoteToCartLine(priced, dearer, true, 'chen');
    expect([shown(repriced)[2], formerPriceOf(repriced)]).toEqual([71, 35.5]);
    const again = applyQuoteToCartLine(repriced, quoteOf(findProduct('W66'), 3), true, 'chen');
    expect(formerPriceOf(again)).toBe(35.5);
    const [agreed] = updateCartLineSkuPrice([again], 'W66', 'W66-', 50);
    expect(formerPriceOf(agreed as CartLine)).toBeUndefined();
  });

  it.each([
    ['before it had any', scarf],
    ['but not the one that was agreed on', first(updateCartLineSkuPrice([priced], 'W66', 'W66-', 30))],
    ['with its customer', first(prepareCartLinesForCustomerSwitch([priced], 'wang'))],
    [
      'with its customer, where a paper has left it out',
      first(prepareCartLinesForCustomerSwitch([{ ...priced, pricedByDocument: true }], 'wang')),
    ],
  ])('is nothing new %s', (_, line) => {
    expect(formerPriceOf(applyQuoteToCartLine(line, dearer, true, 'wang'))).toBeUndefined();
  });
});

it('a product that the answer leaves out has failed; one that nobody asked for stays as it is', () => {
  const other = createCartLine(fromAdminProduct(findProduct('M307')), 'sales');
  const lines = markCartLinesQuoteLoading([scarf, other], ['W66']);
  const [missing, untouched] = mergeQuotesIntoCartLines(lines, [], true, 'chen', ['W66']);
  expect(missing).toMatchObject({ quoteStatus: 'failed', quoteError: '未返回客户报价，请重试' });
  expect(untouched).toBe(other);
});

describe('registered colours and sizes', () => {
  it('of a product with one SKU all sell that SKU', () => {
    const line = registerCartLineSpecs(scarf, ['红', '蓝'], ['L'], () => '');
    const quoted = applyQuoteToCartLine(line, quoteOf(findProduct('W66'), 0.9), true, 'chen');
    expect(quoted).toMatchObject({ specMode: 'single', registeredSingle: true, baseSkuBusinessId: 'W66-' });
    expect(Object.values(quoted.priceBySku)).toEqual([31.95, 31.95]);
    expect(quoted.skus.map(({ stock }) => stock)).toEqual([84, 84]);
  });

  it('hand what was typed to the real SKU once the catalogue has it, and stay until then', () => {
    const hoodie = findProduct('M307');
    const line = registerCartLineSpecs(
      createCartLine(fromAdminProduct(hoodie), 'sales'),
      ['绿'],
      ['M', 'L'],
      (() => {
        let id = 0;
        return () => `new${++id}`;
      })(),
    );
    const typed = { ...line, qtyBySku: { ...line.qtyBySku, new1: 4, new2: 5 } };
    const [sku] = quoteOf(hoodie).skus;
    if (!sku) throw new Error('The hoodie has sizes');
    const green = { ...sku, skuBusinessId: 'real', colorName: '绿', sizeName: 'M' };
    const quoted = applyQuoteToCartLine(typed, { ...quoteOf(hoodie), skus: [sku, green] }, true, 'chen');
    expect(quoted.qtyBySku).toEqual({ [sku.skuBusinessId]: 0, real: 4, new2: 5 });
  });
});
