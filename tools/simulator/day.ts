import { type FaultPlan, faultsBySeed } from '../../apps/local-server/src/index.ts';
import type { Random } from '../shop/random.ts';
import { differencesFromServer } from './agreement.ts';
import { faultsInBills, faultsInBooks } from './books.ts';
import type { World } from './business.ts';
import { Clerk } from './clerk.ts';
import { stockUp, work } from './duties/index.ts';
import type { Till } from './till.ts';

const MINUTE = 60_000;
const MOST_ROUNDS = 8;

/** Everybody begins with the same goods and partners. */
export async function openingTime({ random, diary }: World, tills: readonly Till[]): Promise<void> {
  const [owner] = tills;
  if (owner) await owner.do(() => stockUp(new Clerk(owner, random, diary)));
  for (const till of tills) await till.do(() => till.run('sync'));
}

/** Hours of work, in which everything can go wrong. */
export async function trade({ seed, time, random, diary }: World, tills: readonly Till[]): Promise<void> {
  const closing = time.now + random.between(2, 6) * 60 * MINUTE;
  const mortality = random.pick([0, 0, 0.05, 0.2]);
  const share = random.pick([0, 0, 0.1, 0.3]);
  const refusals = random.pick([0, 0, 0.1]);
  // The server is down all day, and nobody has noticed.
  const isOutage = random.chance(0.4);
  const workAt = async (till: Till, index: number) => {
    const clerk = new Clerk(till, random, diary);
    clerk.mortality = mortality;
    till.line.faults = badLine(random, share && faultsBySeed(seed * 10 + index, share), refusals);
    if (isOutage) till.line.isOnline = false;
    while (time.now < closing) {
      await time.sleep(random.between(1, 4) * 5 * MINUTE);
      if (!isOutage && random.chance(till.line.isOnline ? 0.3 : 0.15)) {
        till.line.isOnline = !till.line.isOnline;
        // The application notices it late, and takes more on meanwhile than sales.
        till.seemsOnline = till.line.isOnline || random.chance(0.7);
        diary.note(till.name, till.line.isOnline ? 'online' : 'offline');
      }
      await work(clerk);
    }
  };
  await Promise.all(tills.map((till, index) => till.do(() => workAt(till, index))));
}

const REFUSED_TABLES = [
  'sales_orders',
  'sales_order_details',
  'stock_movements',
  'receipts',
  'partner_ar_flows',
  'settlement_allocations',
  'customers',
  'suppliers',
  'products',
  'product_skus',
  'inventory_checks',
  'purchase_orders',
];

function badLine(random: Random, faults: FaultPlan | 0, refusals: number): FaultPlan {
  return (request) => {
    if (request.path.endsWith('/push') && random.chance(refusals)) {
      const as = random.pick(['conflict', 'error-detail'] as const);
      return { kind: 'refuse-row', table: random.pick(REFUSED_TABLES), code: 'PERMISSION_DENIED', as };
    }
    return faults ? faults(request) : undefined;
  };
}

/** Everybody is online again, until nothing is left to send or to fetch. Answers what is wrong then. */
export async function closingTime({ diary }: World, tills: readonly Till[]): Promise<string[]> {
  diary.note('all', 'closing time');
  for (const till of tills) {
    till.seemsOnline = true;
    till.line.isOnline = true;
    till.line.faults = () => undefined;
  }
  for (let round = 0, isQuiet = false; !isQuiet && round < MOST_ROUNDS; round++) {
    isQuiet = tills.every((till) => till.waiting().length === 0);
    for (const till of tills) await till.do(() => till.run('sync'));
  }
  const [first] = tills;
  const server = first ? await first.do(() => first.pullAll()) : new Map();
  return [
    ...tills.flatMap((till) => till.waiting().map((row) => `${till.name} still has to send ${row}`)),
    ...tills.flatMap((till) => differencesFromServer(till, server)),
    ...tills.flatMap(faultsInBooks),
    ...faultsInBills(tills, diary),
  ];
}
