import { type DateValue, toDate } from '../calendar/business-day.ts';

/** Epoch milliseconds. A time that can't be read counts as the epoch, so that it sorts first. */
export function toTimestampMs(value: DateValue): number {
  if (typeof value === 'number') return Number.isFinite(value) ? value : 0;
  return toDate(value)?.getTime() ?? 0;
}
