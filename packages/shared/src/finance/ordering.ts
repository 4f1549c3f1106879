import { type DateValue, toDate } from '../calendar/business-day.ts';

/** Epoch milliseconds. A time that can't be read counts as the epoch, so that it sorts first. */
export function toTimestampMs(value: DateValue): number {
  if (typeof value === 'number') return Number.isFinite(value) ? value : 0;
  return toDate(value)?.getTime() ?? 0;
}

/** The order of ids, the same on every machine. */
export function compareCodeUnits(left: string, right: string): number {
  if (left === right) return 0;
  return left < right ? -1 : 1;
}
