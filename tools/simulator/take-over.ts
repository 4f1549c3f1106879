import { AsyncLocalStorage } from 'node:async_hooks';
import { syncBuiltinESMExports } from 'node:module';
import timers from 'node:timers/promises';
import { setIdGenerator } from '@marwinto/object-store';
import type { Random } from '../shop/random.ts';
import type { SimulatedTime } from './time.ts';

/** The clock error of the machine on which something runs. */
const clockErrors = new AsyncLocalStorage<number>();

export function withClockError<Result>(milliseconds: number, work: () => Result): Result {
  return clockErrors.run(milliseconds, work);
}

class SimulatedTimer {
  cancel: () => void;
  private readonly plan: () => () => void;

  constructor(plan: () => () => void) {
    this.plan = plan;
    this.cancel = plan();
  }

  refresh(): this {
    this.cancel();
    this.cancel = this.plan();
    return this;
  }

  ref(): this {
    return this;
  }

  unref(): this {
    return this;
  }
}

/** So few random numbers that two tills give their bills the same ones. */
const UNLUCKY_DRAWS = [0.1, 0.7];

/** Ties everything in this process to the simulated time and the one source of chance. Returns how to end that. */
export function takeOver(
  time: SimulatedTime,
  random: Random,
  { isUnlucky }: { readonly isUnlucky: boolean },
): () => void {
  const now = () => time.now + (clockErrors.getStore() ?? 0);
  const afterwards = (run: (...given: unknown[]) => void, delay = 0, ...given: unknown[]) =>
    new SimulatedTimer(() => time.after(delay, () => run(...given)));
  const cancelWith = (cancelReal: (timer: never) => void) => (timer: unknown) =>
    timer instanceof SimulatedTimer ? timer.cancel() : cancelReal(timer as never);
  const bytes = <Bytes extends ArrayBufferView>(target: Bytes): Bytes => {
    const view = new Uint8Array(target.buffer, target.byteOffset, target.byteLength);
    for (let place = 0; place < view.length; place++) view[place] = random.between(0, 255);
    return target;
  };

  const undo = [
    replace(globalThis, 'Date', simulatedDate(now)),
    replace(globalThis, 'setTimeout', afterwards),
    replace(globalThis, 'setImmediate', (run: () => void, ...given: unknown[]) =>
      afterwards(run, 0, ...given),
    ),
    replace(globalThis, 'clearTimeout', cancelWith(clearTimeout)),
    replace(globalThis, 'clearImmediate', cancelWith(clearImmediate)),
    replace(timers, 'setTimeout', (delay?: number) => time.sleep(delay ?? 0)),
    replace(timers, 'setImmediate', () => time.sleep(0)),
    replace(globalThis, 'fetch', fetch),
    replace(performance, 'now', () => time.now),
    replace(Math, 'random', () =>
      isUnlucky && random.chance(0.8) ? random.pick(UNLUCKY_DRAWS) : random.fraction(),
    ),
    replace(crypto, 'randomUUID', () => random.id()),
    replace(crypto, 'getRandomValues', bytes),
  ];
  syncBuiltinESMExports();
  setIdGenerator(() => random.id());
  return () => {
    for (const giveBack of undo.toReversed()) giveBack();
    syncBuiltinESMExports();
    const { randomUUID } = crypto;
    setIdGenerator(() => randomUUID.call(crypto));
  };
}

function replace(owner: object, name: string, value: unknown): () => void {
  const own = Object.getOwnPropertyDescriptor(owner, name);
  Object.defineProperty(owner, name, { value, configurable: true, writable: true });
  return () => {
    if (own) Object.defineProperty(owner, name, own);
    else Reflect.deleteProperty(owner, name);
  };
}

/** A `Date` by the simulated clock, which nobody can tell from the real one. */
function simulatedDate(now: () => number): DateConstructor {
  const RealDate = Date;
  function SimulatedDate(...given: []) {
    return given.length === 0 ? new RealDate(now()) : new RealDate(...given);
  }
  return Object.assign(SimulatedDate, {
    now,
    UTC: RealDate.UTC,
    parse: RealDate.parse,
    prototype: RealDate.prototype,
  }) as unknown as DateConstructor;
}
