import {
  type DateValue,
  endOfLocalDay,
  formatDate,
  formatMonthKey,
  type InclusiveDayRange,
  shiftLocalDays,
  startOfLocalDay,
  toDateOrNow,
} from './business-day.ts';

export const DAY_MS = 86_400_000;

/** The same two ends as an `InclusiveDayRange`, by the names that recent-day lists use. */
export interface DayRange {
  readonly start: Date;
  readonly end: Date;
}

export function buildInclusiveLocalDayRange(
  startDate?: DateValue,
  endDate?: DateValue,
): Partial<InclusiveDayRange> {
  return {
    ...(startDate != null && { startDate: startOfLocalDay(startDate) }),
    ...(endDate != null && { endDate: endOfLocalDay(endDate) }),
  };
}

export function getTodayRange(): DayRange {
  return getRecentDaysRange(1);
}

/** The reference day and the days before it, `days` in all. */
export function getRecentDaysRange(days: number, referenceDate?: DateValue): DayRange {
  const reference = toDateOrNow(referenceDate);
  return {
    start: startOfLocalDay(shiftLocalDays(reference, 1 - days)),
    end: endOfLocalDay(reference),
  };
}

export interface ReportPresetOptions {
  readonly referenceDate?: Date | undefined;
  readonly customRange?: InclusiveDayRange | undefined;
}

/** A preset that is not known reads as this month. */
export function getInclusiveReportDateRangeForPreset(
  preset: string,
  { referenceDate: today = new Date(), customRange }: ReportPresetOptions = {},
): InclusiveDayRange {
  const monday = shiftLocalDays(today, 1 - isoWeekday(today));
  switch (preset) {
    case 'today':
      return dayRange(today, today);
    case 'yesterday':
      return dayRange(shiftLocalDays(today, -1), shiftLocalDays(today, -1));
    case 'thisWeek':
      return dayRange(monday, today);
    case 'lastWeek':
      return dayRange(shiftLocalDays(monday, -7), shiftLocalDays(monday, -1));
    case 'lastMonth':
      return dayRange(monthDay(today, -1, 1), monthDay(today, 0, 0));
    case 'custom':
      if (customRange) return customRange;
  }
  return dayRange(monthDay(today, 0, 1), today);
}

/** The ISO 8601 week of the local calendar day: the week belongs to the year that holds its Thursday. */
export function getISOWeek(date: Date): { readonly year: number; readonly week: number } {
  const thursday = date.getDate() + 4 - isoWeekday(date);
  // Counted in UTC, where every day has 24 hours.
  const thursdayMs = Date.UTC(date.getFullYear(), date.getMonth(), thursday);
  const year = new Date(thursdayMs).getUTCFullYear();
  return { year, week: Math.ceil(((thursdayMs - Date.UTC(year, 0, 1)) / DAY_MS + 1) / 7) };
}

/** The group of a trend chart that a date falls into; any granularity but `day` and `month` is the week. */
export function businessTrendGroupKey(value: DateValue, groupBy: string): string {
  if (groupBy === 'day') return formatDate(value);
  if (groupBy === 'month') return formatMonthKey(value);
  const { year, week } = getISOWeek(toDateOrNow(value));
  return `${year}-W${String(week).padStart(2, '0')}`;
}

function dayRange(first: Date, last: Date): InclusiveDayRange {
  return { startDate: startOfLocalDay(first), endDate: endOfLocalDay(last) };
}

function monthDay(date: Date, monthOffset: number, day: number): Date {
  return new Date(date.getFullYear(), date.getMonth() + monthOffset, day);
}

/** Monday 1 to Sunday 7. */
function isoWeekday(date: Date): number {
  return date.getDay() || 7;
}
