import { type InclusiveDayRange, toDate } from './business-day.ts';

/** The zone in which the server counts business days. It has no daylight saving. */
export const BUSINESS_TIME_ZONE = 'Asia/Shanghai';
export const BUSINESS_TIME_ZONE_OFFSET = '+08:00';

const SHANGHAI_UTC_OFFSET_MS = 8 * 3_600_000;

/** Throws on an invalid instant. */
export function formatBusinessCalendarDay(date: Date): string {
  const parts = new Intl.DateTimeFormat('en-US', {
    timeZone: BUSINESS_TIME_ZONE,
    year: 'numeric',
    month: '2-digit',
    day: '2-digit',
  }).formatToParts(date);
  const part = (type: Intl.DateTimeFormatPartTypes) => parts.find((each) => each.type === type)?.value ?? '';
  return `${part('year').padStart(4, '0')}-${part('month')}-${part('day')}`;
}

/** The server's rule for a bill dated to another day: that day, at the business clock of its submission. */
export function resolveServerBusinessBillDate(businessDate?: string | null, submitAt = new Date()): Date {
  if (!businessDate) return submitAt;
  const businessClock = new Date(submitAt.getTime() + SHANGHAI_UTC_OFFSET_MS).toISOString().slice(-13, -1);
  return businessInstant(businessDate, businessClock);
}

export function businessDayRangeFromIso(periodStart: string, periodEnd: string): InclusiveDayRange {
  return {
    startDate: businessInstant(periodStart, '00:00:00'),
    endDate: businessInstant(periodEnd, '23:59:59.999'),
  };
}

/** An unreadable day gives an invalid instant. */
export function businessInstant(day: string, clock: string): Date {
  return toDate(`${day}T${clock}${BUSINESS_TIME_ZONE_OFFSET}`) ?? new Date(NaN);
}
