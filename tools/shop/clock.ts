import { businessInstant, DAY_MS } from '@marwinto/shared/calendar';

const OPENS_AT = '09:00:00.000';
const SECONDS_OPEN = 10 * 60 * 60;
/** The time that is left of the last day when all of its work is planned to be done. */
const SECONDS_TO_CLOSE = 60 * 60;
const SHOP_UTC_OFFSET_MS = 8 * 60 * 60 * 1000;

/** Tells the time of the business, which is only ever open by day. No two events happen in the same second. */
export class Clock {
  private readonly firstOpening: number;
  private readonly seconds: number;
  private second = 0;

  /** `lastDay` is written like `2026-01-31`. */
  constructor(lastDay: string, days: number) {
    this.firstOpening = businessInstant(lastDay, OPENS_AT).getTime() - (days - 1) * DAY_MS;
    this.seconds = days * SECONDS_OPEN - SECONDS_TO_CLOSE;
  }

  get now(): number {
    const day = Math.floor(this.second / SECONDS_OPEN);
    return this.firstOpening + day * DAY_MS + (this.second % SECONDS_OPEN) * 1000;
  }

  /** Moves on to a share of the whole time, by a second at least. */
  advance(share: number): void {
    this.second = Math.max(this.second + 1, Math.floor(share * this.seconds));
  }
}

/** A date whose local time, on whatever machine, is the time of day in the shop: bill numbers are made from it. */
export function wallClock(time: number): Date {
  // A date text without a zone is read as local time.
  return new Date(new Date(time + SHOP_UTC_OFFSET_MS).toISOString().slice(0, -1));
}
