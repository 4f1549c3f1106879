/**
 * A point in time as callers hold it: an instant, its milliseconds, or a date text. Blank and unreadable texts,
 * an invalid instant, zero and negative numbers all stand for no date.
 */
export type DateValue = Date | number | string | null | undefined;

/** From 00:00:00.000 of the first day to 23:59:59.999 of the last. */
export interface InclusiveDayRange {
  readonly startDate: Date;
  readonly endDate: Date;
}

export const BUSINESS_CALENDAR_DAY_REGEX = /^\d{4}-\d{2}-\d{2}$/;

// The engine would also read a year into texts such as "A 2024".
const ISO_DATE_TEXT = /^\d{4}-\d{2}-\d{2}(?:[T ]\d{2}:\d{2}(?::\d{2}(?:\.\d+)?)?(?:Z|[+-]\d{2}:?\d{2})?)?$/i;

export function toDate(value: DateValue): Date | undefined {
  const date = typeof value === 'string' ? readDateText(value.trim()) : value;
  if (date instanceof Date) return isValidInstant(date) ? date : undefined;
  if (typeof date !== 'number' || !(date > 0)) return undefined;
  return toDate(new Date(date));
}

function readDateText(text: string): Date | undefined {
  return ISO_DATE_TEXT.test(text) ? new Date(text.replace(' ', 'T')) : undefined;
}

function isValidInstant(date: Date): boolean {
  return !Number.isNaN(date.getTime());
}

/** Where an operation lets "no date" stand for now, this is the one place that reads the clock for it. */
export function toDateOrNow(value: DateValue): Date {
  return toDate(value) ?? new Date();
}

export function formatDate(value: DateValue, format = 'YYYY-MM-DD'): string {
  const date = toDateOrNow(value);
  if (format === 'YYYY-MM-DD') return dayKeyOf(date);
  return format
    .replace('YYYY', String(date.getFullYear()))
    .replace('MM', twoDigits(date.getMonth() + 1))
    .replace('DD', twoDigits(date.getDate()));
}

const CLOCK_TOLERANCE_MS = 60 * 60 * 1000;

/** Whether the clock is behind a moment that is known to be over, by more than two computers may differ. */
export function isClockBehind(past: number, now = Date.now()): boolean {
  return now < past - CLOCK_TOLERANCE_MS;
}

/** The local calendar day as `2024-03-05`; day keys compare as texts. */
export function localDayKey(value: DateValue): string | undefined {
  const date = toDate(value);
  return date && dayKeyOf(date);
}

export function formatMonthKey(value: DateValue): string {
  return formatDate(value, 'YYYY-MM');
}

export function formatLocalClockHm(value: DateValue): string {
  const date = toDate(value);
  return date ? `${twoDigits(date.getHours())}:${twoDigits(date.getMinutes())}` : '';
}

export function isSameLocalDay(a: DateValue, b: DateValue): boolean {
  return formatDate(a) === formatDate(b);
}

/**
 * The local midnight that opens a day. A day that does not exist rolls over, so a caller that needs a real day
 * compares the result's day key with the text.
 */
export function parseLocalDateOnly(isoDate: string): Date {
  const pieces = isoDate.split('-').map((piece) => (/^\d+$/.test(piece) ? Number(piece) : NaN));
  const [year = NaN, month = NaN, day = NaN] = pieces;
  return new Date(year, month - 1, day);
}

export function startOfLocalDay(value: DateValue): Date {
  return localMidnight(toDateOrNow(value), 0);
}

// Counted back from the next midnight, so that an hour which a clock change repeats stays inside the day.
export function endOfLocalDay(value: DateValue): Date {
  return new Date(localMidnight(toDateOrNow(value), 1).getTime() - 1);
}

function localMidnight(date: Date, dayOffset: number): Date {
  return new Date(date.getFullYear(), date.getMonth(), date.getDate() + dayOffset);
}

/** Moves by calendar days, not by 24 hours: the local time of day stays. */
export function shiftLocalDays(date: Date, days: number): Date {
  const shifted = new Date(date);
  shifted.setDate(shifted.getDate() + days);
  return shifted;
}

export function shiftIsoDay(isoDay: string, deltaDays: number): string {
  return formatDate(shiftLocalDays(parseLocalDateOnly(isoDay), deltaDays));
}

export function monthStartIsoDay(isoDay: string): string {
  return `${isoDay.slice(0, 8)}01`;
}

/** Callers check the two texts first: an unreadable start gives an invalid instant, an unreadable end today's. */
export function localDayRangeFromIso(periodStart: string, periodEnd: string): InclusiveDayRange {
  return {
    startDate: parseLocalDateOnly(periodStart),
    endDate: endOfLocalDay(parseLocalDateOnly(periodEnd)),
  };
}

export function mergeLocalCalendarDateWithSubmitTime(calendarDay: DateValue, submitAt: Date): Date {
  const merged = startOfLocalDay(calendarDay);
  merged.setHours(
    submitAt.getHours(),
    submitAt.getMinutes(),
    submitAt.getSeconds(),
    submitAt.getMilliseconds(),
  );
  return merged;
}

/** A bill dated to another day keeps the time of day at which it was submitted. */
export function resolveBillDateAtSubmit(calendarDayOverride?: DateValue, submitAt = new Date()): Date {
  if (isAbsent(calendarDayOverride)) return submitAt;
  return mergeLocalCalendarDateWithSubmitTime(calendarDayOverride, submitAt);
}

function isAbsent(value: DateValue): boolean {
  return value === undefined || value === null || value === '';
}

/** The heading over one day of a timeline. */
export function formatLocalDayChapterLabel(instant: DateValue, now?: DateValue): string {
  const date = toDate(instant);
  if (!date) return '';
  const today = toDateOrNow(now);
  const dayKey = dayKeyOf(date);
  if (dayKey === dayKeyOf(today)) return '今天';
  if (dayKey === dayKeyOf(shiftLocalDays(today, -1))) return '昨天';
  const monthAndDay = `${date.getMonth() + 1}月${date.getDate()}日`;
  return date.getFullYear() === today.getFullYear() ? monthAndDay : `${date.getFullYear()}年${monthAndDay}`;
}

/** How every screen says when: `今天 14:03`, `12月21日 15:13`. Without a time of day it is the chapter's label. */
export function formatMoment(instant: DateValue, now?: DateValue): string {
  return `${formatLocalDayChapterLabel(instant, now)} ${formatLocalClockHm(instant)}`.trim();
}

/** Whether a text names a day that exists, whatever the local time zone. */
export function isValidBusinessCalendarDay(value: string): boolean {
  if (!BUSINESS_CALENDAR_DAY_REGEX.test(value)) return false;
  const [year = NaN, month = NaN, day = NaN] = value.split('-').map(Number);
  // An impossible day rolls over, and the years 0 to 99 are read as 1900 to 1999: both give another text.
  return new Date(Date.UTC(year, month - 1, day)).toISOString().startsWith(value);
}

function dayKeyOf(date: Date): string {
  return `${date.getFullYear()}-${twoDigits(date.getMonth() + 1)}-${twoDigits(date.getDate())}`;
}

function twoDigits(part: number): string {
  return part < 10 ? `0${part}` : String(part);
}
