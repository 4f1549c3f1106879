/*
 * Plays out two tills that work on the same sale through one server and checks how their receipts
 * are settled. A test has the tills write change sets on their own, syncs them in a chosen order
 * and lets the shop agree. Only then does it read the first till's tables and the notices that a
 * till was told. Most scenarios need the sale to be synced before the tills part ways, so that
 * both build on the same header. The payments come in two shapes with one interface, so a scenario
 * can run with either.
 */
import { randomUUID } from 'node:crypto';
import { changesOf, openShop, told } from '@marwinto/client-core/conflicts/testing';
import type { SyncChangeSet } from '@marwinto/shared/sync';
import { describe, expect, it } from 'vitest';
import type { Desk, Written } from '../testing/desk.ts';
import { MOMENTS, pushInTurn, type Shop } from './testing/two-tills.ts';

interface Payment {
  readonly source: string;
  readonly changes: readonly SyncChangeSet[];
}

/**
 * Takes the place of the allocations in a change set whose receipt has to arrive without them.
 */
const NOTHING = { created: [], updated: [], deleted: [] };

/**
 * Leaves the sale's header alone: the allocation in the ledger is the only trace of the payment on
 * the sale.
 */
function pay(desk: Desk, sale: Written, amount: number): Payment {
  const { source, changes } = desk.allocation(sale, amount);
  return { source, changes: [changes] };
}

/** A receipt as older clients put it on a sale: with a version of the sale that it has paid. */
function payWithVersion(desk: Desk, sale: Written, amount: number): Payment {
  const first = sale.rows.find(({ table }) => table === 'sales_orders');
  if (!first) throw new Error('A sale has a header');
  // The new version and the allocation must carry the same event id, since this is what ties the
  // two together.
  const eventId = randomUUID();
  // The header's values are spread first, so the fields below replace them. The sequence is fixed
  // at 2, so this fits only a sale whose header is still its first version. The previous event id
  // links the new version to that header.
  const paid = {
    ...first.values,
    id: randomUUID(),
    sequence: 2,
    event_type: 'modified',
    event_id: eventId,
    prev_event_id: first.values.event_id ?? null,
    paid_amount: amount,
  };
  const { source, changes, allocation } = desk.allocation(sale, amount);
  // The key is made of the bill number and the sequence alone. Two tills that pay one sale in this
  // way therefore produce the same key, although their event ids differ.
  const anchored = {
    ...allocation,
    orderSequence: 2,
    orderEventId: eventId,
    allocationKey: `legacy:sales_orders:${sale.bill.billNo}:2`,
  };
  // The old header gives up its place as the latest, or the sale would have two latest versions.
  const replaced = [{ table: 'sales_orders', values: { ...first.values, is_latest: false } }];
  // The version of the sale comes first and the allocation second. A test below takes the version
  // alone by this position.
  return {
    source,
    changes: [
      changesOf({ bill: sale.bill, rows: [{ table: 'sales_orders', values: paid }], replaced }),
      { ...changes, settlement_allocations: { created: [anchored], updated: [], deleted: [] } },
    ],
  };
}

it.each([
  ['in the ledger', pay],
  ['with a version of the sale', payWithVersion],
])(
  'puts the whole price on a sale after the receipt that had paid it %s was taken back',
  async (_, payBy) => {
    const shop = await openShop();
    const { one, other, customer, goods } = shop;
    const sale = one.desk.sell(customer, goods);
    await one.write(changesOf(sale));
    await one.sync();
    // The sale costs 20, so this receipt leaves 5 open.
    const { source, changes } = payBy(one.desk, sale, 15);
    await one.write(...changes);
    await one.sync();
    // The till that takes the money back doesn't know what it has paid.
    await other.write(changesOf(other.desk.cancelReceipt(source, customer, 15, false)));
    await other.sync();
    // The whole price fits only if the 15 no longer count: together they would be 35 on a sale of
    // 20.
    await other.write(other.desk.allocation(sale, 20).changes);
    await shop.agree();
    expect(told(other)).toEqual([]);
    // The allocation of the cancelled receipt stays in the table beside the new one.
    expect(one.values('settlement_allocations', 'amount').toSorted()).toEqual([15, 20]);
  },
);

it('puts money on a sale without the version of it that the server refuses every time', async () => {
  const shop = await openShop();
  const { one, customer, goods, refuse } = shop;
  const sale = one.desk.sell(customer, goods);
  await one.write(changesOf(sale));
  await one.sync();
  // Set only after the sale itself has been synced, so that the refusal hits the paid version and
  // not the first header.
  refuse({ table: 'sales_orders', as: 'orphan' });
  await one.write(...payWithVersion(one.desk, sale, 15).changes);
  await shop.agree();
  expect(told(one)).toEqual([]);
  expect(one.values('settlement_allocations', 'amount')).toEqual([15]);
});

it('counts no payment on a sale that was paid by another till before its allocation comes', async () => {
  const shop = await openShop();
  const { one, other, customer, goods } = shop;
  const sale = one.desk.sell(customer, goods);
  await one.write(changesOf(sale));
  await shop.agree();
  await one.write(one.desk.allocation(sale, 20).changes);
  await one.sync();
  // The allocation that belongs to this version is left out on purpose, so the 15 are claimed by
  // the header alone.
  const [version] = payWithVersion(other.desk, sale, 15).changes;
  if (version) await other.write(version);
  await shop.agree();
  // Neither the 20 from the ledger nor the 15 from the version shows up in the header.
  expect(one.values('sales_orders', 'paid_amount')).toEqual([0]);
});

// With `known`, both tills sync the sale before it is paid and voided. `meanwhile` runs after the
// first till has written everything and before the shop agrees. `notices` is how many messages the
// first till must have been told.
it.each<[string, { known?: true; meanwhile?: (shop: Shop, sale: Written) => unknown; notices?: number }]>([
  ['nothing reached the server', {}],
  [
    'another till has voided it too',
    {
      known: true,
      meanwhile: async ({ other }, sale) => {
        await other.write(changesOf(other.desk.void(sale)));
        // Synced at once, so that the server has this void before the first till pushes its own.
        await other.sync();
      },
    },
  ],
  [
    'the server does not take what was paid',
    { meanwhile: ({ refuse }) => refuse({ table: 'settlement_allocations', as: 'conflict' }), notices: 1 },
  ],
])(
  'a sale that was paid later and voided leaves no money when %s',
  async (_, { known, meanwhile, notices = 0 }) => {
    const shop = await openShop();
    const { one, other, customer, goods } = shop;
    // Of a price of 60, 10 are paid at the sale and 50 by the later receipt.
    const sale = one.desk.sell(customer, goods, { unitPrice: 30, paidAmount: 10 });
    await one.write(changesOf(sale));
    if (known) for (const till of [one, other]) await till.sync();
    const { source, changes } = one.desk.allocation(sale, 50);
    // Payment, void and cancellation go into one write, so nothing can be synced between them.
    await one.write(changes, changesOf(one.desk.void(sale), one.desk.cancelReceipt(source, customer, 50)));
    await meanwhile?.(shop, sale);
    await shop.agree();
    const amounts = one.values('receipts', 'amount').map(Number);
    // Both payments have their counterpart, so the sum is 0. The comparison has to be numeric,
    // because a plain sort compares texts and would put -10 before -50.
    expect(amounts.toSorted((a, b) => a - b)).toEqual([-50, -10, 10, 50]);
    expect(told(one)).toHaveLength(notices);
  },
);

// Runs every test below twice. With "before", the first till has finished its sync when the second
// starts; with "during", it pushes after the second has pulled, so the second pushes without
// knowing of it.
describe.each(MOMENTS)('two tills, of which the first pushes %s the second', (moment) => {
  // The first till's money is settled first and the second gets what is left of 20. 10 and 5 both
  // fit; of 15 and 15 the second settles only 5; after 20 nothing is left for the 15.
  it.each([
    { amounts: [10, 5], settled: [5, 10] },
    { amounts: [15, 15], settled: [5, 15] },
    { amounts: [20, 15], settled: [20] },
  ])('have received $amounts for a sale of 20', async ({ amounts: [mine = 0, theirs = 0], settled }) => {
    const shop = await openShop();
    const { one, other, customer, goods } = shop;
    const sale = one.desk.sell(customer, goods);
    await one.write(changesOf(sale));
    await one.sync();
    await other.sync();
    // Both tills build a version with sequence 2 on the same header, and neither has seen the
    // other's.
    await one.write(...payWithVersion(one.desk, sale, mine).changes);
    await other.write(...payWithVersion(other.desk, sale, theirs).changes);
    await pushInTurn(shop, moment);
    await shop.agree();
    const { storage } = one.database;
    expect(storage.all('select amount from settlement_allocations order by amount')).toEqual(
      settled.map((amount) => ({ amount })),
    );
    // The latest header must show the sum of the allocations, such as 5 + 15 = 20, and not the
    // amount that either till wrote into its own version.
    expect(storage.all('select paid_amount from sales_orders where is_latest = 1')).toEqual([
      { paid_amount: settled.reduce((sum, amount) => sum + amount) },
    ]);
    // A receipt stays even if none of its money found a place on the sale.
    expect(one.count('receipts')).toBe(2);
    // Each receipt that found no place on the sale has its notice.
    expect(told(other)).toHaveLength(2 - settled.length);
  });

  it.each([
    ['in the ledger', pay],
    ['with a version of the sale', payWithVersion],
  ])('have both received the debt %s: the second learns whose money it is', async (_, payBy) => {
    const shop = await openShop();
    const { one, other, customer, goods } = shop;
    const sale = one.desk.sell(customer, goods);
    await one.write(changesOf(sale));
    for (const till of [one, other]) await till.sync();
    for (const till of [one, other]) await till.write(...payBy(till.desk, sale, 20).changes);
    await pushInTurn(shop, moment);
    await shop.agree();
    // The first 20 fill the sale, so the whole second receipt is kept as the customer's advance
    // payment. Only the end of the notice is compared.
    expect(told(other)).toEqual([expect.stringMatching(/，¥20\.00 留作王芳的预收款$/)]);
  });

  // A unit price of 10 makes a sale of 20, which the receipt pays whole; with 50 a part stays
  // open.
  it.each([
    ['in the ledger', 50, pay],
    ['in the ledger, which pays it whole', 10, pay],
    ['with a version of the sale', 50, payWithVersion],
    ['with a version of the sale, which pays it whole', 10, payWithVersion],
  ])('have both put one receipt on a sale %s: nothing is left of it', async (_, unitPrice, payBy) => {
    const shop = await openShop();
    const { one, other, customer, goods } = shop;
    const sale = one.desk.sell(customer, goods, { unitPrice });
    const { source, changes } = one.desk.allocation(sale, 20);
    // The receipt is synced without its allocation, so both tills know it and each can put it on
    // the sale.
    await one.write(changesOf(sale), { ...changes, settlement_allocations: NOTHING });
    for (const till of [one, other]) await till.sync();
    for (const till of [one, other]) {
      const again = payBy(till.desk, sale, 20);
      // Without receipts and flows, only the link to the sale remains of the new payment.
      const linked = again.changes.map(({ receipts, partner_ar_flows, ...rest }) => rest);
      // Rewriting the JSON text replaces the receipt's number wherever it occurs, so both tills
      // now link the receipt that was synced before.
      await till.write(...JSON.parse(JSON.stringify(linked).replaceAll(again.source, source)));
    }
    await pushInTurn(shop, moment);
    await shop.agree();
    expect(one.values('settlement_allocations', 'amount')).toEqual([20]);
    // The money is on the sale already, so the notice must not speak of an amount that is kept.
    expect(told(other)).toEqual([expect.not.stringContaining('留作')]);
  });

  it('have both taken back one receipt: the second learns that its money may be out already', async () => {
    const shop = await openShop();
    const { one, other, customer, goods } = shop;
    const sale = one.desk.sell(customer, goods);
    const { source, changes } = one.desk.allocation(sale, 20);
    await one.write(changesOf(sale), changes);
    for (const till of [one, other]) await till.sync();
    for (const till of [one, other]) {
      await till.write(changesOf(till.desk.cancelReceipt(source, customer, 20, false)));
    }
    await pushInTurn(shop, moment);
    await shop.agree();
    // Only one of the two cancellations may stand, or 20 would have been paid back twice.
    expect(one.values('receipts', 'amount').toSorted()).toEqual([-20, 20]);
    expect(told(one)).toEqual([]);
    expect(told(other)).toEqual([`收款单 RCT-${source}: 已先在别处作废，钱可能已经退过。请到记录里核对`]);
  });

  it('have given one number to two receipts: both stand, and each knows what it has paid', async () => {
    const shop = await openShop();
    const { one, other, customer, goods } = shop;
    const sale = one.desk.sell(customer, goods, { unitPrice: 30 });
    await one.write(changesOf(sale));
    for (const till of [one, other]) await till.sync();
    // The sale costs 60, so 10 and 15 both fit and only the shared number is in dispute.
    const [mine, theirs] = [one.desk.allocation(sale, 10), other.desk.allocation(sale, 15)];
    await one.write(mine.changes);
    await other.write(JSON.parse(JSON.stringify(theirs.changes).replaceAll(theirs.source, mine.source)));
    await pushInTurn(shop, moment);
    await shop.agree();
    const { storage } = one.database;
    // The join goes by bill number. If both receipts still had the same one, each would match both
    // allocations and four rows would come back instead of two.
    const settled = storage.all(`select r.amount, a.amount as settled from receipts r
      join settlement_allocations a on r.bill_no = 'RCT-' || a.source_bill_no order by r.amount`);
    expect(settled).toEqual([10, 15].map((amount) => ({ amount, settled: amount })));
    expect(told(other)).toEqual([expect.stringContaining(`单号 ${mine.source} 已被其他设备使用`)]);
  });
});
