import { describe, expect, it } from 'vitest';
import {
  assertValidBusinessCalendarDate,
  buildBusinessSqlDateRange,
  isBusinessDateOnly,
  normalizeBusinessDateOnlyForSql,
  normalizeBusinessDateParamForSql,
  resolveBusinessSqlDateBoundary,
  sqlBusinessCalendarDayExpr,
} from './sql-ranges.ts';

describe('the business day of a column', () => {
  it('reads the stored UTC time on the business clock', () => {
    expect(sqlBusinessCalendarDayExpr('o.created_at')).toBe(
      "TO_CHAR((o.created_at AT TIME ZONE 'UTC') AT TIME ZONE 'Asia/Shanghai', 'YYYY-MM-DD')",
    );
    expect(sqlBusinessCalendarDayExpr('Bill_Date_2')).toContain('(Bill_Date_2 AT');
  });

  it.each(['s.o.created_at', '1col', '"created_at"', 'a b', 'a;', 'now()', 'a\n', ''])(
    'refuses %j',
    (column) => {
      expect(() => sqlBusinessCalendarDayExpr(column)).toThrow(`Expected a SQL column ref, got: ${column}`);
    },
  );
});

it.each([
  ['2024-03-05', 'start', '2024-03-04 16:00:00.000'],
  ['2024-03-05', 'exclusiveEnd', '2024-03-05 16:00:00.000'],
  ['2024-12-31', 'exclusiveEnd', '2024-12-31 16:00:00.000'],
  ['1988-07-01', 'exclusiveEnd', '1988-07-01 16:00:00.000'],
  ['9999-12-31', 'exclusiveEnd', '9999-12-31 16:00:00.000'],
] as const)('binds %s as %s by %s', (day, boundary, timestamp) => {
  expect(normalizeBusinessDateOnlyForSql(day, boundary)).toBe(timestamp);
});

describe('a range', () => {
  it.each([
    [
      { startDate: '2024-03-01', endDate: '2024-03-31' },
      { start: '2024-02-29 16:00:00.000', endExclusive: '2024-03-31 16:00:00.000' },
    ],
    [
      { startDate: '2024-03-01', endDateExclusive: '2024-04-01' },
      { start: '2024-02-29 16:00:00.000', endExclusive: '2024-03-31 16:00:00.000' },
    ],
    [{ endDate: '2024-03-31T12:00:00Z' }, { endExclusive: '2024-03-31 12:00:00.000' }],
    [{ startDate: '2024-03-01T08:00:00+08:00' }, { start: '2024-03-01 00:00:00.000' }],
    [{ startDate: '2024/03/01' }, { start: '2024/03/01' }],
    [{ startDate: '', endDate: '' }, {}],
  ])('of %j is %j', (params, range) => {
    expect(buildBusinessSqlDateRange(params)).toStrictEqual(range);
  });

  it.each([
    [{ startDate: '2024-03-01T99:00' }, 'Invalid ISO timestamp: 2024-03-01T99:00'],
    [{ startDate: '2023-02-29' }, 'Invalid business calendar date: 2023-02-29'],
    [
      { endDate: '2024-03-01', endDateExclusive: '2024-03-02' },
      'endDate and endDateExclusive cannot be used together',
    ],
  ])('of %j is refused', (params, message) => {
    expect(() => buildBusinessSqlDateRange(params)).toThrow(message);
  });
});

it('takes the boundary of a parameter from its name', () => {
  const boundaries = ['periodEndDate', 'ENDAT', 'startDate', 'endTime', 'end_date'].map(
    resolveBusinessSqlDateBoundary,
  );
  expect(boundaries).toEqual(['exclusiveEnd', 'exclusiveEnd', 'start', 'start', 'start']);
  expect(normalizeBusinessDateParamForSql('endDate', '2024-03-05')).toBe('2024-03-05 16:00:00.000');
});

it('tells the form of a day from its existence', () => {
  expect(isBusinessDateOnly('2024-02-30')).toBe(true);
  expect(() => assertValidBusinessCalendarDate('2024-02-30')).toThrow(
    'Invalid business calendar date: 2024-02-30',
  );
  expect(() => assertValidBusinessCalendarDate('2024-2-3')).toThrow(
    'Expected YYYY-MM-DD business date, got: 2024-2-3',
  );
});
