import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setDiagnosticSink } from '@marwinto/client-core/diagnostics';
import { Random } from '../shop/random.ts';
import { Business, type World } from './business.ts';
import { UnexpectedFailure } from './clerk.ts';
import { closingTime, openingTime, trade } from './day.ts';
import { Diary } from './diary.ts';
import { takeOver } from './take-over.ts';
import { SimulatedTime } from './time.ts';

export interface Outcome {
  readonly seed: number;
  readonly diary: Diary;
  /** Empty when everybody agrees. */
  readonly failures: readonly string[];
}

const OPENING = Date.UTC(2026, 2, 1, 1);

/**
 * Lives through a day of a business. The same seed always makes the same day. Whatever the query `watched` finds on a till
 * is noted when it has changed.
 */
export async function simulate(seed: number, watched?: string): Promise<Outcome> {
  const time = new SimulatedTime(OPENING);
  const random = new Random(seed);
  const diary = new Diary(time, watched);
  const isUnlucky = random.chance(0.3);
  const giveBack = takeOver(time, random, { isUnlucky });
  setDiagnosticSink((event, fields) => diary.noteDiagnostic(event, fields));
  const directory = mkdtempSync(join(tmpdir(), 'simulation-'));
  try {
    const failures = await liveThrough({ seed, time, random, diary, directory, isUnlucky });
    return { seed, diary, failures };
  } catch (error) {
    return { seed, diary, failures: [describe(error)] };
  } finally {
    setDiagnosticSink(undefined);
    giveBack();
    rmSync(directory, { recursive: true });
  }
}

async function liveThrough(world: World): Promise<readonly string[]> {
  const business = new Business(world);
  const { serverErrors } = business;
  const day = async () => {
    await business.openTills();
    await openingTime(world, business);
    await trade(world, business);
    return closingTime(world, business);
  };
  try {
    await business.open();
    const failures = await world.time.passUntilEndOf(day());
    return [...serverErrors.map((error) => `The server fails: ${error}`), ...failures];
  } finally {
    await business.close();
  }
}

function describe(error: unknown): string {
  if (!(error instanceof Error)) return String(error);
  const { cause } = error;
  return error instanceof UnexpectedFailure && cause instanceof Error
    ? `${error.message}\n${cause.stack}`
    : String(error.stack);
}
