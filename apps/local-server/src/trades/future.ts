import { DAY_MS } from '@marwinto/shared/calendar';

/** Whether no till can have that time yet. Tomorrow may have begun there, and its clock may be a day ahead. */
export function isInFuture(time: number, now: number): boolean {
  return time > now + 2 * DAY_MS;
}
