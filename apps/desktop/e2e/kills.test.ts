/*
 * Kills parts of a running till at random moments and checks that no trade is lost or booked
 * twice. Each trade follows one path: `prepare` types a bill, `kill` strikes while it is paid,
 * `finish` goes on from what the counter then shows, and `record` notes the outcome. The notes in
 * `sold`, `takenBack`, `broughtBack` and `owed` are the cashier's own account, and the last case
 * compares them with the closed books of the till and with its server. The cases must run in
 * order, since retail mode isn't left again.
 */
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { shiftIsoDay } from '@marwinto/shared/calendar';
import { lineAmount, safeAdd, safeSubtract } from '@marwinto/shared/money';
import { Random } from '@marwinto/tools/shop';
import { differencesFromServer, faultsInBooks } from '@marwinto/tools/simulator';
import { afterAll, beforeAll, describe, expect, it, onTestFinished, vi } from 'vitest';
import { createHome, removeHome } from './application.ts';
import { BusinessServer } from './business-server.ts';
import { Cashier, type Sight, type TypedBill } from './cashier.ts';
import { ClosedBooks, type Totals } from './closed-books.ts';
import { MortalTill } from './mortal-till.ts';
import { OWNER } from './open-business.ts';
import { ServerProcess } from './server-process.ts';
import { PATIENCE_MS, User } from './user.ts';

/** A few are enough for every day. Hundreds take minutes: `KILLS=300 KILLS_SEED=7 npx vitest run apps/desktop/e2e/kills.test.ts`. */
const KILLS = Number(process.env.KILLS ?? 8);
/**
 * The same seed repeats the bills, victims and delays that are drawn. When exactly a kill strikes
 * still depends on the machine.
 */
const SEED = Number(process.env.KILLS_SEED ?? 1);
const REGULAR = '老王';
const WALK_IN = '散户';
/**
 * Enough for any run: a bill takes at most 20 pieces of one code, so 5000 bills would be needed to
 * use it up.
 */
const STOCK = 100_000;
const TOP_UP = 200_000;
const GIFT_POINTS = 10_000;
const GOODS = [
  { code: 'A1', price: 30 },
  { code: 'B2', price: 12.5 },
  { code: 'C3', price: 199 },
] as const;
/**
 * The longest delay before a kill during a return. Returns aren't measured as checkouts are.
 */
const RETURN_MS = 300;
/**
 * A part that stands here twice is picked twice as often, 2 times in 7 against 1 in 7.
 */
const VICTIMS = ['worker', 'worker', 'server', 'server', 'shell', 'browser', 'computer'] as const;

/**
 * `due` is the amount that the counter showed before payment, so comparing it with the books also
 * checks what the cashier was told.
 */
interface SoldBill {
  readonly bill: TypedBill;
  readonly due: number;
  readonly billNo: string;
  readonly earnsPoints: boolean;
}

type Draft = Extract<Sight, { kind: 'draft' }>;
type Kind = 'cash' | 'credit' | 'balance' | 'points' | 'preorder';

// Grows with the number of kills: 8 of them give each case 200 seconds.
vi.setConfig({ testTimeout: 120_000 + KILLS * 10_000 });

describe.runIf(process.platform === 'linux')('a till that is killed', () => {
  const home = createHome();
  const random = new Random(SEED);
  const sold: SoldBill[] = [];
  const takenBack: string[] = [];
  /** The goods that came back without their bill. */
  const broughtBack: { readonly code: string; readonly quantity: number }[] = [];
  /** How long a checkout of each kind takes when nothing is killed. */
  const lengths: Partial<Record<Kind, number>> = {};
  let server: ServerProcess;
  let till: MortalTill;
  let user: User;
  let cashier: Cashier;
  let shopId: string;
  let isRetail = false;
  /** By the regular customer. */
  let owed = 0;
  // What happened to the current trade, beginning with the seed, the victim and the delay. It
  // becomes the message of a failed check, so each trade starts it anew.
  let story: string[] = [];

  beforeAll(async () => {
    server = await ServerProcess.start(join(home, 'server'));
    till = new MortalTill(home, server.address);
    // The cashier asks for the page at each use, because a restarted till has another one. `User`
    // is bound to its page and has to be replaced in `kill`.
    cashier = new Cashier(() => till.page);
    await till.start();
    user = new User(till.page);
    await user.signIn(OWNER, server);
    shopId = (await user.ask('currentSession'))?.shopId ?? '';
    for (const { code, price } of GOODS) {
      await user.ask('saveProduct', { code, specMode: 'single', retailPrice: price, singleInitStock: STOCK });
    }
    await user.ask('savePartner', { partnerType: 'customer', name: REGULAR, phone: '13700000001' });
    await cashier.openCounter();
  });
  afterAll(async () => {
    till.destroy();
    await server.kill();
    removeHome(home);
  });

  it('shows the sale or the draft, and sells each bill once', async () => {
    // Undisturbed sales come first because they fill `lengths`. Without them every delay in
    // `sellThroughDeath` would be 0, and no kill would strike in the middle of a checkout.
    for (const kind of ['cash', 'credit'] as const) await sell(kind);
    await typeThroughDeath();
    await tradeThroughDeath(['cash', 'credit']);
  });

  it('does so too when the server books the sales', async () => {
    await enterRetail();
    const kinds = ['cash', 'balance', 'points', 'preorder'] as const;
    for (const kind of kinds) await sell(kind);
    await tradeThroughDeath(kinds);
  });

  it('has the books of its server, which are what the cashier was told', async () => {
    // Changes that still wait at the till would be missing at the server and look like a
    // difference, so the till must have nothing pending before it closes.
    await expect
      .poll(() => user.ask('assertNoPendingChanges'), { timeout: PATIENCE_MS })
      .toEqual({ ok: true });
    await user.ask('upload');
    await till.close();
    // The server process has to be gone before another server opens the same directory, and the
    // till before its database is read.
    await server.kill();
    const books = new ClosedBooks(home);
    onTestFinished(() => books.close());
    const business = await BusinessServer.start(join(home, 'server'));
    const auditor = await business.signInElsewhere(OWNER);
    const { rows } = await auditor.pull();
    await business.close();

    expect(differencesFromServer(books, new Map(Object.entries(rows)))).toEqual([]);
    expect(faultsInBooks(books)).toEqual([]);
    // `record` appends in the order of the remarks, which is also how `sales` sorts, so the lists
    // are compared without sorting.
    const told = sold.map(({ bill: { remark }, due, billNo }) => ({ billNo, remark, due }));
    expect(books.sales()).toEqual(told);
    expect(books.takenBack()).toEqual(takenBack.toSorted());
    expect(books.totals()).toEqual(expectedTotals());
  });

  /** The totals that follow from what the cashier has seen and done. */
  function expectedTotals(): Totals {
    // A bill in `takenBack` has come back completely by now, because `takeBackThroughDeath`
    // returns the rest after the first piece. It therefore counts for nothing here.
    const kept = sold.filter(({ billNo }) => !takenBack.includes(billNo));
    const total = (amountOf: (sale: SoldBill) => number) =>
      kept.reduce((sum, sale) => sum + amountOf(sale), 0);
    const quantityOf = (code: string) =>
      total(({ bill }) => bill.lines.find((line) => line.code === code)?.quantity ?? 0) -
      broughtBack.reduce((sum, goods) => sum + (goods.code === code ? goods.quantity : 0), 0);
    return {
      stock: Object.fromEntries(GOODS.map(({ code }) => [code, STOCK - quantityOf(code)])),
      owed,
      storedValue: TOP_UP - total(({ bill, due }) => (bill.method === '储值' ? due : 0)),
      points:
        total(({ bill, due, earnsPoints }) => {
          // One point for each whole unit of money, rounded down for each bill: 62.5 earns 62, and
          // with 10 points spent on it the customer gains 52. The walk-in customer earns none.
          const earned = earnsPoints && bill.customer === REGULAR ? Math.floor(due) : 0;
          return earned - (bill.points ?? 0);
        }) + GIFT_POINTS,
    };
  }

  async function enterRetail(): Promise<void> {
    await user.enterRetail(1);
    const { partners } = await user.ask('searchPartners', 'customer', REGULAR);
    const customerId = partners.find(({ name }) => name === REGULAR)?.id ?? '';
    // The balance and the points given here pay for the later sales by stored value and points,
    // and `expectedTotals` starts from the same two amounts.
    const topUp = { customerId, amount: TOP_UP, isStoredValueTopUp: true, clientRequestId: random.id() };
    await user.ask('createReceipt', topUp);
    const gift = { customerId, delta: GIFT_POINTS, remark: '开业', clientRequestId: random.id() };
    await user.ask('adjustCustomerPoints', gift);
    await till.page.keyboard.press('Control+0');
    await cashier.openCounter();
    // Set once the mode has changed, as `record`, `recordReturn` and `finish` follow other rules
    // from here on.
    isRetail = true;
  }

  function draw(kind: Kind, lineCount = random.between(1, 2)): TypedBill {
    const lines = random.sample(GOODS, lineCount).map(({ code, price }) => ({
      code,
      quantity: random.between(1, 9),
      price: price - random.between(0, 5),
    }));
    // The zeros make the order of the text equal to the order of sale, up to 9999 bills. Without
    // them bill 10 would sort before bill 2.
    const remark = `第${String(sold.length + 1).padStart(4, '0')}单`;
    const bill = { lines, customer: REGULAR, method: random.pick(['现金', '微信', '支付宝']), remark };
    // At most 5 is paid, while the cheapest possible bill is one piece at 12.5 − 5 = 7.5, so
    // something is left owing each time.
    if (kind === 'credit') return { ...bill, paid: random.between(0, 5) };
    if (kind === 'balance') return { ...bill, method: '储值' };
    if (kind === 'points') return { ...bill, points: 10 };
    if (kind === 'cash') return { ...bill, customer: random.pick([REGULAR, WALK_IN]) };
    return bill;
  }

  /** Puts a bill on the counter, and resolves with what the cashier sees of it. */
  async function prepare(kind: Kind, { lineCount }: { readonly lineCount?: number } = {}): Promise<Draft> {
    const bill = draw(kind, lineCount);
    await cashier.type(bill);
    if (kind === 'preorder') await cashier.pickUpAgain();
    const sight = await cashier.look();
    if (sight.kind !== 'draft') throw new Error('The bill is not on the counter');
    // The counter may list the lines in another order than they were typed, so the order isn't
    // compared.
    expect(sight.bill).toMatchObject({ ...bill, lines: expect.arrayContaining([...bill.lines]) });
    // The next step waits until the draft is stored, because no cashier is as fast as this test.
    await expect
      .poll(() => user.ask('readDraft', shopId, 'sales'), { timeout: PATIENCE_MS })
      .toContain(bill.remark);
    return sight;
  }

  /** Sells without a death, which also measures how long a checkout takes. */
  async function sell(kind: Kind, options?: { readonly lineCount: number }): Promise<SoldBill> {
    const draft = await prepare(kind, options);
    const start = performance.now();
    await cashier.pay();
    const sight = await cashier.look();
    // The latest sale of a kind replaces the earlier time, so the delays follow the present speed
    // of the machine.
    lengths[kind] = performance.now() - start;
    if (sight.kind !== 'sold') throw new Error(`Nothing was sold: ${JSON.stringify(sight)}`);
    const bill = { ...draft, billNo: sight.billNo, earnsPoints: isRetail };
    record(bill);
    return bill;
  }

  function record(sale: SoldBill): void {
    const { bill, due } = sale;
    sold.push(sale);
    // A bill without `paid` was paid in full and adds nothing. With 60 due and 5 paid the debt
    // grows by 55.
    owed = safeAdd(owed, due, -(bill.paid ?? due));
  }

  /** What comes back pays debts first, and money goes out for the rest alone. At retail debts rest. */
  function recordReturn({ billNo, bill }: SoldBill, quantity: number): void {
    // Called once for each return, so a bill that came back in two steps is listed twice, as in
    // `ClosedBooks.takenBack`.
    takenBack.push(billNo);
    if (isRetail || bill.customer !== REGULAR) return;
    // The first line is enough, because returned bills are sold with a single line. A debt of 55
    // falls to 0 when 3 pieces at 30 come back, and not to −35.
    owed = Math.max(0, safeSubtract(owed, lineAmount(bill.lines[0]?.price ?? 0, quantity)));
  }

  async function tradeThroughDeath(kinds: readonly Kind[]): Promise<void> {
    // Each of the two callers takes half of the kills. With 8 the loop runs for 1, 2 and 3, and
    // the return after it is the fourth.
    for (let kill = 1; kill < KILLS / 2; kill++) {
      if (kill % 8 === 0) await takeBackThroughDeath();
      // In retail mode goods without a bill aren't refunded.
      else if (kill % 8 === 3 && !isRetail) await bringBackThroughDeath();
      else await sellThroughDeath(random.pick(kinds));
    }
    await takeBackThroughDeath();
  }

  /** Takes back one piece while a part dies, then the others. The first could happen twice, and the money with it. */
  async function takeBackThroughDeath(): Promise<void> {
    const sale = await sell('cash', { lineCount: 1 });
    const { billNo, bill } = sale;
    const quantity = bill.lines[0]?.quantity ?? 0;
    const takeBack = (count: number, remaining: number) => user.ask('returnSale', billNo, count, remaining);
    const lookUp = async () => (await user.ask('lookup', billNo)).returnQuantity;
    expect(await lookUp()).toBe(quantity);

    const victim = random.pick(VICTIMS);
    const delay = random.between(0, RETURN_MS);
    story = [`seed ${SEED}, return of ${billNo}: ${victim} killed after ${delay} ms`];
    // The call may fail with the part that dies, and that is no fault in itself. What was really
    // booked is looked up afterwards.
    const lost = takeBack(1, quantity).catch(() => undefined);
    await sleep(delay);
    await kill(victim);
    await lost;
    // Repeats until exactly one piece is back. If 7 of 7 are left, the return was lost: it is made
    // again, the check fails on the old figure, and the next round finds 6. If both had been
    // booked, 5 would be left, and the check would fail until the time is up.
    await vi.waitFor(async () => {
      // A trade that the server may have booked has to be cleared up first, as the banner offers.
      await user.ask('recoverRetailPending');
      const left = await lookUp();
      if (left === quantity) await takeBack(1, quantity);
      expect(left, story[0]).toBe(quantity - 1);
    }, PATIENCE_MS);
    recordReturn(sale, 1);
    // With a single piece the bill is back already, and a second return would have nothing to
    // take.
    if (quantity === 1) return;
    await takeBack(quantity - 1, quantity - 1);
    expect(await lookUp(), story[0]).toBe(0);
    recordReturn(sale, quantity - 1);
  }

  async function bringBackThroughDeath(): Promise<void> {
    const { code } = random.pick(GOODS);
    const quantity = random.between(1, 9);
    const remark = `第${broughtBack.length + 1}次退回`;
    await cashier.typeReturn({ code, quantity }, remark);
    await expect.poll(() => user.ask('readDraft', shopId, 'sales.exchange')).toContain(remark);
    // Read before the kill, because an unbooked return must come back exactly like this.
    const typed = await cashier.readReturn();

    const victim = random.pick(VICTIMS);
    const delay = random.between(0, RETURN_MS);
    story = [`seed ${SEED}, ${quantity} × ${code} without a bill: ${victim} killed after ${delay} ms`];
    const booking = cashier.bookReturn();
    await sleep(delay);
    await kill(victim);
    await booking;
    await cashier.openReturns();
    // While the quantity field is there the return isn't booked, so it must be unchanged and is
    // booked again. Once the field is gone, the goods count as taken back.
    for (let sight = await cashier.readReturn(); sight[`${code}数量`]; sight = await cashier.readReturn()) {
      story.push(JSON.stringify(sight));
      expect(sight, story.join('\n')).toEqual(typed);
      // The story begins with one entry, so the ninth sight of the same return ends the test
      // instead of looping for ever.
      expect(story.length, story.join('\n')).toBeLessThan(10);
      await cashier.bookReturn();
    }
    broughtBack.push({ code, quantity });
    await cashier.openSales();
  }

  /** Kills a part while a bill is typed, which then comes back with everything in it. */
  async function typeThroughDeath(): Promise<void> {
    const draft = await prepare('credit');
    story = [`seed ${SEED}: killed over a bill that nobody has paid`];
    // These three take the page down with them, so the draft can't come from the page's memory but
    // has to be read from storage.
    await kill(random.pick(['shell', 'browser', 'computer']));
    expect(await cashier.look()).toMatchObject({ kind: 'draft', bill: draft.bill, due: draft.due });
    record(await finish(draft, 'credit'));
  }

  async function sellThroughDeath(kind: Kind): Promise<void> {
    const victim = random.pick(VICTIMS);
    // Reaches 30 % beyond the usual checkout, so that some kills strike just after the sale: 200
    // ms allow delays up to 260 ms.
    const delay = random.fraction() * 1.3 * (lengths[kind] ?? 0);
    story = [
      `seed ${SEED}, bill ${sold.length + 1} (${kind}): ${victim} killed after ${delay.toFixed(1)} ms`,
    ];
    const draft = await prepare(kind);
    // Not awaited until the part is dead, since the kill has to strike while the payment runs.
    const paying = cashier.pay();
    await sleep(delay);
    await kill(victim);
    await paying;
    record(await finish(draft, kind));
  }

  async function kill(victim: (typeof VICTIMS)[number]): Promise<void> {
    if (victim === 'server') {
      await server.kill();
      // Leaves the till without a server for up to half a second before it returns.
      await sleep(random.between(0, 500));
      return await server.comeBack();
    }
    await till.kill(victim);
    // The page outlives the worker, so nothing has to be reopened. After the other kills the till
    // starts again, with a new page and a new `User`.
    if (victim === 'worker') return;
    await till.start();
    user = new User(till.page);
    await cashier.openCounter();
  }

  async function findInRecords(due: number): Promise<string> {
    const { today } = await user.ask('readTill');
    // The bill may have been sold just before midnight.
    const days = { day: shiftIsoDay(today, -1), endDay: today };
    const filter = { ...days, customerName: '', offset: 0, dayClose: false, hideVoided: false };
    // The amount is all there is to search by, so bills that are already recorded are left out.
    // Otherwise an earlier one with the same amount could be taken for this sale.
    const known = new Set(sold.map(({ billNo }) => billNo));
    return await vi.waitFor(async () => {
      const { rows } = await user.ask('browse', filter);
      const found = rows.find(({ billNo, amount }) => amount === due && !known.has(billNo));
      if (!found) throw new Error(`Neither sale nor draft:\n${story.join('\n')}`);
      return found.billNo;
    }, PATIENCE_MS);
  }

  /** Goes on as a cashier would: what isn't sold yet is paid again, or changed before that. */
  async function finish(typed: Draft, kind: Kind): Promise<SoldBill> {
    let draft = typed;
    // Each round looks at the counter and pays if the bill is still a draft. Twenty rounds without
    // a sale count as a failure.
    for (let tries = 0; tries < 20; tries++) {
      const sight = await cashier.look();
      story.push(JSON.stringify(sight));
      if (sight.kind === 'sold') {
        // A number that is already known would mean that the counter shows an earlier sale and
        // this bill has vanished.
        expect(
          sold.map(({ billNo }) => billNo),
          story.join('\n'),
        ).not.toContain(sight.billNo);
        // `draft` is the bill as last changed, so its amount is the one that was paid and not the
        // one first typed.
        return { ...draft, billNo: sight.billNo, earnsPoints: isRetail };
      }
      // The counter tells of a preorder's sale only once. Later it is found among those of the day.
      if (sight.kind === 'empty' && kind === 'preorder') {
        return { ...draft, billNo: await findInRecords(draft.due), earnsPoints: true };
      }
      const { bill, due } = draft;
      expect(sight, story.join('\n')).toMatchObject({ kind: 'draft', bill, due });
      // In retail mode the server may have booked the bill, which can't be changed any more then.
      if (!isRetail && random.chance(0.5)) draft = await changeMind(draft);
      await cashier.pay();
    }
    throw new Error(`${kind} can't be sold:\n${story.join('\n')}`);
  }

  async function changeMind({ bill }: Draft): Promise<Draft> {
    const [{ code = '' } = {}] = bill.lines;
    // Bills are drawn with at most 9 pieces of a code, so this quantity differs from the first
    // one, and a sale of the old version would show in the books.
    await cashier.changeQuantity(code, random.between(10, 20));
    const sight = await cashier.look();
    if (sight.kind !== 'draft') throw new Error('The bill is gone');
    return sight;
  }
});
