/*
 * Checks how a product or a stored line becomes a measure, which texts and input limits follow
 * from it, and how quantities are totalled and worded. Most measures are built by the catalog and
 * snapshot functions rather than by hand, so the suffix and capability cases depend on those
 * functions too. The totals cases go from the text of one number, through the choice of a common
 * unit, to breakdowns and texts per bill. No case changes shared data, so their order doesn't
 * matter.
 */
import { describe, expect, it } from 'vitest';
import {
  formatDocumentQuantityTotal,
  formatDocumentQuantityTotalsByBillNo,
  formatMeasuredPriceSuffix,
  formatQuantityBreakdown,
  formatQuantityTotal,
  formatUnifiedQuantityTotal,
  measureFromCatalog,
  measureFromLineSnapshot,
  PIECE_MEASURE,
  resolveMeasureCapabilities,
  resolveUnifiedQuantityTotalUnit,
} from './quantity-measure.ts';
import { formatSalesExchangePieceSummary } from './quantity-totals.ts';

describe('measure of a product', () => {
  it.each([
    [
      { measureUnit: '公斤' },
      { packRatio: 12, isPackPrice: true },
      { kind: 'continuous', dimension: 'weight' },
    ],
    [{ baseUnitName: '大 包' }, {}, PIECE_MEASURE],
    [{ baseUnitName: ' 双 ' }, { packRatio: 1 }, { kind: 'piece', unitName: '双' }],
    [{ showBaseUnitPriceSuffix: true }, {}, { kind: 'piece', showPriceSuffix: true }],
    [
      { baseUnitName: '双', showBaseUnitPriceSuffix: true },
      { packRatio: 12, packUnitName: '  ' },
      {
        kind: 'pack',
        unitName: '盒',
        ratio: 12,
        displayAsPack: false,
        baseUnitName: '双',
        showBasePriceSuffix: true,
      },
    ],
  ])('%j with the pack %j', (product, pack, expected) => {
    // Compares only the keys that a row lists, so the weight row doesn't pin down the unit object.
    // A ratio of 1 makes no pack, which is why ' 双 ' with packRatio 1 comes out as a trimmed piece
    // unit, and a blank pack name falls back to 盒.
    expect(measureFromCatalog(product, pack)).toMatchObject(expected);
  });
});

it('reads the measure of a stored line', () => {
  // toBe asks for the very same object: a line without a snapshot gets the shared constant, not an
  // equal copy.
  expect(measureFromLineSnapshot(undefined)).toBe(PIECE_MEASURE);
  // Without isPackPrice, a pack name that is a measure's unit marks a measured line, even with
  // blanks around it.
  expect(measureFromLineSnapshot({ packUnitName: ' kg ' })).toMatchObject({ unit: { id: 'kg' } });
  // With isPackPrice the same name is an ordinary pack name, and since no ratio comes with it the
  // line counts in pieces.
  expect(measureFromLineSnapshot({ packUnitName: 'kg', isPackPrice: true })).toBe(PIECE_MEASURE);
  // toEqual also rules out extra defined keys, so a stored line's pack must not carry a base unit
  // name.
  expect(measureFromLineSnapshot({ packUnitName: '箱', packRatio: 12, isPackPrice: true })).toEqual({
    kind: 'pack',
    unitName: '箱',
    ratio: 12,
    displayAsPack: true,
  });
});

describe('names and capabilities', () => {
  // Leaves out isPackPrice on purpose for the rows below: only the row that adds it is shown per
  // pack and gets '/箱'.
  const pack = { packRatio: 12, packUnitName: '箱' };

  it.each([
    [measureFromCatalog({ measureUnit: 'm2' }, {}), '/㎡', '㎡'],
    [measureFromCatalog({}, { ...pack, isPackPrice: true }), '/箱', '箱'],
    [measureFromCatalog({}, pack), '', '个'],
    [measureFromCatalog({ showBaseUnitPriceSuffix: true }, pack), '/件', '个'],
    [measureFromCatalog({ baseUnitName: '双', showBaseUnitPriceSuffix: true }, {}), '/双', '双'],
    [PIECE_MEASURE, '', undefined],
  ])('%j has the price suffix %j and the unit %s', (measure, suffix, unitSymbol) => {
    // Both ways to the suffix must agree. The nameless pack with a suffix shows that the two
    // fallbacks differ: its price reads '/件' while its quantity unit is '个'.
    expect(formatMeasuredPriceSuffix(measure)).toBe(suffix);
    expect(resolveMeasureCapabilities(measure)).toMatchObject({ priceSuffix: suffix, unitSymbol });
  });

  it('allow decimals only for measured goods', () => {
    // The 2 quantity decimals belong to the unit cm, whereas the 8 price decimals hold for every
    // continuous unit.
    expect(resolveMeasureCapabilities(measureFromCatalog({ measureUnit: 'cm' }, {}))).toMatchObject({
      quantityInputMode: 'decimal',
      maxQuantityDecimals: 2,
      maxUnitPriceDecimals: 8,
      supportsMultiSpec: false,
      badgeText: '长度 · cm',
    });
    expect(resolveMeasureCapabilities(PIECE_MEASURE)).toMatchObject({
      quantityInputMode: 'integer',
      maxQuantityDecimals: 0,
      supportsMultiSpec: true,
    });
  });
});

describe('totals', () => {
  it.each([
    [{ quantity: 12 }, {}, '12件'],
    [{ quantity: 12 }, { spaced: true }, '12 件'],
    [{ quantity: 12 }, { spaced: true, pieceSuffix: '' }, '12'],
    [{ quantity: 12.345 }, {}, '12.35件'],
    [{ quantity: 1.25, unit: 'kg' }, { continuousPrefix: '共' }, '共1.25 kg'],
    [{ quantity: 3.5, unit: 'mixed' }, { mixedPrefix: '数量 ' }, '数量 3.5'],
    [{ quantity: 5 }, { signed: true, piecePrefix: '差 ' }, '差 +5件'],
    [{ quantity: 0 }, { signed: true }, '0件'],
    [{ quantity: 10000.5 }, { grouping: true }, '10,000.5件'],
  ])('%j with %j: %s', (total, options, expected) => {
    // Pieces round to two decimals, so 12.345 gives 12.35. An empty suffix also drops the blank
    // before it, and a signed zero gets no plus.
    expect(formatQuantityTotal(total, options)).toBe(expected);
  });

  // The rows are const so that each kind keeps its literal type and fits the union of units.
  it.each([
    [{ quantity: 12, unit: { kind: 'discrete', unitName: '双' } }, {}, '12 双'],
    [{ quantity: 12, unit: { kind: 'discrete', unitName: '双' } }, { spaced: false, prefix: '共' }, '共12双'],
    [{ quantity: 2.5, unit: { kind: 'continuous', unit: 'jin' } }, { spaced: false }, '2.5 斤'],
    [{ quantity: 1.2345, unit: { kind: 'mixed' } }, { prefix: '共', mixedPrefix: '' }, '1.2345'],
    [{ quantity: 1.2345 }, {}, '1.23'],
  ] as const)('unified %j with %j: %s', (total, options, expected) => {
    // A continuous unit keeps its blank even with spaced off. An empty mixedPrefix still beats the
    // prefix 共, and without a unit 1.2345 is cut to two decimals.
    expect(formatUnifiedQuantityTotal(total, options)).toBe(expected);
  });

  it.each([
    [[], '件', undefined],
    [[{ baseUnitName: '双' }, { baseUnitName: '件' }], '件', { kind: 'mixed' }],
    [[{ measureUnit: 'kg' }, { packUnitName: '斤' }], '件', { kind: 'mixed' }],
    [[{ measureUnit: 'kg' }, { packUnitName: 'kg' }], '件', { kind: 'continuous', unit: 'kg' }],
    [[{ measureUnit: 'kg' }, {}], '件', { kind: 'mixed' }],
    [[{}, { baseUnitName: '' }], '条', { kind: 'discrete', unitName: '条' }],
  ])('the items %j of a tenant with %s count in %j', (items, defaultUnit, expected) => {
    // Units are compared, never converted: kg and 斤 are both weights and still count as mixed. An
    // item without a base unit name takes the tenant's default.
    expect(resolveUnifiedQuantityTotalUnit(items, defaultUnit)).toEqual(expected);
  });

  it('break down by unit', () => {
    const items = [
      { quantity: 3, baseUnitName: '双' },
      { quantity: 1.5, measureUnit: 'kg' },
      { quantity: 2, baseUnitName: '双' },
    ];
    // The two 双 lines add up to 5 and keep the first place, although the kg line stands between
    // them.
    expect(formatQuantityBreakdown(items)).toBe('5 双 · 1.5 kg');
    // The minus comes with the number itself; signed only adds the plus.
    expect(
      formatQuantityBreakdown([{ quantity: -3 }, { quantity: 2, measureUnit: 'm' }], { signed: true }),
    ).toBe('-3 件 · +2 m');
    // The view changes the unit's name and not the number: 2 stays 2 in both texts, and the ratio
    // of 12 isn't multiplied in.
    const packed = [{ quantity: 2, isPackPrice: true, packRatio: 12, packUnitName: '箱' }];
    expect(formatQuantityBreakdown(packed, { view: 'screen' })).toBe('2 箱');
    expect(formatQuantityBreakdown(packed)).toBe('2 件');
    expect(formatQuantityBreakdown([], { defaultUnit: '双' })).toBe('0 双');
  });

  it('of a document name a unit only when its lines do', () => {
    // A pack ratio alone names no unit, so the caller gets undefined.
    expect(formatDocumentQuantityTotal([{}, { packRatio: 12 }], 5)).toBeUndefined();
    expect(formatDocumentQuantityTotal([{ packUnitName: 'kg' }], 2.5)).toBe('2.5 kg');
    // The second line counts in the default 件, which differs from 双, so the total is mixed and
    // shows no unit.
    expect(formatDocumentQuantityTotal([{ baseUnitName: '双' }, {}], 5)).toBe('5');
    const lines = [
      { billNo: 'A', quantity: 2, baseUnitName: '双' },
      { billNo: 'B', quantity: 1 },
      { billNo: 'A', quantity: 3, baseUnitName: '双' },
    ];
    // Bill A adds 2 and 3. Bill B has no entry, because its only line names no unit.
    expect([...formatDocumentQuantityTotalsByBillNo(lines)]).toEqual([['A', '5 双']]);
  });
});

it('sums up the pieces of an exchange', () => {
  const counts = { returnQuantity: 2, outQuantity: 3 };
  expect(formatSalesExchangePieceSummary(counts)).toBe('退2件 换3件');
  expect(formatSalesExchangePieceSummary(counts, '')).toBe('退2 换3');
  // The weighed text replaces the count together with its suffix, and the returned side keeps its
  // own count.
  expect(formatSalesExchangePieceSummary({ ...counts, weighedOutQuantityText: '1.5 kg' })).toBe(
    '退2件 换1.5 kg',
  );
});
