import { performance } from 'node:perf_hooks';
import { setImmediate } from 'node:timers/promises';

export interface Measured {
  /** The middle of all rounds, in milliseconds for one call. */
  readonly median: number;
  readonly fastest: number;
}

/**
 * Times `work` in rounds that are long enough for the clock, after a warm-up, and returns the time of one call. The
 * result of the work is kept alive, so that the engine cannot leave the work out.
 */
export function measure(work: () => unknown, { rounds = 15, roundMs = 20 } = {}): Measured {
  let calls = 1;
  for (;;) {
    const spent = timeCalls(work, calls);
    if (spent >= roundMs) break;
    calls = Math.max(calls * 2, Math.ceil((calls * roundMs) / Math.max(spent, 0.01)));
    calls = Math.min(calls, 50_000_000);
  }
  const times = Array.from({ length: rounds }, () => timeCalls(work, calls) / calls);
  return summarise(times);
}

/** Times each awaited call by itself: for work that commits, draws or crosses processes. */
export async function measureEach(
  work: (round: number) => unknown,
  { rounds = 50, warmUp = 5 } = {},
): Promise<Measured> {
  const times: number[] = [];
  for (let round = -warmUp; round < rounds; round++) {
    const start = performance.now();
    await work(round);
    if (round >= 0) times.push(performance.now() - start);
  }
  return summarise(times);
}

/**
 * Returns the longest time that somebody had to wait beside the work. At a busy counter someone takes a turn every
 * second; other requests wait for the event loop at least.
 */
export async function longestWait(takeTurn: () => Promise<unknown>, work: Promise<unknown>): Promise<number> {
  let isOver = false;
  const end = () => {
    isOver = true;
  };
  work.then(end, end);
  let longest = 0;
  for (let last = performance.now(); !isOver; ) {
    await setImmediate();
    if (secondOf(performance.now()) > secondOf(last)) await takeTurn();
    const now = performance.now();
    longest = Math.max(longest, now - last);
    last = now;
  }
  await work;
  return longest;
}

function secondOf(ms: number): number {
  return Math.floor(ms / 1000);
}

export interface Limit {
  /** The most milliseconds that one call may take. */
  readonly maxMs?: number;
  /** The same work done by the plainest means, in the same run. */
  readonly beside?: { readonly name: string; readonly measured: Measured };
  /** The most times that `beside` may be exceeded. */
  readonly maxRatio?: number;
}

/** Prints one line a benchmark; one over its limit fails the run. */
export function report(name: string, measured: Measured, { maxMs, beside, maxRatio }: Limit = {}): void {
  const ratio = beside && measured.median / beside.measured.median;
  const tooSlow =
    (maxMs !== undefined && measured.median > maxMs) ||
    (maxRatio !== undefined && ratio !== undefined && ratio > maxRatio);
  const notes = [
    beside && ratio && `${ratio.toFixed(2)}x ${beside.name} (${duration(beside.measured.median)})`,
    maxRatio !== undefined && `limit ${maxRatio}x`,
    maxMs !== undefined && `limit ${duration(maxMs)}`,
  ].filter(Boolean);
  console.log(
    `${tooSlow ? 'SLOW' : ' ok '}  ${name.padEnd(48)} ${duration(measured.median).padStart(10)}  ${perSecond(measured.median).padStart(12)}  ${notes.join(', ')}`,
  );
  if (tooSlow) process.exitCode = 1;
}

let kept: unknown;

function timeCalls(work: () => unknown, calls: number): number {
  const start = performance.now();
  for (let call = 0; call < calls; call++) kept = work();
  const spent = performance.now() - start;
  if (kept === timeCalls) throw new Error('The work returned the stop watch.');
  return spent;
}

export function summarise(times: readonly number[]): Measured {
  const sorted = [...times].sort((a, b) => a - b);
  return { median: sorted[sorted.length >> 1] ?? Number.NaN, fastest: sorted[0] ?? Number.NaN };
}

function duration(ms: number): string {
  if (ms >= 1000) return `${(ms / 1000).toFixed(2)} s`;
  if (ms >= 1) return `${ms.toFixed(2)} ms`;
  if (ms >= 0.001) return `${(ms * 1000).toFixed(2)} µs`;
  return `${(ms * 1e6).toFixed(1)} ns`;
}

function perSecond(ms: number): string {
  return `${Math.round(1000 / ms).toLocaleString('en')}/s`;
}
