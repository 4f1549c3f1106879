/*
 * Pins down how written purchase cells become numbers and units, and how these are then fitted to
 * a product. The first tables feed cell texts to the quantity and price readers, where an
 * unreadable text has to give nothing and not a guess. The later ones pass numbers and units that
 * are already split to the resolvers, for a product sold in boxes of 12 and for a product that is
 * still to be created.
 */
import { describe, expect, it } from 'vitest';
import {
  extractPurchaseOcrQuantityAndUnit,
  parsePurchaseOcrPrice,
  parsePurchaseOcrQuantity,
  resolvePurchaseOcrNewProductBaseUnit,
  resolvePurchaseOcrNewProductMeasureUnit,
  resolvePurchaseOcrUnitAndPriceForProduct,
} from './units.ts';

describe('a written quantity', () => {
  // A half counts only behind a measure: 5斤半 is 5.5斤, but 件 is no measure, so 3件半 keeps 件半 as its
  // unit. Trailing digits follow the same rule, which is why 2米5 is 2.5 and 3件2 is nothing. Two
  // numbers without a calculation, as in 24/22, give nothing either.
  it.each([
    ['半斤', 0.5, '斤'],
    ['5斤半', 5.5, '斤'],
    ['-2斤半', -2.5, '斤'],
    ['1.5公斤', 1.5, '公斤'],
    ['12·5kg', 12.5, 'kg'],
    ['12⁵', 12.5, null],
    ['3 件', 3, '件'],
    ['3件半', 3, '件半'],
    ['3KG', 3, 'KG'],
    ['2米5', 2.5, '米'],
    ['1米75', 1.75, '米'],
    ['8m2', 8, 'm2'],
    ['5千克', 5, '千克'],
    ['三点五千克', 3.5, '千克'],
    ['２', 2, null],
    ['十二箱', 12, '箱'],
    ['2+3=5', 5, null],
    ['12件×2=24件', 24, '件'],
    ['1,280', 1280, null],
    ['一', null, null],
    ['两三件', null, null],
    ['24/22', null, null],
    ['24=22', null, null],
    ['3件2', null, null],
    ['10元', null, null],
    ['3 件 红', null, null],
    ['', null, null],
  ])('%s is %s %s', (text, quantity, unit) => {
    expect(extractPurchaseOcrQuantityAndUnit(text)).toEqual({ quantity, unit });
  });

  it('is the number of a cell that has no words beside it', () => {
    // These texts fail the strict patterns and reach the fallback. 约10 contains a letter and so is
    // never searched for a number; 10-12 holds two numbers, 10 and -12, and neither is chosen.
    const read = ['(3)', '3.', '.5', '约10', '10-12'].map((text) => parsePurchaseOcrQuantity(text).quantity);
    expect(read).toEqual([3, 3, 0.5, undefined, undefined]);
  });
});

// A unit is returned only behind a slash or 每. Rows that end in undefined hold either more than
// one number (52/46 and 12,5), a mark that changes the number (半 and 折), or no number.
it.each([
  ['120/箱', 120, '箱'],
  ['¥6元／斤', 6, '斤'],
  ['6元每斤', 6, '斤'],
  ['￥1,280.00', 1280, undefined],
  ['46。5元', 46.5, undefined],
  ['三块五', 3.5, undefined],
  ['5毛/个', 0.5, '个'],
  ['18块半/条', 18.5, '条'],
  ['18半', undefined, undefined],
  ['9折', undefined, undefined],
  ['52/46', undefined, undefined],
  ['12,5', undefined, undefined],
  ['面议', undefined, undefined],
])('the price %s is %s per %s', (text, unitPrice, unit) => {
  expect(parsePurchaseOcrPrice(text)).toEqual({ unitPrice, ...(unit && { unit }) });
});

describe('goods that come 12 to a box', () => {
  // One 箱 holds 12 pieces, and a price without a unit is taken per 箱 unless the quantity's unit
  // says otherwise.
  const product = { packUnitName: '箱', packRatio: 12, productIsPackPrice: true };

  // Only a quantity and a price that both count boxes stay in boxes ("screen"). Once one side is
  // in pieces the result is too: 2 箱 at 10 per 件 is 24 at 10, and 24 件 at 120 per 箱 is 24 at 120 /
  // 12 = 10. The flag effectiveIsPackPrice still tells that the paper showed the box price.
  it.each([
    [
      2,
      '箱',
      120,
      '箱',
      { quantity: 2, unitPrice: 120, quantityDenomination: 'screen', effectiveIsPackPrice: true },
    ],
    [
      2,
      '',
      120,
      '',
      { quantity: 2, unitPrice: 120, quantityDenomination: 'screen', unitConversionStatus: 'none' },
    ],
    [2, '', 120, '箱', { quantity: 2, unitPrice: 120, quantityDenomination: 'screen' }],
    [
      2,
      '箱',
      10,
      '件',
      { quantity: 24, unitPrice: 10, quantityDenomination: 'base', effectiveIsPackPrice: false },
    ],
    [
      24,
      '件',
      120,
      '箱',
      { quantity: 24, unitPrice: 10, quantityDenomination: 'base', effectiveIsPackPrice: true },
    ],
    [
      24,
      '条',
      10,
      '',
      { quantity: 24, unitPrice: 10, quantityDenomination: 'base', effectiveIsPackPrice: false },
    ],
    [
      2,
      '箱',
      null,
      '',
      { quantity: 24, unitPrice: null, quantityDenomination: 'base', effectiveIsPackPrice: false },
    ],
    [
      2,
      '箱',
      5,
      '打',
      { quantity: 24, unitPrice: null, quantityDenomination: 'base', effectiveIsPackPrice: false },
    ],
    [2, '筐', 50, '', { unitPrice: null, unitConversionStatus: 'incompatible' }],
    [2, '打', 120, '', { quantity: 24, unitPrice: 10, quantityDenomination: 'base' }],
    [2.5, '件', 10, '', { unitConversionStatus: 'incompatible', reason: '请核对数量，按「件」填写正整数' }],
  ])('%s %s at %s per %s', (rawQuantity, rawUnit, rawUnitPrice, rawPriceUnit, resolution) => {
    const line = { rawQuantity, rawUnit, rawUnitPrice, rawPriceUnit };
    // toMatchObject compares just the listed fields, so a row may leave out those that it isn't
    // about.
    expect(resolvePurchaseOcrUnitAndPriceForProduct({ ...line, product })).toMatchObject(resolution);
  });

  it('are pieces without a unit where they are priced by the piece', () => {
    // The same bare 24 would count boxes if productIsPackPrice had stayed true, as the rows
    // without units above show.
    const byPiece = { ...product, productIsPackPrice: false };
    const line = { rawQuantity: 24, rawUnitPrice: 10, product: byPiece };
    expect(resolvePurchaseOcrUnitAndPriceForProduct(line)).toMatchObject({
      quantity: 24,
      unitPrice: 10,
      quantityDenomination: 'base',
    });
  });
});

describe('a product made from a line', () => {
  // Null means that the tenant's default stays: the unit equals that default (件), is a measure
  // (kg), is too long for a name, or is absent. kg gives null even though no dimension is enabled
  // here.
  it.each([
    ['双', '双'],
    ['件', null],
    ['kg', null],
    ['超过六个字的单位', null],
    [undefined, null],
  ])('with the unit %s is counted in %s', (rawUnit, baseUnit) => {
    const params = { rawUnit, enabledDimensions: [], tenantDefaultBaseUnit: '件' };
    expect(resolvePurchaseOcrNewProductBaseUnit(params)).toBe(baseUnit);
  });

  it('is measured as the line or its price is', () => {
    const line = { rawUnit: '件', rawPriceUnit: '斤' };
    // The line's own unit 件 is no measure, so the unit of its price decides, and only while weight
    // is enabled.
    const measureOf = (...enabledDimensions: 'weight'[]) =>
      resolvePurchaseOcrNewProductMeasureUnit({ ...line, enabledDimensions });
    expect([measureOf('weight'), measureOf()]).toEqual(['jin', null]);
  });
});
