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

/** A code has four digits: whoever guesses all day long finds one in two hundred days. */
const LIMITS: Partial<Record<Kind, Limit>> = {
  sms: { inMs: HOUR_MS, perNumber: 20, inAll: 100 },
  auth: { inMs: DAY_MS, perNumber: 20, inAll: 50 },
};

/** Counts the codes that are asked for and the logins that fail. Whoever can end the server gets no new tries by it. */
export class Attempts {
  private readonly backend: Pick<Backend, 'database' | 'now'>;

  constructor(backend: Pick<Backend, 'database' | 'now'>) {
    this.backend = backend;
  }

  /** Counts before the outcome is known, since many may come at once. The answer takes back what has succeeded. */
  begin(kind: Kind, number: string): () => void {
    const limit = LIMITS[kind];
    if (!limit) return () => undefined;
    const { database } = this.backend;
    const now = this.backend.now();
    // The clock was wrong, or has been set back for new tries: those before count from now on, and not for years.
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
      // A code that was sent stays sent.
      if (kind === 'auth') database.run('delete from attempts where id = ?', Number(attempt?.id));
    };
  }
}
