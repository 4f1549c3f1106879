import { isRetrySyncAfterMergeError } from '@marwinto/client-core/sync';
import { faultsBySeed } from '@marwinto/local-server';
import { differencesFromServer } from './agreement.ts';
import { faultsInAccounts, faultsInBooks, faultsInLists, faultsInOrder } from './books.ts';
import type { Business, World } from './business.ts';
import { Clerk } from './clerk.ts';
import { faultsInCounts } from './counts.ts';
import { pass, pickDuty, stockUp } from './duties/index.ts';
import { prepareMisfortune } from './misfortune.ts';
import { brokenPromises } from './promises.ts';
import { faultsOf, refuseAtFirst } from './refusals.ts';
import type { Till } from './till.ts';

const MINUTE = 60_000;
const STEP = 5 * MINUTE;
const MOST_ROUNDS = 8;

/** Gives all tills the same goods and partners to begin with. */
export async function openingTime({ random, diary }: World, { tills }: Business): Promise<void> {
  const [owner] = tills;
  if (owner) await owner.do(() => stockUp(new Clerk(owner, random, diary)));
  for (const till of tills) await till.do(() => till.run('sync'));
}

/** Hours of work, in which everything can go wrong. */
export async function trade(world: World, business: Business): Promise<void> {
  const { seed, time, random, diary, isUnlucky } = world;
  const { tills } = business;
  const closing = time.now + random.between(2, 6) * 60 * MINUTE;
  const mortality = random.pick([0, 0, 0.05, 0.2]);
  const share = random.pick([0, 0, 0.1, 0.3]);
  const refusals = random.pick([0, 0, 0.3]);
  // On some days the server is down all the time, and nobody has noticed.
  const isOutage = random.chance(0.4);
  let duty = pickDuty(random, isUnlucky);
  const workAt = async (till: Till, index: number) => {
    const clerk = new Clerk(till, random, diary);
    clerk.mortality = mortality;
    till.line.faults = faultsOf(random, share && faultsBySeed(seed * 10 + index, share), refusals);
    if (isOutage) till.line.isOnline = false;
    let isPassing = false;
    till.pass = async (mayPass) => {
      // A program that is about to be killed has enough to do.
      if (isPassing || till.storage?.writesLeft !== Number.POSITIVE_INFINITY || !random.chance(0.3)) return;
      isPassing = true;
      await pass(new Clerk(till, random, diary), mayPass);
      isPassing = false;
    };
    while (time.now < closing) {
      // Everybody acts on the stroke of the clock, so that two tills sell in the same second.
      const step = isUnlucky ? 4 * STEP : random.between(1, 4) * STEP;
      await time.sleep(step - (time.now % STEP));
      if (!isOutage && random.chance(till.line.isOnline ? 0.3 : 0.15)) {
        till.line.isOnline = !till.line.isOnline;
        // The application notices it late, and takes more on meanwhile than sales.
        till.seemsOnline = till.line.isOnline || random.chance(0.7);
        diary.note(till.name, till.line.isOnline ? 'online' : 'offline');
      }
      // On some days everybody does the same thing at once.
      if (!isUnlucky || random.chance(0.5)) duty = pickDuty(random, isUnlucky);
      await duty(clerk);
    }
  };
  const { serverIsThrough } = await prepareMisfortune(world, business, closing);
  const moveStaff = async () => {
    await time.sleep(random.between(1, 5) * 60 * MINUTE);
    if (random.chance(0.3))
      await business.demote('13800000004').catch((error: Error) => diary.note('a', error.message));
    if (random.chance(0.4)) {
      // A user who signed in before the server is set back would have to do so again.
      await serverIsThrough;
      await business.openLateTill();
    }
  };
  const work = tills.map((till, index) => till.do(() => workAt(till, index)));
  await Promise.all([serverIsThrough, moveStaff(), ...work]);
}

/** Synchronises all tills until nothing is left to send or to fetch, and returns what is wrong then. */
export async function closingTime({ random, diary }: World, { tills }: Business): Promise<string[]> {
  diary.note('all', 'closing time');
  for (const till of tills) {
    till.pass = undefined;
    till.seemsOnline = true;
    till.line.isOnline = true;
    till.line.bytesPerMs = Number.POSITIVE_INFINITY;
    till.line.faults = refuseAtFirst(random, random.pick([0, 0, 1, 2]));
  }
  const isTogether = random.chance(0.5);
  // A synchronisation in which too much had to be settled goes on with the next.
  let unsettled: unknown;
  const synchronise = (till: Till) =>
    till
      .do(() => till.run('sync'))
      .catch(async (error: unknown) => {
        const isLost = error instanceof Error && error.message === 'CATALOG_CURSOR_EXPIRED';
        if (isLost) await till.startAnew();
        else if (!isRetrySyncAfterMergeError(error)) throw error;
        unsettled = error;
      });
  // A trade that the server has carried out late may follow a round in which nobody had anything left to send.
  for (let round = 0, quiet = 0; (quiet < 2 || unsettled) && round < MOST_ROUNDS; round++) {
    if (!unsettled && tills.every((till) => till.waiting().length === 0)) quiet++;
    unsettled = undefined;
    // Together, so that each may push after the pull of another, or one after the other, so that each pulls what is new.
    let before: Promise<unknown> = Promise.resolve();
    for (const till of tills) {
      before = isTogether ? Promise.all([before, synchronise(till)]) : before.then(() => synchronise(till));
    }
    await before;
    for (const till of tills) diary.watch(till);
  }
  if (unsettled) throw unsettled;
  const shown = await Promise.all(
    tills.map((till) =>
      till.do(async () => [...(await faultsInAccounts(till)), ...(await faultsInLists(till))]),
    ),
  );
  const [first] = tills;
  const server = first ? await first.do(() => first.pullAll()) : new Map();
  return [
    ...tills.flatMap((till) => till.waiting().map((row) => `${till.name} still has to send ${row}`)),
    ...tills.flatMap((till) => differencesFromServer(till, server)),
    ...tills.flatMap(faultsInBooks),
    ...(diary.hasLostServer ? [] : tills.flatMap(faultsInOrder)),
    ...shown.flat(),
    ...faultsInCounts(server, diary),
    ...diary.faults,
    ...brokenPromises(tills, diary),
  ];
}
