import type { V2Contract } from '@marwinto/shared/server-api';
import type { Backend } from '../backend.ts';
import { Refusal } from './refusal.ts';

type Kind = V2Contract['rateLimit'];

interface Limit {
  readonly inMs: number;
  readonly perNumber: number;
  readonly inAll: number;
}

interface Attempt {
  readonly kind: Kind;
  readonly number: string;
  readonly at: number;
}

const HOUR_MS = 60 * 60 * 1000;
const DAY_MS = 24 * HOUR_MS;

/** A code has four digits: whoever guesses all day long finds one in two hundred days. */
const LIMITS: Partial<Record<Kind, Limit>> = {
  sms: { inMs: HOUR_MS, perNumber: 20, inAll: 100 },
  auth: { inMs: DAY_MS, perNumber: 20, inAll: 50 },
};

/** Counts the codes that are asked for and the logins that fail. */
export class Attempts {
  private readonly now: () => number;
  private made: readonly Attempt[] = [];

  constructor({ now }: Pick<Backend, 'now'>) {
    this.now = now;
  }

  /** Counts before the outcome is known, since many may come at once. The answer takes back what has succeeded. */
  begin(kind: Kind, number: string): () => void {
    const limit = LIMITS[kind];
    if (!limit) return () => undefined;
    const now = this.now();
    const recent = this.made.filter((made) => made.kind === kind && made.at > now - limit.inMs);
    const ofNumber = recent.filter((made) => made.number === number);
    if (recent.length >= limit.inAll || ofNumber.length >= limit.perNumber) {
      throw new Refusal(429, 'RATE_LIMITED', '尝试次数过多，请稍后再试');
    }
    const attempt = { kind, number, at: now };
    this.made = [...this.made.filter(({ at }) => at > now - DAY_MS), attempt];
    return () => {
      // A code that was sent stays sent.
      if (kind === 'auth') this.made = this.made.filter((other) => other !== attempt);
    };
  }
}
