import type { V2Contract } from '@marwinto/shared/server-api';
import type { Backend } from '../backend.ts';
import { Refusal } from './refusal.ts';

type Kind = V2Contract['rateLimit'];

interface Limit {
  readonly inMs: number;
  readonly perNumber: number;
  readonly inAll: number;
}

const HOUR_MS = 60 * 60 * 1000;
const DAY_MS = 24 * HOUR_MS;

/** A code has four digits: with 50 wrong guesses a day, finding one takes about two hundred days. */
const LIMITS: Partial<Record<Kind, Limit>> = {
  sms: { inMs: HOUR_MS, perNumber: 20, inAll: 100 },
  auth: { inMs: DAY_MS, perNumber: 20, inAll: 50 },
};

/** Counts requested codes and failed logins, in the database, so that a restart of the server gives no new tries. */
export class Attempts {
  private readonly backend: Pick<Backend, 'database' | 'now'>;

  constructor(backend: Pick<Backend, 'database' | 'now'>) {
    this.backend = backend;
  }

  /** Counts a try before its outcome is known, since many may come at once. Returns how to take a right one back. */
  begin(kind: Kind, number: string): () => void {
    const limit = LIMITS[kind];
    if (!limit) return () => undefined;
    const { database } = this.backend;
    const now = this.backend.now();
    // Tries in the future come from a clock that was wrong or was set back. They count from now on, not for years.
    database.run('update attempts set at = ? where at > ?', now, now);
    database.run('delete from attempts where at <= ?', now - DAY_MS);
    const recent = database.get(
      'select count(*) as inAll, total(number = ?) as ofNumber from attempts where kind = ? and at > ?',
      number,
      kind,
      now - limit.inMs,
    );
    if (Number(recent?.inAll) >= limit.inAll || Number(recent?.ofNumber) >= limit.perNumber) {
      throw new Refusal(429, 'RATE_LIMITED', '尝试次数过多，请稍后再试');
    }
    const attempt = database.get(
      'insert into attempts (kind, number, at) values (?, ?, ?) returning id',
      kind,
      number,
      now,
    );
    return () => {
      // A code that was sent still counts, however it is used.
      if (kind === 'auth') database.run('delete from attempts where id = ?', Number(attempt?.id));
    };
  }
}
