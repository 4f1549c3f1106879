/*
 * Checks how text is read as a measured unit. Typed input is forgiven its case and outer spaces,
 * while the unit of a stored line must be the exact symbol. The rows in LINES serve two tests, one
 * asking the in-memory check and one loading them into an SQLite table, so both forms of the rule
 * are held to the same answers. The remaining tests cover the pattern made from the aliases, the
 * order of the unit lists, the unit fields of a product and the unit of a total.
 */
import { DatabaseSync } from 'node:sqlite';
import { describe, expect, it } from 'vitest';
import { getMeasureDimensionSpecs } from './measure-dimensions.ts';
import {
  CONTINUOUS_UNIT_ALIASES,
  continuousUnitAliasPattern,
  continuousUnitSymbol,
  describeMeasureUnitPrecision,
  getUnitsForDimensions,
  hasValidProductQuantityUnit,
  isContinuousLineSnapshot,
  isSameProductQuantityUnit,
  type LinePackFields,
  resolveContinuousSnapshotTotalUnit,
  resolveContinuousSnapshotUnit,
  resolveContinuousTotalUnit,
  resolveContinuousUnitInput,
  resolveProductQuantityDecimals,
  resolveProductQuantityInputStep,
  sqlContinuousLineSnapshotPredicate,
} from './measure-units.ts';

describe('names of units', () => {
  // `trim` strips the ideographic and no-break spaces around 公斤, but full-width letters aren't
  // narrowed, so ｋｇ stays unknown. The word constructor guards against a lookup on a plain object,
  // which would find the inherited property.
  it.each([
    [' KG ', 'kg'],
    ['　公斤\u00a0', 'kg'],
    ['M²', 'm2'],
    ['㎡', 'm2'],
    ['市斤', 'jin'],
    ['', undefined],
    ['lb', undefined],
    ['ｋｇ', undefined],
    ['constructor', undefined],
    [5, undefined],
  ])('reads %j as %s', (text, id) => {
    expect(resolveContinuousUnitInput(text)?.id).toBe(id);
  });

  // An empty list of dimensions allows nothing; only leaving the argument out allows them all.
  it('accepts only units of the allowed dimensions', () => {
    expect(resolveContinuousUnitInput('平方米', ['weight'])).toBeUndefined();
    expect(resolveContinuousUnitInput('kg', [])).toBeUndefined();
    expect(resolveContinuousUnitInput('kg', ['length', 'weight'])?.id).toBe('kg');
  });

  it('knows a stored line only by the exact symbol', () => {
    expect(resolveContinuousSnapshotUnit(' ㎡ ')?.id).toBe('m2');
    // Ids, aliases and capitals all fail here, although typed input would accept the first four.
    expect(['m2', 'jin', 'KG', '千克', ''].map(resolveContinuousSnapshotUnit)).toEqual(
      Array(5).fill(undefined),
    );
  });

  // The symbol helper has a default unit, but the decimals helper has none: null gives 0 decimals
  // and so a step of 1.
  it('falls back to kilograms for a symbol, and to pieces for the decimals of a product', () => {
    expect(continuousUnitSymbol('箱')).toBe('kg');
    expect([resolveProductQuantityDecimals('cm'), resolveProductQuantityInputStep('cm')]).toEqual([2, 'any']);
    expect([resolveProductQuantityDecimals(null), resolveProductQuantityInputStep(null)]).toEqual([0, '1']);
  });
});

describe('continuousUnitAliasPattern', () => {
  it('matches every alias whole', () => {
    // The sticky flag ties the match to `lastIndex`, which a successful match moves to its end,
    // hence the reset for each alias. With shorter aliases first, 平方米 would give back just 平方.
    const pattern = new RegExp(continuousUnitAliasPattern(), 'y');
    for (const alias of Object.keys(CONTINUOUS_UNIT_ALIASES)) {
      pattern.lastIndex = 0;
      expect(pattern.exec(alias)?.[0]).toBe(alias);
    }
  });

  it('keeps to the given dimensions and units', () => {
    expect(continuousUnitAliasPattern({ unitIds: ['jin'] })).toBe('(?:jin|市斤|斤)');
    // `(?!)` can't match at any position, whereas an empty group would match everywhere.
    expect(continuousUnitAliasPattern({ dimensions: [] })).toBe('(?!)');
    expect(continuousUnitAliasPattern({ dimensions: ['weight'], unitIds: ['m'] })).toBe('(?!)');
  });
});

it('lists units in the order of the table and specs in the order asked for', () => {
  expect(getUnitsForDimensions(['area', 'weight']).map((unit) => unit.id)).toEqual(['kg', 'jin', 'g', 'm2']);
  expect(getMeasureDimensionSpecs(['area', 'weight']).map((spec) => spec.dimension)).toEqual([
    'area',
    'weight',
  ]);
  expect(describeMeasureUnitPrecision(['length'])).toBe('m 最多 4 位小数，cm 最多 2 位小数');
  // An empty list describes no units; leaving it out would describe the whole table.
  expect(describeMeasureUnitPrecision([])).toBe('');
});

/**
 * A row's index becomes its id in the SQL test, which expects 0 and 1, so new rows belong at the
 * end or those ids must change. A ratio of 1 makes no pack, and 公斤 is an alias rather than a
 * symbol.
 */
const LINES: readonly (readonly [line: LinePackFields, isContinuous: boolean])[] = [
  [{ packUnitName: 'kg' }, true],
  [{ packUnitName: ' 斤 ', isPackPrice: false, packRatio: 1 }, true],
  [{ packUnitName: 'kg', packRatio: 2 }, false],
  [{ packUnitName: 'kg', isPackPrice: true }, false],
  [{ packUnitName: '公斤' }, false],
  [{ packUnitName: '盒', packRatio: 12, isPackPrice: true }, false],
  [{}, false],
];

describe('stored lines', () => {
  it.each(LINES)('%j is measured: %s', (line, expected) => {
    expect(isContinuousLineSnapshot(line)).toBe(expected);
  });

  it('are found by SQL as in memory', () => {
    const database = new DatabaseSync(':memory:');
    database.exec(
      'CREATE TABLE lines (id INTEGER, is_pack_price INTEGER, pack_ratio REAL, pack_unit_name TEXT)',
    );
    const insert = database.prepare('INSERT INTO lines VALUES (?, ?, ?, ?)');
    for (const [id, [line]] of LINES.entries()) {
      // Missing values go in as NULL instead of 0, so the condition's treatment of NULL is run
      // too.
      const isPackPrice = line.isPackPrice == null ? null : Number(line.isPackPrice);
      insert.run(id, isPackPrice, line.packRatio ?? null, line.packUnitName ?? null);
    }
    // The table is named `d` here because the predicates below are built with that alias.
    const idsWhere = (condition: string) =>
      database
        .prepare(`SELECT id FROM lines d WHERE ${condition} ORDER BY id`)
        .all()
        .map((row) => row.id);
    expect(idsWhere(sqlContinuousLineSnapshotPredicate('d'))).toEqual([0, 1]);
    expect(idsWhere(sqlContinuousLineSnapshotPredicate('d', 'jin'))).toEqual([1]);
    // No unit has this id, so the list of symbols is empty, and SQLite takes `IN ()` as false for
    // every row.
    expect(idsWhere(sqlContinuousLineSnapshotPredicate('d', 'lb'))).toEqual([]);
  });
});

describe('quantity unit of a product', () => {
  const measured = { measureUnit: 'kg', specMode: 'single' };

  // Each case but the last changes one field of a valid measured product. A blank base unit counts
  // as none, while an alias or an empty text is no valid measure unit. Without a measure unit the
  // other fields are free.
  it.each([
    [measured, true],
    [{ ...measured, baseUnitName: '  ' }, true],
    [{ ...measured, specMode: 'multi' }, false],
    [{ ...measured, isPackPrice: true }, false],
    [{ ...measured, baseUnitName: '袋' }, false],
    [{ ...measured, measureUnit: '公斤' }, false],
    [{ ...measured, measureUnit: '' }, false],
    [{ measureUnit: null, specMode: 'multi', baseUnitName: '袋' }, true],
  ])('%j is consistent: %s', (product, expected) => {
    expect(hasValidProductQuantityUnit(product)).toBe(expected);
  });

  // An absent unit equals null, but an empty text doesn't, and two names of one unit count as
  // different.
  it('is the same only for the same text', () => {
    expect(isSameProductQuantityUnit({}, { measureUnit: null })).toBe(true);
    expect(isSameProductQuantityUnit({}, { measureUnit: '' })).toBe(false);
    expect(isSameProductQuantityUnit({ measureUnit: 'kg' }, { measureUnit: '公斤' })).toBe(false);
  });
});

describe('unit of a total', () => {
  // Entries that name no unit count as pieces. The pair of kg and null stands in both orders
  // because the result mustn't depend on which comes first.
  it.each([
    [[], undefined],
    [['', '件'], undefined],
    [['kg', '公斤', 'KG'], 'kg'],
    [['kg', 'g'], 'mixed'],
    [['kg', null], 'mixed'],
    [[null, 'kg'], 'mixed'],
  ])('%j: %s', (units, expected) => {
    expect(resolveContinuousTotalUnit(units)).toBe(expected);
  });

  it('reads the units of stored lines', () => {
    expect(resolveContinuousSnapshotTotalUnit([{ packUnitName: '斤' }, { packUnitName: '斤' }])).toBe('jin');
    // The id jin isn't a symbol, so the second line counts as pieces and the total is mixed.
    expect(resolveContinuousSnapshotTotalUnit([{ packUnitName: '斤' }, { packUnitName: 'jin' }])).toBe(
      'mixed',
    );
  });
});
