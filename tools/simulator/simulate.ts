import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Random } from '../shop/random.ts';
import { Business, type World } from './business.ts';
import { Fault } from './clerk.ts';
import { closingTime, openingTime, trade } from './day.ts';
import { Diary } from './diary.ts';
import { takeOver } from './take-over.ts';
import type { Till } from './till.ts';
import { SimulatedTime } from './time.ts';

export interface Outcome {
  readonly seed: number;
  readonly diary: Diary;
  /** Empty when everybody agrees. */
  readonly failures: readonly string[];
}

type Inspect = (tills: readonly Till[]) => void;

const OPENING = Date.UTC(2026, 2, 1, 1);

/** Lives through a day of a business. The same seed always makes the same day. `inspect` sees how it ends. */
export async function simulate(seed: number, inspect: Inspect = () => undefined): Promise<Outcome> {
  const time = new SimulatedTime(OPENING);
  const random = new Random(seed);
  const diary = new Diary(time);
  const giveBack = takeOver(time, random, { isUnlucky: random.chance(0.3) });
  const directory = mkdtempSync(join(tmpdir(), 'simulation-'));
  try {
    const failures = await liveThrough({ seed, time, random, diary, directory }, inspect);
    return { seed, diary, failures };
  } catch (error) {
    return { seed, diary, failures: [describe(error)] };
  } finally {
    giveBack();
    rmSync(directory, { recursive: true });
  }
}

async function liveThrough(world: World, inspect: Inspect): Promise<readonly string[]> {
  const business = new Business(world);
  const { tills, serverErrors } = business;
  const day = async () => {
    await business.openTills();
    await openingTime(world, tills);
    await trade(world, tills);
    return closingTime(world, tills);
  };
  try {
    await business.open();
    const failures = await world.time.passUntilEndOf(day());
    return [...serverErrors.map((error) => `The server fails: ${error}`), ...failures];
  } finally {
    inspect(tills);
    await business.close();
  }
}

function describe(error: unknown): string {
  if (!(error instanceof Error)) return String(error);
  const { cause } = error;
  return error instanceof Fault && cause instanceof Error
    ? `${error.message}\n${cause.stack}`
    : String(error.stack);
}
