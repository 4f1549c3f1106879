import { DAY_MS } from '@marwinto/shared/calendar';

/** Whether nothing can have happened then yet. Where a till is, tomorrow may have begun, and its clock may be a day ahead. */
export function isInFuture(time: number, now: number): boolean {
  return time > now + 2 * DAY_MS;
}
