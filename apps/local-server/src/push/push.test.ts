/*
 * Pushes documents and master data from several tills to a running server, and checks what it
 * takes, what it refuses with which conflict, and what it skips because it is done already. A
 * `Desk` writes rows locally, and the server knows nothing of them until their changes are pushed.
 * `accept` and `conflictsOf` carry most checks: one demands a full success, the other a refusal
 * whose conflicts it returns. The server, the tills, one customer and one product are set up once
 * and shared, so rows pile up from test to test, and a new test needs phone numbers and product
 * codes of its own.
 */
import { randomUUID } from 'node:crypto';
import type { SyncChangeSet, SyncConflict, SyncRecord } from '@marwinto/shared/sync';
import { DEFAULT_CUSTOMER } from '@marwinto/shared/tenant';
import { CUSTOMER_CREATE_FLOW_RESTORE_ACTION } from '@marwinto/shared/write-policy';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import type { ShopRow } from '../books/index.ts';
import { CASHIER_ROLE } from '../organisation/roles.ts';
import { changesOf, created, Desk, type Goods, updated, type Written } from '../testing/desk.ts';
import { type OpenServer, openServer } from '../testing/open-server.ts';
import type { Till } from '../testing/till.ts';

/**
 * Some tests sign in again with this number on another device, which gives a second till with the
 * same person and the same rights.
 */
const CASHIER_PHONE = '13911111111';
/**
 * Marks a customer's row as brought back by a sale. With it a cashier may write a deleted
 * customer, though he may not edit customers otherwise.
 */
const BROUGHT_BACK = { syncWriteAction: CUSTOMER_CREATE_FLOW_RESTORE_ACTION };

/**
 * Filled in `beforeAll`, so these are still undefined while the tests are being collected. Tables
 * of cases must therefore reach them through functions.
 */
let server: OpenServer;
let till: Till;
let other: Till;
let cashier: Till;
/**
 * Writes on behalf of `till`. A document that another till should push needs a desk of that till,
 * or it is refused for naming the wrong operator.
 */
let desk: Desk;
let customer: SyncRecord;
let goods: Goods;
/**
 * The whole row as it was created, so that an update can spread it and differ in one field only.
 */
let sku: SyncRecord;

// The order counts: the role must be pulled before the staff member can be added with its id, and
// the cashier can sign in only after that.
beforeAll(async () => {
  server = await openServer();
  till = await server.signIn('a');
  other = await server.signIn('b');
  desk = new Desk(till);
  customer = desk.customer('王芳', '13900000001');
  const product = desk.product('A100');
  goods = product.goods;
  sku = product.changes.product_skus?.created[0] ?? {};
  await accept({ ...created({ customers: [customer] }), ...product.changes });

  const { rows } = await till.pull();
  // The server gives out the id of the role, so the row is found by its code.
  const role = rows.roles?.find(({ code }) => code === CASHIER_ROLE.code);
  const shopRoles = [{ shopId: till.shopId, roleId: String(role?.id), isDefault: true }];
  await till.client.command('org.addStaff', { phone: CASHIER_PHONE, name: '小李', shopRoles }, inShop());
  cashier = await server.signIn('c', CASHIER_PHONE);
});

afterAll(() => server.close());

/**
 * A function, because `till` has no shop to read before `beforeAll` has run.
 */
const inShop = () => ({ shopId: till.shopId });

/**
 * Compares the whole answer, so a push that succeeds but skips a row as a replay fails here too.
 */
async function accept(changes: SyncChangeSet, by = till): Promise<void> {
  expect(await by.push(changes)).toEqual({ success: true, idempotentReplays: [] });
}

/**
 * Fails when the push succeeds. An answer without conflicts comes back as an empty list, which
 * then fails the caller's match.
 */
async function conflictsOf(changes: SyncChangeSet, by = till): Promise<readonly SyncConflict[]> {
  const { success, conflicts = [] } = await by.push(changes);
  expect(success).toBe(false);
  return conflicts;
}

async function sellAndPush(options?: Parameters<Desk['sell']>[2]): Promise<Written> {
  const sale = desk.sell(customer, goods, options);
  await accept(changesOf(sale));
  return sale;
}

/** The same document under the number of another one. */
function renumbered(changes: SyncChangeSet, { bill }: Written, to: Written): SyncChangeSet {
  // Replaces the number in the text of the whole change set, so that head, lines and ledger rows
  // move together. Their ids stay those of the original document, which makes it a different
  // document under a used number.
  return JSON.parse(JSON.stringify(changes).replaceAll(bill.billNo, to.bill.billNo));
}

/** The document with other values in its head. */
function withHeader({ bill, rows }: Written, changes: object): Written {
  // The names in `changes` are those of the columns, such as `final_amount`. Lines and ledger rows
  // stay as they were, so a changed total no longer agrees with them.
  return {
    bill,
    rows: rows.map(({ table, values }) => ({
      table,
      values: table === 'sales_orders' ? { ...values, ...changes } : values,
    })),
  };
}

/** The opening balance of a new customer. */
function openingFlow(partnerId: unknown, { shopId, userId }: Till): SyncRecord {
  // A negative amount is used because a cashier's right to book it hangs on the customer being
  // new: it passes together with a new customer and is refused for a known one.
  return new Desk(cashier).row('partner_ar_flows', {
    shopId,
    partnerId,
    partnerType: 'customer',
    partnerName: '王芳',
    operatedBy: userId,
    amount: -500,
    flowType: 'receivable',
    referenceType: 'adjustment',
    referenceNo: 'OPEN',
  });
}

/**
 * Matches the end of the table's name, so `sales_orders` and `sales_exchanges` are found, but not
 * `sales_order_details`.
 */
function headerOf({ rows }: Written) {
  return rows.find(({ table }) => table.endsWith('_orders') || table.endsWith('_exchanges'))?.values;
}

describe('a repeated push', () => {
  // A till that got no answer sends its push again, and by then another push may have carried the
  // document further.
  it('passes without a word, also when the document has gone on since', async () => {
    const sale = await sellAndPush({ paidAmount: 20 });
    await accept(changesOf(sale));
    await accept(changesOf(desk.void(sale)));
    // The first version arrives once more after the void. It must neither be refused nor become
    // the latest version again.
    await accept(changesOf(sale));
    const { rows } = await till.pull();
    const versions = rows.sales_orders?.filter(({ billNo }) => billNo === sale.bill.billNo);
    // Sorted, so that the check doesn't depend on the order in which the versions are pulled. The
    // text 'cancelled' comes before 'created'.
    expect(versions?.map(({ eventType, isLatest }) => [eventType, isLatest]).sort()).toEqual([
      ['cancelled', true],
      ['created', false],
    ]);
  });

  // The third push sends the same row as an update. It changes nothing, so the missing right to
  // edit must not matter.
  it('of a customer passes for a cashier who may not edit customers', async () => {
    const known = new Desk(cashier).customer('李雷', '13900000002');
    await accept(created({ customers: [known] }), cashier);
    await accept(created({ customers: [known] }), cashier);
    await accept(updated('customers', known), cashier);
  });
});

it('takes from a cashier what belongs to a sale', async () => {
  // Hides the shared desk, because these documents must name the cashier as their operator.
  const desk = new Desk(cashier);
  const owing = desk.customer('赵六', '13900000004');
  // The opening balance passes only because its customer is new in the same push. The same flow
  // for a known customer is among the refused cases below.
  await accept(created({ customers: [owing], partner_ar_flows: [openingFlow(owing.id, cashier)] }), cashier);

  // The customer is stored as deleted by the other till, so that the cashier has something to
  // bring back.
  const gone = desk.customer('钱七', '13900000005');
  await accept(created({ customers: [{ ...gone, isDeleted: true }] }));
  await accept(updated('customers', { ...gone, ...BROUGHT_BACK }), cashier);
  // For the walk-in customer the row isn't deleted but has lost its phone number. The cashier's
  // push carries the original row, which puts the number back.
  const walkIn = (await till.pull()).rows.customers?.find(({ phone }) => phone === DEFAULT_CUSTOMER.PHONE);
  await accept(updated('customers', { ...walkIn, phone: '13900000006' }));
  await accept(updated('customers', { ...walkIn, ...BROUGHT_BACK }), cashier);

  // A sale may note its number on a SKU. Only the origin changes here; a changed price from the
  // same cashier is refused below.
  await accept(updated('product_skus', { ...sku, originBillNo: 'SO-1' }), cashier);
  const { goods: fresh, changes } = desk.product('A102');
  // The product comes from a till that may create it. The cashier then adds only the SKU, and
  // sells it at once.
  await accept(created({ products: changes.products?.created ?? [] }));
  await accept(created({ product_skus: changes.product_skus?.created ?? [] }), cashier);
  await accept(changesOf(desk.sell(owing, fresh)), cashier);
});

it('takes a row that a push names twice as one, and a deletion once', async () => {
  const changes = changesOf(desk.sell(customer, goods));
  // Each row stands twice under `created` and once more under `updated`. The server must book the
  // sale once and report no replays.
  const isTwice = Object.entries(changes).map(([table, { created: rows }]) => [
    table,
    { created: [...rows, ...rows], updated: rows, deleted: [] },
  ]);
  await accept(Object.fromEntries(isTwice));

  const brand = desk.row('brands', { name: '旧牌' });
  await accept(created({ brands: [brand] }));
  const deletion = { brands: { created: [], updated: [], deleted: [String(brand.id)] } };
  await accept(deletion);
  // The second deletion must write nothing. The timestamp of the last pull would move on if it
  // did.
  const { timestamp } = (await till.pull()).last;
  await accept(deletion);
  expect((await till.pull()).last.timestamp).toBe(timestamp);
});

// Each form is applied to one field at a time. With 'nothing for zero', 0 and false both become
// null, while 5 stays 5.
it.each([
  ['texts for amounts', (value: unknown) => (typeof value === 'number' ? String(value) : value)],
  ['nothing for zero', (value: unknown) => value || null],
  ['zero left out', (value: unknown) => value || undefined],
  ['numbers for yes and no', (value: unknown) => (typeof value === 'boolean' ? Number(value) : value)],
])('takes what an older program has left waiting: %s', async (_, form) => {
  // Only these fields are rewritten. Ids, numbers of documents and the like keep their form, so a
  // refusal can come only from the amounts and the flag.
  const FIELDS = ['totalAmount', 'discountAmount', 'finalAmount', 'paidAmount', 'retailPrice', 'isPackPrice'];
  const written = (record: SyncRecord) =>
    Object.fromEntries(
      Object.entries(record).map(([name, value]) => [name, FIELDS.includes(name) ? form(value) : value]),
    );
  const sale = desk.sell(customer, goods);
  const changes = changesOf(sale);
  const [header = {}] = changes.sales_orders?.created ?? [];
  // The later spread replaces the head alone. Lines and ledger rows keep their usual form and must
  // still agree with it.
  await accept({ ...changes, ...created({ sales_orders: [written(header)] }) });
  // The second version follows the first through `prevEventId` and raises the paid amount to 5. No
  // allocation explains that money, so the version passes only by the right of its operator to
  // collect it.
  const paid = { id: randomUUID(), eventId: randomUUID(), prevEventId: header.eventId, paidAmount: 5 };
  const version = { ...header, ...paid, sequence: 2, eventType: 'modified' };
  await accept(created({ sales_orders: [written(version)] }));
  // The cashier may not change prices. The push passes only if a price in another form counts as
  // the same price.
  await accept(updated('product_skus', { ...written(sku), originBillNo: sale.bill.billNo }), cashier);
});

describe('a refused push', () => {
  it('leaves nothing behind', async () => {
    const before = await till.pull();
    // The number belongs to the shared customer already. The sale in the same push would pass
    // alone, so the test shows that it is undone along with the refused row.
    const taken = desk.customer('张三', '13900000001');
    await conflictsOf({ ...changesOf(desk.sell(customer, goods)), ...created({ customers: [taken] }) });
    const after = await till.pull();
    // Both checks are needed: equal rows show that nothing was stored, and the equal timestamp
    // that nothing was stored and then taken back.
    expect(after.last.timestamp).toBe(before.last.timestamp);
    expect(after.rows).toEqual(before.rows);
  });

  // An array in `toMatchObject` must match in length too, so one expected conflict means that the
  // lines and ledger rows raise none of their own.
  it('says only of the header that the number is taken, so that the sale can be renumbered', async () => {
    const first = await sellAndPush();
    const second = desk.sell(customer, goods, { paidAmount: 5 });
    const changes = renumbered(changesOf(second), second, first);
    expect(await conflictsOf(changes)).toMatchObject([
      {
        type: 'init_conflict',
        table: 'sales_orders',
        entityType: 'order',
        entityKey: { field: 'bill_no', value: first.bill.billNo },
        recordId: headerOf(second)?.id,
        serverHead: { id: headerOf(first)?.id },
      },
    ]);
  });

  it('gives back the product whose code is taken, and says nothing of the SKUs of the new one', async () => {
    // The code is that of the shared product, while the ids are new. The server's product comes
    // back with its SKUs, so that the till can carry on with those.
    const { changes } = desk.product('A100');
    const [conflict, ...others] = await conflictsOf(changes);
    expect(others).toEqual([]);
    expect(conflict).toMatchObject({
      type: 'identity_conflict',
      mergeKind: 'product_code',
      conflictValue: 'A100',
      canonicalBusinessId: goods.productId,
      serverRecord: { businessId: goods.productId, skuHeads: [{ businessId: goods.skuId }] },
    });
  });

  // The last column tells whether the server knows the sale and its second version beforehand.
  // Without them, any later version is an orphan.
  it.each([
    [
      'a later version of an unknown bill',
      'orphan_conflict',
      (sale: Written) => paid(sale, { sequence: 2, amount: 1 }),
      false,
    ],
    [
      'a version under a number that another till has used',
      'sequence_conflict',
      (sale: Written) => paid(sale, { sequence: 2, amount: 2 }),
      true,
    ],
    [
      'a version upon one that is no longer the latest',
      'causality_conflict',
      (sale: Written) => paid(sale, { sequence: 3, amount: 2 }),
      true,
    ],
  ])('for %s', async (_, type, next, isKnown) => {
    // For the known cases the server stands at sequence 2. Another version 2 meets a used number,
    // and version 3 fails because it still follows the first version instead of the second.
    const sale = desk.sell(customer, goods);
    if (isKnown) {
      await accept(changesOf(sale));
      await accept(changesOf(paid(sale, { sequence: 2, amount: 1 })));
    }
    const conflicts = await conflictsOf(changesOf(next(sale)));
    expect(conflicts).toMatchObject([{ type, entityKey: { value: sale.bill.billNo } }]);
    if (type === 'sequence_conflict') expect(conflicts).toMatchObject([{ serverMaxSequence: 2 }]);
  });

  /** The sale's next version, in which more of it is paid. */
  function paid({ bill, rows }: Written, version: { readonly sequence: number; readonly amount: number }) {
    // Always starts from the head of the sale that is passed in, so `prev_event_id` names that
    // version even when the sequence skips one.
    const header = rows.find(({ table }) => table === 'sales_orders');
    if (!header) throw new Error('A sale has a header');
    const values = {
      ...header.values,
      id: randomUUID(),
      sequence: version.sequence,
      event_type: 'modified',
      event_id: randomUUID(),
      prev_event_id: header.values.event_id ?? null,
      paid_amount: version.amount,
    };
    // The head goes alone, since the lines of a sale stay the same from version to version.
    return { bill, rows: [{ table: 'sales_orders', values }] };
  }

  // A random id belongs to no shop of the tenant, so the row must be refused for its shop before
  // anything else.
  const shopOf = (record: SyncRecord) => ({ ...record, shopId: randomUUID() });
  // Changes and tills are given as functions, because the table is built before `beforeAll` has
  // set the desk, the goods and the tills. Each case must raise exactly one conflict.
  it.each<[string, () => SyncChangeSet, object, () => Till]>([
    [
      'a new customer with a known phone number',
      () => created({ customers: [desk.customer('别人', '13900000001')] }),
      { type: 'unique_constraint_merge', conflictField: 'phone', conflictValue: '13900000001' },
      () => till,
    ],
    [
      'one whose number was typed in another form',
      () => created({ customers: [desk.customer('别人', '+86 139-0000-0001')] }),
      { type: 'unique_constraint_merge', conflictField: 'phone' },
      () => till,
    ],
    [
      'a known customer who takes the number of another one',
      () => updated('customers', { ...customer, phone: '13900000000' }),
      { operation: 'update', code: 'UNIQUE_VIOLATION', serverRecord: { phone: '13900000001' } },
      () => till,
    ],
    [
      'a right that is missing',
      () => updated('customers', { ...customer, name: '改名' }),
      { operation: 'update', code: 'PERMISSION_DENIED', serverRecord: { name: '王芳' } },
      () => cashier,
    ],
    [
      'a soft deletion without the right to it',
      () => updated('customers', { ...customer, isDeleted: true }),
      { operation: 'update', code: 'PERMISSION_DENIED', serverRecord: { isDeleted: false } },
      () => cashier,
    ],
    [
      'another debt for a customer whom he has not just taken on',
      () => created({ partner_ar_flows: [openingFlow(customer.id, cashier)] }),
      { table: 'partner_ar_flows', code: 'PERMISSION_DENIED' },
      () => cashier,
    ],
    [
      'a customer who is not deleted and is said to be brought back',
      () => updated('customers', { ...customer, name: '改名', ...BROUGHT_BACK }),
      { operation: 'update', code: 'PERMISSION_DENIED', serverRecord: { name: '王芳' } },
      () => cashier,
    ],
    [
      'another price from somebody who only sells',
      () => updated('product_skus', { ...sku, retailPrice: 0.01 }),
      { operation: 'update', code: 'PERMISSION_DENIED', serverRecord: { sku: 'A100', retailPrice: null } },
      () => cashier,
    ],
    [
      'another price under another id',
      () => created({ product_skus: [{ ...sku, id: randomUUID(), retailPrice: 0.01 }] }),
      { table: 'product_skus', code: 'PERMISSION_DENIED' },
      () => cashier,
    ],
    [
      'a sale that comes to something else than its lines',
      () => changesOf(withHeader(desk.sell(customer, goods), { total_amount: 1, final_amount: 1 })),
      { table: 'sales_orders', message: '单据的合计与明细不一致，未保存' },
      () => till,
    ],
    [
      'money that leaves the till for a sale',
      () => {
        // The payment claims to belong to a sale. That reference must not give a cashier the right
        // to pay money out.
        const payment = { shopId: cashier.shopId, billNo: 'PMT-1', amount: 5, referenceType: 'sales' };
        return created({ payments: [desk.row('payments', payment)] });
      },
      { table: 'payments', code: 'PERMISSION_DENIED' },
      () => cashier,
    ],
    [
      'a sale in the name of somebody else',
      () => changesOf(desk.sell(customer, goods)),
      { table: 'sales_orders', code: 'PERMISSION_DENIED', field: 'operatedBy' },
      () => cashier,
    ],
    [
      'an expense of another shop',
      () => created({ expenses: [shopOf(desk.row('expenses', { billNo: 'EXP-1', amount: 5 }))] }),
      { code: 'SHOP_MISMATCH', field: 'shopId' },
      () => till,
    ],
    [
      'a row of another business',
      () => created({ suppliers: [{ ...desk.row('suppliers', { name: '厂' }), tenantId: randomUUID() }] }),
      { code: 'TENANT_MISMATCH' },
      () => till,
    ],
    [
      'a variant in a colour that nobody has',
      () => {
        // All other rows of the new product are in order, so the only thing that can be refused is
        // the reference to the colour.
        const { changes } = desk.product('A101');
        const skus = changes.product_skus?.created ?? [];
        return {
          ...changes,
          ...created({ product_skus: skus.map((sku) => ({ ...sku, colorId: randomUUID() })) }),
        };
      },
      { table: 'product_skus', code: 'FK_VIOLATION', field: 'colorId' },
      () => till,
    ],
    [
      'stock that moves without its sale',
      () => {
        // The movement still names the sale, but the sale isn't in the push. Goods may only move
        // together with the new document that causes them.
        const { bill, rows } = desk.sell(customer, goods);
        return changesOf({ bill, rows: rows.filter(({ table }) => table === 'stock_movements') });
      },
      { table: 'stock_movements', code: 'CAUSALITY_CONFLICT', message: '财务流水缺少同批新建单据' },
      () => till,
    ],
    [
      'lines without their sale',
      () => {
        const { bill, rows } = desk.sell(customer, goods);
        return changesOf({ bill, rows: rows.filter(({ table }) => table === 'sales_order_details') });
      },
      { table: 'sales_order_details', code: 'FK_VIOLATION', field: 'billNo' },
      () => till,
    ],
  ])('for %s', async (_, changes, expected, by) => {
    // Both functions run only now, when the shared rows exist.
    const conflicts = await conflictsOf(changes(), by());
    expect(conflicts).toMatchObject([expected]);
    const { message } = conflicts[0] as { readonly message?: string };
    // The message is shown to people, so where there is one it must contain Chinese text. Some
    // conflicts carry none and are told by their type.
    if (message) expect(message).toMatch(/\p{Script=Han}/u);
  });

  it('for any change of a sale but its payment and its void', async () => {
    const sale = await sellAndPush();
    // This version alone would be a plain payment. The cases that follow spoil one thing of it
    // each, and the last push shows that it passes.
    const next = paid(sale, { sequence: 2, amount: 20 });
    const rewritten = withHeader(next, { final_amount: 0, discount_amount: 20 });
    expect(await conflictsOf(changesOf(rewritten))).toMatchObject([
      { table: 'sales_orders', field: 'discountAmount', message: '单据开出后只能收付款或作废，不能改写' },
    ]);
    // Lines of another sale of the same goods, put under the number of the first. Their content is
    // plausible, but their ids are new.
    const swapped = desk.sell(customer, goods).rows.filter(({ table }) => table === 'sales_order_details');
    const lines = changesOf({
      ...sale,
      rows: swapped.map(({ table, values }) => ({ table, values: { ...values, bill_no: sale.bill.billNo } })),
    });
    // The lines are tried alone and together with a proper next version, since a valid head must
    // not open the document for new lines.
    for (const changes of [lines, { ...lines, ...changesOf(next) }]) {
      expect(await conflictsOf(changes)).toMatchObject([
        { table: 'sales_order_details', message: '单据开出后不能更改明细' },
      ]);
    }
    const [header] = changesOf(next).sales_orders?.created ?? [];
    // Takes two totals out of the head. A missing total must be refused by name, and not be read
    // as unchanged or as zero.
    const { totalAmount, finalAmount, ...emptied } = header ?? {};
    expect(await conflictsOf(created({ sales_orders: [emptied] }))).toMatchObject([{ field: 'totalAmount' }]);
    // The status says cancelled, while the event type doesn't say so. Either one alone must not
    // void a sale.
    const voided = { ...header, eventType: 'archived', status: 'cancelled' };
    expect(await conflictsOf(created({ sales_orders: [voided] }))).toMatchObject([
      { message: '单据的作废状态不一致，未保存' },
    ]);
    // An older program leaves the points empty.
    await accept(changesOf(withHeader(next, { points_discount_amount: null })));
  });

  it('for a sale or top-up that books something else than it says', async () => {
    // The cashier again, on another device. The checks concern what a sale may book, so they run
    // with the rights of somebody who sells.
    const clerk = await server.signIn('e', CASHIER_PHONE);
    const desk = new Desk(clerk);
    const other = desk.customer('孙八', '13900000007');
    await accept(created({ customers: [other] }));
    const debt = { partner_id: String(other.id), amount: -500 };
    // Adds one more row to a sale that is otherwise in order. The row copies one of the sale's own
    // and so names the sale as its cause, while its id is new and some values differ.
    const alsoBooks = (table: string, values: object) => {
      const sale = desk.sell(customer, goods);
      const row = sale.rows.find((each) => each.table === table);
      const added = { table, values: { ...row?.values, id: randomUUID(), ...values } } as ShopRow;
      return changesOf({ ...sale, rows: [...sale.rows, added] });
    };
    // A top-up books the same amount twice: 10 received, and 10 added to the stored value.
    // `values` comes last, so a case can make the flow differ from its receipt in amount or
    // customer.
    const topUp = (values: SyncRecord) => {
      const shop = { shopId: clerk.shopId, customerId: customer.id };
      const receipt = { ...shop, billNo: 'RCT-RC-1', amount: 10, paymentMethod: 'cash' };
      const flow = { ...shop, referenceNo: 'RC-1', assetType: 'stored_value', flowType: 'grant', delta: 10 };
      const kind = { referenceType: 'manual_receipt', receiptKind: 'stored_value_top_up' };
      return created({
        receipts: [desk.row('receipts', { ...receipt, ...kind })],
        customer_asset_flows: [desk.row('customer_asset_flows', { ...flow, ...kind, ...values })],
      });
    };
    // This sale is stored first. The first case repeats it with one additional debt, to show that
    // a document the server knows already can't serve as cause for new money.
    const known = changesOf(desk.sell(customer, goods));
    await accept(known, clerk);
    const [flow] = known.partner_ar_flows?.created ?? [];
    for (const changes of [
      { ...known, ...created({ partner_ar_flows: [{ ...flow, id: randomUUID(), amount: -500 }] }) },
      alsoBooks('partner_ar_flows', debt),
      alsoBooks('partner_ar_flows', { amount: -500 }),
      alsoBooks('stock_movements', { quantity: -9 }),
      topUp({ delta: 10_000 }),
      topUp({ customerId: other.id }),
    ]) {
      expect(await conflictsOf(changes, clerk)).toMatchObject([
        { message: '单据与随它入账的收付款、往来或库存不一致，未保存' },
      ]);
    }
    // The unchanged top-up passes, so the refusals above come from the altered amount and customer
    // and not from the form of the receipt.
    await accept(topUp({}), clerk);
  });

  it('for the void of a bill that went when the data were put back: what it takes back is gone already', async () => {
    const colleague = new Desk(await server.signIn('f', CASHIER_PHONE));
    // Once for a sale of the same till and once for one written by a colleague. Neither sale is
    // pushed, which leaves the server in the state it has after older data were put back.
    for (const seller of [desk, colleague]) {
      const voided = changesOf(desk.void(seller.sell(customer, goods)));
      // `serverHead` is null rather than left out, which tells the till that the server has no
      // version of the bill at all.
      expect(await conflictsOf(voided)).toMatchObject([{ type: 'orphan_conflict', serverHead: null }]);
    }
  });

  it('for a change of another shop’s sale, also when it names the own shop', async () => {
    // Creating a shop is a command, and the key lets the server recognise it if it is sent again.
    const once = { ...inShop(), idempotencyKey: randomUUID() };
    const shop = await till.client.command('org.createShop', { name: '二店' }, once);
    const branch = await server.signIn('d');
    // From here on this till works in the second shop, and the desk that is made from it writes
    // for that shop.
    branch.shopId = (shop as { readonly id: string }).id;
    const sale = await sellAndPush();
    const { bill, rows } = new Desk(branch).void(sale);
    // The rows now name the branch as their shop. The server must go by the shop of the stored
    // sale, not by what the push says.
    const moved = rows.map(({ table, values }) => ({
      table,
      values: { ...values, shop_id: branch.shopId },
    }));
    const isLine = ({ table }: { readonly table: string }) => table === 'sales_order_details';
    // The whole void is refused at its head. The lines are then sent alone, because without a head
    // they must be held to the shop of the sale themselves.
    for (const [written, table] of [
      [moved, 'sales_orders'],
      [moved.filter(isLine), 'sales_order_details'],
    ] as const) {
      const conflicts = await conflictsOf(changesOf({ bill, rows: written }), branch);
      expect(conflicts).toMatchObject([{ table, code: 'SHOP_MISMATCH', field: 'shopId' }]);
    }
  });

  it('for any change of what is never changed', async () => {
    const sale = await sellAndPush();
    const idOf = (name: string) => String(sale.rows.find(({ table }) => table === name)?.values.id);
    const { rows } = await till.pull();
    // Taken from the pull, so that the update below repeats the stored row and differs in the
    // remark only.
    const movement = rows.stock_movements?.find(({ id }) => id === idOf('stock_movements'));
    const deleted = (table: string) => ({ [table]: { created: [], updated: [], deleted: [idOf(table)] } });
    // Deleting the sale along with its flow raises one conflict, for the sale. Alone, the flow is
    // refused with a code of its own.
    const conflicts = await conflictsOf({ ...deleted('sales_orders'), ...deleted('partner_ar_flows') });
    expect(conflicts).toMatchObject([{ operation: 'delete', code: 'DOCUMENT_HARD_DELETE' }]);
    expect(await conflictsOf(deleted('partner_ar_flows'))).toMatchObject([{ code: 'APPEND_ONLY_DELETE' }]);
    expect(await conflictsOf(updated('stock_movements', { ...movement, remark: '改' }))).toMatchObject([
      { operation: 'update', code: 'APPEND_ONLY_UPDATE', serverRecord: { id: movement?.id } },
    ]);
  });

  it('for a return of more than was sold, and for the void of a sale with a live return', async () => {
    // Two pieces are sold, so a return of three is one too many, while the return of one further
    // down passes.
    const sale = await sellAndPush({ quantity: 2, paidAmount: 20 });
    expect(await conflictsOf(changesOf(desk.takeBack(sale, goods, 3)))).toMatchObject([
      { table: 'sales_exchanges', context: { reason: 'sales_exchange_return_qty_exceeded' } },
    ]);
    const back = desk.takeBack(sale, goods, 1);
    await accept(changesOf(back));
    // Voiding the sale would take back both pieces, though one has come back by the return
    // already. The conflict names both bills, so that the till can point to the return.
    expect(await conflictsOf(changesOf(desk.void(sale)))).toMatchObject([
      {
        table: 'sales_orders',
        code: 'CAUSALITY_CONFLICT',
        context: {
          reason: 'sales_void_has_exchange',
          salesBillNo: sale.bill.billNo,
          sourceBillNo: back.bill.billNo,
        },
      },
    ]);
  });

  it('for more money on a bill than it still owes', async () => {
    const sale = await sellAndPush({ quantity: 1, unitPrice: 10 });
    // The sale owes 10, so this is too much by a single cent, the smallest amount by which a
    // payment can go wrong.
    const allocation = desk.allocation(sale, 10.01);
    expect(await conflictsOf(allocation.changes)).toMatchObject([
      { table: 'settlement_allocations', code: 'CAUSALITY_CONFLICT', field: 'paid_amount' },
    ]);
    // Each fits alone, but 7 + 4 = 11 is more than the 10 owed. The server judges the last one
    // first and drops it, and the 7 that remains is covered.
    const [first, second] = [desk.allocation(sale, 7), desk.allocation(sale, 4)];
    const both = [first, second].map(({ changes }) => changes);
    // Puts the rows of both payments into one push, table by table and in their order. The order
    // decides which of the two is refused.
    const rowsOf = (table: string) => both.flatMap((changes) => changes[table]?.created ?? []);
    const changes = {
      receipts: rowsOf('receipts'),
      partner_ar_flows: rowsOf('partner_ar_flows'),
      settlement_allocations: rowsOf('settlement_allocations'),
    };
    expect(await conflictsOf(created(changes))).toMatchObject([{ recordId: second.allocation.id }]);
    // The full 10 still fits, which shows that the refused push has left no part of the 7 on the
    // bill.
    await accept(desk.allocation(sale, 10).changes);
  });

  it('for money that has been taken back', async () => {
    const sale = await sellAndPush({ quantity: 1, unitPrice: 10 });
    const { source, changes, allocation } = desk.allocation(sale, 10);
    // The money goes first without its allocation, so that the receipt can be cancelled before the
    // allocation arrives.
    const { settlement_allocations: _, ...money } = changes;
    await accept(money);
    await accept(changesOf(desk.cancelReceipt(source, customer, 10, false)));
    // The bill still owes 10. What is missing is the money: the receipt has been taken back, so
    // nothing of it is left to allocate.
    expect(await conflictsOf(created({ settlement_allocations: [allocation] }))).toMatchObject([
      {
        table: 'settlement_allocations',
        message: `核销金额超过 ${source} 的可用余额，这笔核销已撤回，收付的钱仍计入往来余额`,
      },
    ]);
  });
});

it('takes a receipt back only with the one sale that it paid', async () => {
  const sale = await sellAndPush({ quantity: 1, unitPrice: 10 });
  const { source, changes } = desk.allocation(sale, 10);
  await accept(changes);
  // Written once and pushed twice: alone, where it is refused, and then with the void of the sale.
  // The refusal leaves nothing behind, so the same rows can be used again.
  const cancellation = desk.cancelReceipt(source, customer, 10);
  const refusal = {
    code: 'CAUSALITY_CONFLICT',
    context: { reason: 'auto_receipt_void_invalid', salesBillNo: sale.bill.billNo, sourceBillNo: source },
  };
  // Sale and receipt are both live. The receipt and its flow are refused separately, each with the
  // same reason, so that neither of them can stay without the other.
  expect(await conflictsOf(changesOf(cancellation))).toMatchObject([
    { table: 'receipts', ...refusal },
    { table: 'partner_ar_flows', ...refusal },
  ]);
  // The rows of a push are all stored before the ledgers are checked, so the check finds the sale
  // void already, though both come together.
  await accept(changesOf(desk.void(sale), cancellation));
});

it('lets the money of a void sale pay another one', async () => {
  const sale = await sellAndPush({ quantity: 1, unitPrice: 10 });
  const { allocation, changes } = desk.allocation(sale, 10);
  await accept(changes);
  // Only the sale is voided, not its receipt. Its 10 are free again and can pay another bill.
  await accept(changesOf(desk.void(sale)));
  const next = await sellAndPush({ quantity: 1, unitPrice: 10 });
  // The same receipt gets a new allocation with an id and a key of its own. Under the old key it
  // would count as a repeat of the first and be skipped.
  const again = {
    ...allocation,
    id: randomUUID(),
    orderBillNo: next.bill.billNo,
    allocationKey: `v3:${randomUUID()}`,
  };
  await accept(created({ settlement_allocations: [again] }));
});

it('keeps a colour that goods have, whoever was first', async () => {
  const [early, late] = [desk.row('colors', { name: '竹青' }), desk.row('colors', { name: '黛蓝' })];
  // A product whose SKUs all have the given colour.
  const inColour = (code: string, colour: SyncRecord) => {
    const { changes } = desk.product(code);
    const skus = changes.product_skus?.created ?? [];
    return { ...changes, ...created({ product_skus: skus.map((sku) => ({ ...sku, colorId: colour.id })) }) };
  };
  const remove = (colour: SyncRecord) => updated('colors', { ...colour, isDeleted: true });
  await accept(created({ colors: [early, late] }));

  // Goods first, deletion second: the other till is refused, told how many SKUs have the colour,
  // and gets the live row back.
  await accept(inColour('C1', early));
  expect(await conflictsOf(remove(early), other)).toMatchObject([
    { message: '该颜色被 1 个SKU使用中，无法删除', serverRecord: { isDeleted: false } },
  ]);

  // Deletion first, goods second: both pushes pass, and the server brings the colour back, since
  // goods with a deleted colour would have lost their reference.
  await accept(remove(late), other);
  await accept(inColour('C2', late));
  const { rows } = await till.pull();
  expect(rows.colors?.findLast(({ id }) => id === late.id)).toMatchObject({ isDeleted: false });
});

it('adjusts an opening balance only on the flows that it was made on', async () => {
  // Both adjustments are made on a customer without flows, one to 100 and the other to 200.
  // Whichever arrives second was made on a balance that has changed.
  const first = desk.adjustOpeningBalance(customer, [], 0, 100);
  const rival = desk.adjustOpeningBalance(customer, [], 0, 200);
  await accept(first.changes);
  expect(await conflictsOf(rival.changes)).toMatchObject([
    {
      table: 'partner_ar_flows',
      code: 'OPENING_BALANCE_STALE',
      context: { openingBalanceAdjustmentId: rival.flowId },
    },
  ]);
  // Names the right flow but starts from 90, while that flow comes to 100. The list is up to date,
  // so the adjustment isn't stale but wrong.
  const wrong = desk.adjustOpeningBalance(customer, [first.flowId], 90, 200);
  expect(await conflictsOf(wrong.changes)).toMatchObject([{ code: 'OPENING_BALANCE_INVALID' }]);
  // The same adjustment with the right start of 100 passes.
  await accept(desk.adjustOpeningBalance(customer, [first.flowId], 100, 200).changes);
});

describe('what another till has done already', () => {
  it('is skipped with all that came of it when it is the void of a sale', async () => {
    const sale = await sellAndPush({ paidAmount: 20 });
    const first = desk.void(sale);
    // The other till voids the same sale without knowing of the first void, so its rows have ids
    // of their own.
    const second = new Desk(other).void(sale);
    // Has nothing to do with the sale and must be stored, though the void in the same push is
    // skipped.
    const newcomer = desk.customer('新客', '13900000003');
    await accept(changesOf(first));
    const answer = await other.push({ ...changesOf(second), ...created({ customers: [newcomer] }) });
    // The answer names the head that counts and the one that was skipped, so that the till can
    // replace its own void by the server's.
    expect(answer).toEqual({
      success: true,
      idempotentReplays: [
        {
          reason: 'duplicate_terminal_cancel',
          table: 'sales_orders',
          entityKey: { field: 'bill_no', value: sale.bill.billNo },
          canonicalRecordId: headerOf(first)?.id,
          skippedRecordId: headerOf(second)?.id,
        },
      ],
    });
    const { rows } = await till.pull();
    // One row comes from the sale and one from its first void. A third would mean that the second
    // void had booked goods or money again.
    const of = (table: string) => rows[table]?.filter(({ referenceNo }) => referenceNo === sale.bill.billNo);
    expect(of('stock_movements')).toHaveLength(2);
    expect(of('receipts')).toHaveLength(2);
    expect(rows.customers?.some(({ id }) => id === newcomer.id)).toBe(true);
  });

  it('is skipped when it is an allocation, and kept for later when its bill is missing', async () => {
    const sale = await sellAndPush({ quantity: 1, unitPrice: 10 });
    const { changes, allocation } = desk.allocation(sale, 4);
    await accept(changes);
    // Only the id is new. The unchanged allocation key shows that it is the same allocation.
    const again = { ...allocation, id: randomUUID() };
    expect((await other.push(created({ settlement_allocations: [again] }))).idempotentReplays).toMatchObject([
      {
        reason: 'duplicate_settlement_allocation',
        canonicalRecordId: allocation.id,
        skippedRecordId: again.id,
      },
    ]);
    // The sale is written but never pushed, so the allocation names a bill that the server doesn't
    // know.
    const lost = desk.allocation(desk.sell(customer, goods), 4);
    const { idempotentReplays: [replay] = [] } = await till.push(lost.changes);
    expect(replay).toMatchObject({
      reason: 'missing_settlement_anchor',
      skippedRecordId: lost.allocation.id,
    });
    // `toMatchObject` lets further fields pass, so their absence needs a check of its own. No
    // stored allocation stands in for the skipped one here.
    expect(replay).not.toHaveProperty('canonicalRecordId');
  });
});

it('voids a long document about as quickly as it took it in', async () => {
  // With the first line this makes 1000 lines, enough for a void that searches all lines again for
  // each line to take far longer.
  const sale = desk.sell(customer, goods, { alsoSold: Array(999).fill(goods) });
  const timeOf = async (document: Written) => {
    const started = performance.now();
    await accept(changesOf(document));
    return performance.now() - started;
  };
  const taken = await timeOf(sale);
  // Measured against the intake of the same document and not in seconds, so that a slow machine
  // slows both sides. The factor of 10 leaves room for chance.
  expect(await timeOf(desk.void(sale))).toBeLessThan(10 * taken);
});
