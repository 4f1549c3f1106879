import { afterAll, afterEach, beforeAll, describe, expect, it, vi } from 'vitest';
import {
  endOfLocalDay,
  formatDate,
  formatLocalClockHm,
  formatLocalDayChapterLabel,
  formatMoment,
  formatMonthKey,
  isSameLocalDay,
  isValidBusinessCalendarDay,
  localDayKey,
  localDayRangeFromIso,
  monthStartIsoDay,
  parseLocalDateOnly,
  resolveBillDateAtSubmit,
  shiftIsoDay,
  startOfLocalDay,
  toDate,
} from './business-day.ts';
import {
  businessDayRangeFromIso,
  formatBusinessCalendarDay,
  resolveServerBusinessBillDate,
} from './business-time.ts';
import {
  buildInclusiveLocalDayRange,
  businessTrendGroupKey,
  getInclusiveReportDateRangeForPreset,
  getISOWeek,
  getRecentDaysRange,
  getTodayRange,
} from './report-ranges.ts';

const ZONES = [
  { zone: 'Asia/Shanghai', julyOffset: -480, januaryOffset: -480 },
  { zone: 'America/New_York', julyOffset: 240, januaryOffset: 300 },
  { zone: 'UTC', julyOffset: 0, januaryOffset: 0 },
];

/** A local time as `2024-03-05 09:05:00.000`, written without the module under test. */
function local(date: Date | undefined): string {
  if (!date) return 'absent';
  const pad = (part: number, width = 2) => String(part).padStart(width, '0');
  const day = `${date.getFullYear()}-${pad(date.getMonth() + 1)}-${pad(date.getDate())}`;
  const clock = `${pad(date.getHours())}:${pad(date.getMinutes())}:${pad(date.getSeconds())}`;
  return `${day} ${clock}.${pad(date.getMilliseconds(), 3)}`;
}

function useZone(zone: string): void {
  const before = process.env.TZ;
  beforeAll(() => {
    process.env.TZ = zone;
  });
  afterAll(() => {
    if (before === undefined) delete process.env.TZ;
    else process.env.TZ = before;
  });
}

afterEach(() => {
  vi.useRealTimers();
});

describe.each(ZONES)('calendar in $zone', ({ zone, julyOffset, januaryOffset }) => {
  useZone(zone);

  it('runs in that zone', () => {
    expect(new Date('2024-07-01T12:00:00Z').getTimezoneOffset()).toBe(julyOffset);
    expect(new Date('2024-01-01T12:00:00Z').getTimezoneOffset()).toBe(januaryOffset);
  });

  it('reads date texts at their offset, else as local time', () => {
    expect(toDate('2024-03-05')?.toISOString()).toBe('2024-03-05T00:00:00.000Z');
    expect(toDate('2024-03-05T10:00:00.5+08:00')?.toISOString()).toBe('2024-03-05T02:00:00.500Z');
    expect(local(toDate(' 2024-03-05 00:30 '))).toBe('2024-03-05 00:30:00.000');
    expect(local(toDate('2024-03-05T00:30'))).toBe('2024-03-05 00:30:00.000');
    expect(localDayKey('2024-03-05')).toBe(januaryOffset > 0 ? '2024-03-04' : '2024-03-05');
  });

  it('takes a day text to its local midnight and back', () => {
    for (const day of ['2024-02-29', '2024-03-10', '2024-11-03', '2024-12-31']) {
      const midnight = parseLocalDateOnly(day);
      expect(local(midnight)).toBe(`${day} 00:00:00.000`);
      expect(localDayKey(midnight)).toBe(day);
    }
    expect(localDayKey(parseLocalDateOnly('2024-02-30'))).toBe('2024-03-01');
    for (const unreadable of ['2024-03', '2024-0x-01', '2024-03-05T00:00', '2024--01', '']) {
      expect(parseLocalDateOnly(unreadable).getTime()).toBeNaN();
    }
  });

  it('covers a day of 23, 24 or 25 hours whole', () => {
    for (const day of ['2024-03-10', '2024-06-01', '2024-11-03']) {
      const noon = new Date(`${day}T12:00`);
      expect(local(startOfLocalDay(noon))).toBe(`${day} 00:00:00.000`);
      expect(local(endOfLocalDay(noon))).toBe(`${day} 23:59:59.999`);
      expect(endOfLocalDay(noon).getTime() + 1).toBe(parseLocalDateOnly(shiftIsoDay(day, 1)).getTime());
    }
  });

  it.each([
    ['2024-02-28', 1, '2024-02-29'],
    ['2024-03-01', -1, '2024-02-29'],
    ['2024-12-31', 1, '2025-01-01'],
    ['2024-03-10', 1, '2024-03-11'],
    ['2024-11-04', -1, '2024-11-03'],
  ])('shifts %s by %i days to %s', (day, delta, shifted) => {
    expect(shiftIsoDay(day, delta)).toBe(shifted);
  });

  it('spans the days of a chosen period', () => {
    const { startDate, endDate } = localDayRangeFromIso('2024-03-01', '2024-03-31');
    expect([local(startDate), local(endDate)]).toEqual([
      '2024-03-01 00:00:00.000',
      '2024-03-31 23:59:59.999',
    ]);
  });

  it('keeps the time of submission on a bill dated to another day', () => {
    const submitAt = new Date('2024-03-15T10:30:15.123');
    const billDate = resolveBillDateAtSubmit(parseLocalDateOnly('2024-03-01'), submitAt);
    expect(local(billDate)).toBe('2024-03-01 10:30:15.123');
    expect(resolveBillDateAtSubmit(undefined, submitAt)).toBe(submitAt);
    expect(resolveBillDateAtSubmit('', submitAt)).toBe(submitAt);
  });

  it.each([
    ['2024-01-01T08:00', '今天'],
    ['2023-12-31T23:00', '昨天'],
    ['2023-12-30T12:00', '2023年12月30日'],
    ['2024-01-05T12:00', '1月5日'],
    ['', ''],
  ])('heads the day of %s with "%s"', (instant, heading) => {
    expect(formatLocalDayChapterLabel(instant, '2024-01-01T10:00')).toBe(heading);
  });

  it.each([
    ['2024-01-01T08:00', '今天 08:00'],
    ['2023-12-30T23:05', '2023年12月30日 23:05'],
    ['', ''],
  ])('tells when %s was as "%s"', (instant, text) => {
    expect(formatMoment(instant, '2024-01-01T10:00')).toBe(text);
  });

  it.each([
    ['2021-01-03T23:30', '2021-01-03', '2021-01', '2020-W53'],
    ['2024-12-30T00:30', '2024-12-30', '2024-12', '2025-W01'],
    ['2024-03-10T12:00', '2024-03-10', '2024-03', '2024-W10'],
  ])('groups %s by day, month and ISO week', (instant, day, month, week) => {
    expect(['day', 'month', 'week'].map((groupBy) => businessTrendGroupKey(instant, groupBy))).toEqual([
      day,
      month,
      week,
    ]);
  });

  it.each([
    ['today', '2024-03-10T15:00', '2024-03-10', '2024-03-10'],
    ['yesterday', '2024-03-01T15:00', '2024-02-29', '2024-02-29'],
    ['thisWeek', '2024-03-10T15:00', '2024-03-04', '2024-03-10'],
    ['lastWeek', '2024-03-10T15:00', '2024-02-26', '2024-03-03'],
    ['thisMonth', '2024-03-10T15:00', '2024-03-01', '2024-03-10'],
    ['lastMonth', '2024-03-31T15:00', '2024-02-01', '2024-02-29'],
    ['lastMonth', '2024-01-15T15:00', '2023-12-01', '2023-12-31'],
    ['custom', '2024-03-10T15:00', '2024-03-01', '2024-03-10'],
    ['unknown', '2024-03-10T15:00', '2024-03-01', '2024-03-10'],
  ])('%s of %s runs from %s to %s', (preset, reference, first, last) => {
    const range = getInclusiveReportDateRangeForPreset(preset, { referenceDate: new Date(reference) });
    expect([local(range.startDate), local(range.endDate)]).toEqual([
      `${first} 00:00:00.000`,
      `${last} 23:59:59.999`,
    ]);
  });

  it('counts recent days back from the reference day', () => {
    const firstDay = (days: number) => local(getRecentDaysRange(days, new Date('2024-03-12T00:30')).start);
    expect([firstDay(1), firstDay(7)]).toEqual(['2024-03-12 00:00:00.000', '2024-03-06 00:00:00.000']);
  });

  it('computes business time without the local zone', () => {
    expect(
      resolveServerBusinessBillDate('2024-03-01', new Date('2024-03-05T02:30:15.123Z')).toISOString(),
    ).toBe('2024-03-01T02:30:15.123Z');
    expect(resolveServerBusinessBillDate('2024-03-01', new Date('2024-03-05T18:00:00Z')).toISOString()).toBe(
      '2024-02-29T18:00:00.000Z',
    );
    expect(formatBusinessCalendarDay(new Date('2024-03-04T16:00:00.000Z'))).toBe('2024-03-05');
    expect(formatBusinessCalendarDay(new Date('2024-03-04T15:59:59.999Z'))).toBe('2024-03-04');
    const { startDate, endDate } = businessDayRangeFromIso('2024-03-01', '2024-03-31');
    expect(startDate.toISOString()).toBe('2024-02-29T16:00:00.000Z');
    expect(endDate.toISOString()).toBe('2024-03-31T15:59:59.999Z');
  });

  it('tells real calendar days', () => {
    for (const day of ['2024-02-29', '2000-02-29', '0100-01-01', '9999-12-31']) {
      expect(isValidBusinessCalendarDay(day), day).toBe(true);
    }
    const invalid = ['2023-02-29', '1900-02-29', '2024-13-01', '2024-00-10', '2024-04-31', '2024-01-00'];
    const malformed = [
      '0099-01-01',
      '2024-3-5',
      ' 2024-03-05',
      '2024-03-05\n',
      '2024-03-05T00:00',
      '２０２４-03-05',
    ];
    for (const day of [...invalid, ...malformed]) expect(isValidBusinessCalendarDay(day), day).toBe(false);
  });
});

describe('the end of a day whose last hour is repeated', () => {
  useZone('America/Sao_Paulo');

  it('takes in both hours', () => {
    // The clocks went back from midnight to 23:00 on 17 February 2018.
    const saturday = new Date('2018-02-17T12:00');
    expect(endOfLocalDay(saturday).toISOString()).toBe('2018-02-18T02:59:59.999Z');
  });
});

describe('values that hold no date', () => {
  it.each([
    0,
    -1,
    NaN,
    Infinity,
    8.64e15 + 1,
    '',
    ' \u3000',
    '1709596800000',
    '商品 2024',
    '2024-03-01T99:00',
  ])('%j is none', (value) => {
    expect(toDate(value)).toBeUndefined();
    expect(localDayKey(value)).toBeUndefined();
    expect(formatLocalClockHm(value)).toBe('');
  });

  it('stand for now where a text or a day is needed', () => {
    vi.useFakeTimers({ now: new Date('2024-03-05T09:05') });
    expect(formatDate(0)).toBe('2024-03-05');
    expect(formatMonthKey(new Date(NaN))).toBe('2024-03');
    expect(isSameLocalDay(undefined, '2024-03-05T23:00')).toBe(true);
    expect(shiftIsoDay('soon', 3)).toBe('2024-03-05');
    expect(local(getTodayRange().end)).toBe('2024-03-05 23:59:59.999');
    const { startDate, endDate } = buildInclusiveLocalDayRange('', undefined);
    expect([local(startDate), local(endDate)]).toEqual(['2024-03-05 00:00:00.000', 'absent']);
    expect(businessDayRangeFromIso('soon', '2024-3-5').endDate.getTime()).toBeNaN();
  });
});

it('fills in a format and cuts a day text to its month', () => {
  expect(formatDate('2024-03-05T09:05', 'DD.MM.YYYY, MM')).toBe('05.03.2024, MM');
  expect(formatLocalClockHm('2024-03-05T09:05')).toBe('09:05');
  expect(monthStartIsoDay('2024-03-15')).toBe('2024-03-01');
});

it('returns a custom report range as it was chosen', () => {
  const customRange = { startDate: new Date('2024-03-01T10:00'), endDate: new Date('2024-03-02T11:00') };
  expect(getInclusiveReportDateRangeForPreset('custom', { customRange })).toBe(customRange);
});

it('numbers the weeks of the years as ISO 8601 does', () => {
  const weeks = ['2016-01-03', '2018-12-31', '2020-12-31', '2022-01-01', '2026-12-31'].map((day) => {
    const { year, week } = getISOWeek(parseLocalDateOnly(day));
    return `${year}/${week}`;
  });
  expect(weeks).toEqual(['2015/53', '2019/1', '2020/53', '2021/52', '2026/53']);
});
