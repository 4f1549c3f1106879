/*
 * Plays trades from start to end through a till's client against a running server, and checks the
 * answers as well as the rows that a till pulls afterwards. Server, till, desk and goods are set
 * up once and shared, so the tests keep apart by making customers of their own. A test that sets
 * `fault` or changes the shop's settings has to put them back, because the next test meets the
 * same server. The default line costs 100 a piece, so two pieces make the 200 that recurs in the
 * checks.
 */
import { randomBytes, randomUUID } from 'node:crypto';
import type { TradeLine, V2EndpointInput } from '@marwinto/shared/server-api';
import { parseSyncRecord, type SyncRecord } from '@marwinto/shared/sync';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import type { Fault } from '../index.ts';
import { changesOf, created, Desk, type Goods } from '../testing/desk.ts';
import { type OpenServer, openServer } from '../testing/open-server.ts';
import type { Till } from '../testing/till.ts';

let server: OpenServer;
let till: Till;
let desk: Desk;
let goods: Goods;
/**
 * The server asks for this through a callback, so an assignment takes effect while it is running.
 * As long as it is set, later requests can be struck too.
 */
let fault: Fault | undefined;

beforeAll(async () => {
  server = await openServer({ faults: () => fault });
  till = await server.signIn();
  desk = new Desk(till);
  const product = desk.product('A100');
  goods = product.goods;
  await till.push(product.changes);
  const inShop = { shopId: till.shopId };
  await till.client.patchSettings({ section: 'retail-settlement', patch: { enabled: true } }, inShop);
  // Each yuan paid earns a point, so a sale of 200 earns 200. In the other direction 100 points
  // take 1 yuan off, up to 20 percent of a bill.
  const rules = { earnYuan: 1, earnPoints: 1, redeemPoints: 100, redeemYuan: 1, maxRedeemPercent: 20 };
  await till.client.patchSettings({ section: 'retail-points', patch: { ...rules, enabled: true } }, inShop);
});

afterAll(() => server.close());

/**
 * A new key for each call makes each call a trade of its own. Tests about repeated requests pass a
 * fixed key instead.
 */
const options = (idempotencyKey: string = randomUUID()) => ({ shopId: till.shopId, idempotencyKey });

/** A customer with nothing to the name. */
async function newCustomer(): Promise<string> {
  const phone = `137${String(Math.random()).slice(2, 10)}`;
  const customer = desk.customer(`客户${phone}`, phone);
  await till.push(created({ customers: [customer] }));
  return String(customer.id);
}

/** The id of a sale that was paid at once. */
async function newSaleOf(customer: SyncRecord): Promise<string> {
  await till.push(created({ customers: [customer] }));
  const sold = await till.client.command('retail.createSale', sale(String(customer.id)), options());
  return sold.saleId;
}

function line(quantity: number, unitPrice = 100): TradeLine {
  return {
    productBusinessId: goods.productId,
    productCode: goods.code,
    skuBusinessId: goods.skuId,
    quantity,
    unitPrice,
    isPackPrice: false,
    packRatio: null,
    packUnitName: null,
  };
}

type SaleInput = V2EndpointInput<'retail.createSale'>;

/**
 * The changes are spread last and replace whole fields. Whoever changes the items has to set
 * `paidAmount` to match, as 200 fits the default two pieces at 100.
 */
function sale(customerId: string, changes: Partial<SaleInput> = {}): SaleInput {
  return { customerId, discount: 0, paidAmount: 200, paymentMethod: 'cash', items: [line(2)], ...changes };
}

const topUp = (customerId: string, amount: number) =>
  till.client.command('retail.topUp', { customerId, amount, paymentMethod: 'wechat' }, options());

/** The rows that a trade has left, by table. Each must be such that a till can take it. */
async function rowsOf(billNo: string): Promise<Readonly<Record<string, readonly SyncRecord[]>>> {
  const { rows } = await till.pull();
  // A row may carry the trade's number as `billNo` or as `referenceNo`, so either one makes it
  // part of the trade.
  const names = ['billNo', 'referenceNo'];
  const entries = Object.entries(rows).map(([table, records]) => {
    const own = records.filter((record) => names.some((name) => record[name] === billNo));
    for (const record of own) parseSyncRecord(table, record);
    return [table, own] as const;
  });
  // Tables without such rows are left out, so a test can prove with `toBeUndefined` that a trade
  // wrote nothing there.
  return Object.fromEntries(entries.filter(([, own]) => own.length > 0));
}

async function pointsOf(customerId: string): Promise<number> {
  const { rows } = await till.pull();
  // Points are added up from the flows and not read as a balance: 200 granted and 100 taken back
  // give 100.
  const flows = rows.customer_asset_flows?.filter((flow) => flow.customerId === customerId) ?? [];
  return flows
    .filter(({ assetType }) => assetType === 'points')
    .reduce((sum, flow) => sum + Number(flow.delta), 0);
}

describe('a sale through the server', () => {
  it('leaves the rows of a sale, and the points that it earned', async () => {
    const customerId = await newCustomer();
    const result = await till.client.command('retail.createSale', sale(customerId), options());
    expect(result).toMatchObject({
      finalAmount: 200,
      paidAmount: 200,
      pointsEarned: 200,
      status: 'completed',
    });
    const rows = await rowsOf(result.billNo);
    expect(rows.sales_order_details).toMatchObject([
      { sku: goods.code, colorName: '均色', sizeName: '均码' },
    ]);
    expect(rows.sales_orders).toMatchObject([{ id: result.saleId, operatedBy: till.userId, isLatest: true }]);
    expect(rows.sales_order_details).toMatchObject([{ quantity: 2, orderId: result.saleId }]);
    expect(rows.stock_movements).toMatchObject([{ quantity: -2, type: 'sale' }]);
    expect(rows.receipts).toMatchObject([{ amount: 200 }]);
    expect(rows.partner_ar_flows?.map(({ amount }) => amount)).toEqual([200, -200]);
    expect(rows.customer_asset_flows).toMatchObject([{ assetType: 'points', flowType: 'grant', delta: 200 }]);
  });

  it('happens once, however often the answer gets lost', async () => {
    const input = sale(await newCustomer());
    const key = randomUUID();
    // The sale is booked but its answer doesn't arrive. The client therefore sees no status and is
    // told to keep its key, and both later calls are replays, the first one included.
    fault = { kind: 'lose-answer' };
    await expect(till.client.command('retail.createSale', input, options(key))).rejects.toMatchObject({
      status: undefined,
      shouldKeepSubmitKey: true,
    });
    fault = undefined;
    const first = await till.client.commandWithMeta('retail.createSale', input, options(key));
    const second = await till.client.commandWithMeta('retail.createSale', input, options(key));
    expect([first.meta.replayed, second.meta.replayed]).toEqual([true, true]);
    expect(second.data).toEqual(first.data);
    expect((await rowsOf(first.data.billNo)).sales_orders).toHaveLength(1);
    // Same key but another request: 1 piece for 100 instead of 2 for 200. A replay would hand out
    // the wrong sale, so this is a conflict.
    const others = { ...input, paidAmount: 100, items: [line(1)] };
    await expect(till.client.command('retail.createSale', others, options(key))).rejects.toMatchObject({
      code: 'IDEMPOTENCY_CONFLICT',
    });
  });

  it('costs what its lines say, whatever amount came with them', async () => {
    const items = [{ ...line(2), amount: 1 }];
    const { billNo } = await till.client.command(
      'retail.createSale',
      sale(await newCustomer(), { items }),
      options(),
    );
    const rows = await rowsOf(billNo);
    expect([rows.sales_orders, rows.sales_order_details]).toMatchObject([
      [{ totalAmount: 200 }],
      [{ amount: 200 }],
    ]);
  });

  it('is not begun again while it is under way', async () => {
    const input = sale(await newCustomer());
    const key = randomUUID();
    fault = { kind: 'slow', ms: 200 };
    const first = till.client.command('retail.createSale', input, options(key));
    // 50 ms lie well within the 200 ms for which the first request is held up, so the second one
    // meets it unfinished. The fault is lifted before the second is sent, so that one isn't
    // slowed.
    await new Promise((resolve) => setTimeout(resolve, 50));
    fault = undefined;
    await expect(till.client.command('retail.createSale', input, options(key))).rejects.toMatchObject({
      code: 'IDEMPOTENCY_IN_PROGRESS',
    });
    expect(await first).toMatchObject({ finalAmount: 200 });
  });

  it('is refused without enough stored value, and goes through under the same key once it is there', async () => {
    const customerId = await newCustomer();
    const input = sale(customerId, { paymentMethod: 'balance' });
    // Kept across both attempts: a refusal must not use up the key, or the sale could not go
    // through after the top-up.
    const key = randomUUID();
    const pay = () => till.client.command('retail.createSale', input, options(key));
    await expect(pay()).rejects.toMatchObject({ status: 422, code: 'DOMAIN_INSUFFICIENT_BALANCE' });
    await topUp(customerId, 200);
    const { billNo } = await pay();
    const rows = await rowsOf(billNo);
    // The money came in with the top-up, so the sale itself leaves no receipt and no debt. The
    // flows show 200 spent and 200 points earned.
    expect(rows.receipts).toBeUndefined();
    expect(rows.partner_ar_flows).toBeUndefined();
    expect(rows.customer_asset_flows).toMatchObject([
      { assetType: 'stored_value', delta: -200 },
      { delta: 200 },
    ]);
  });

  // The changes are functions because this table is built before `beforeAll` has run, when `goods`
  // is still unset and `line` would fail. In the last case 200 - 100 matches the 100 paid, so the
  // price below zero has to be the reason for the refusal.
  it.each<[string, () => Partial<SaleInput>]>([
    ['nothing', () => ({ items: [] })],
    ['less than nothing', () => ({ items: [line(-2)], paidAmount: -200 })],
    ['more off than it costs', () => ({ discount: 201, paidAmount: 0 })],
    ['a price below zero', () => ({ items: [line(2), line(1, -100)], paidAmount: 100 })],
  ])('of %s is refused', async (_, changes) => {
    const input = sale(await newCustomer(), changes());
    await expect(till.client.command('retail.createSale', input, options())).rejects.toMatchObject({
      status: 422,
      code: 'DOMAIN_RULE_REJECTED',
      message: expect.stringMatching(/\p{Script=Han}/u),
    });
  });

  it('is refused with more points than the customer has', async () => {
    // 100 points are worth 1 yuan, so 199 is the right sum to pay. What is wrong is that a new
    // customer has no points.
    const input = sale(await newCustomer(), { pointsRedeemed: 100, paidAmount: 199 });
    await expect(till.client.command('retail.createSale', input, options())).rejects.toMatchObject({
      code: 'DOMAIN_INSUFFICIENT_POINTS',
      message: '可用积分不足',
    });
  });
});

describe('a void through the server', () => {
  it('gives goods and money back and lets the stored value lapse, once', async () => {
    const customerId = await newCustomer();
    await topUp(customerId, 200);
    const pay = () =>
      till.client.command('retail.createSale', sale(customerId, { paymentMethod: 'balance' }), options());
    const { saleId, billNo } = await pay();
    // `options()` draws a new key each time, so the equal answer of the second call comes from the
    // state of the sale and not from a replay.
    const cancel = () => till.client.command('retail.cancelSale', { saleId, billNo }, options());
    const first = await cancel();
    expect(await cancel()).toEqual(first);
    const rows = await rowsOf(billNo);
    expect(rows.sales_orders?.filter(({ isLatest }) => isLatest)).toMatchObject([
      { id: first.saleId, eventId: first.operationId, status: 'cancelled', sequence: 2 },
    ]);
    expect(rows.sales_order_details?.filter(({ isLatest }) => isLatest)).toHaveLength(1);
    expect(rows.stock_movements?.map(({ quantity }) => quantity)).toEqual([-2, 2]);
    // The two flows are those of the sale: the void adds none. The payment that follows shows that
    // the 200 can nevertheless be spent again.
    expect(rows.customer_asset_flows).toHaveLength(2);
    // The stored value is there again.
    expect((await pay()).finalAmount).toBe(200);
  });

  it('of a top-up is refused when the value is spent', async () => {
    const customerId = await newCustomer();
    const { receiptId, billNo } = await topUp(customerId, 200);
    const cancel = () =>
      till.client.command('retail.cancelReceipt', { receiptId, billNo: `RCT-${billNo}` }, options());
    const spent = await till.client.command(
      'retail.createSale',
      sale(customerId, { paymentMethod: 'balance' }),
      options(),
    );
    await expect(cancel()).rejects.toMatchObject({ code: 'DOMAIN_INSUFFICIENT_BALANCE' });
    // Voiding the sale frees the 200 again, and with that the top-up can be cancelled by the same
    // call that was refused before.
    await till.client.command('retail.cancelSale', { ...spent }, options());
    expect(await cancel()).toMatchObject({ cancelBillNo: `RCT-CAN-${billNo}` });
  });
});

describe('an exchange through the server', () => {
  it('refunds what was paid and takes the points back, and no more than that', async () => {
    const customerId = await newCustomer();
    const sold = await till.client.command('retail.createSale', sale(customerId), options());
    const back = (quantity: number, unitPrice = 100) =>
      till.client.command(
        'retail.createExchange',
        {
          customerId,
          originalOrderId: sold.saleId,
          discount: 0,
          paidAmount: -quantity * unitPrice,
          paymentMethod: 'cash',
          returnItems: [line(quantity, unitPrice)],
          outItems: [],
        },
        options(),
      );
    // Two pieces were sold at 100, so neither a third piece nor a price of 150 may come back. Both
    // refusals leave the sale as it was, and one piece can still be returned.
    await expect(back(3)).rejects.toMatchObject({ status: 422 });
    await expect(back(1, 150)).rejects.toMatchObject({ status: 422 });
    const first = await back(1);
    expect(first).toMatchObject({ netAmount: -100, paidAmount: -100, pointsClawedBack: 100 });
    expect(await pointsOf(customerId)).toBe(100);
    const rows = await rowsOf(first.billNo);
    expect(rows.stock_movements).toMatchObject([{ quantity: 1 }]);
    expect(rows.receipts).toMatchObject([{ amount: -100 }]);

    // The exchange blocks the void of its sale and is named in the refusal. Once it is cancelled
    // itself, the same call succeeds.
    const voidSale = () => till.client.command('retail.cancelSale', { ...sold }, options());
    await expect(voidSale()).rejects.toMatchObject({ message: expect.stringContaining(first.billNo) });
    // The customer's file may be gone by then.
    await till.push({ customers: { created: [], updated: [], deleted: [customerId] } });
    await till.client.command('retail.cancelExchange', { ...first }, options());
    expect(await voidSale()).toMatchObject({ billNo: sold.billNo });
  });
});

it('refunds a sale that was paid later as the till does: not by the way in which the rest was paid', async () => {
  const customer = desk.customer('老李', `136${String(Math.random()).slice(2, 10)}`);
  const sold = desk.sell(customer, goods, { quantity: 1, paidAmount: 4 });
  const opening = sold.rows.find(({ table }) => table === 'sales_orders');
  if (!opening) throw new Error('A sale has a header');
  // Older clients note a receipt with a version of the sale that it has paid.
  const paid = {
    ...opening.values,
    id: randomUUID(),
    sequence: 2,
    event_type: 'modified',
    event_id: randomUUID(),
    prev_event_id: opening.values.event_id ?? null,
    paid_amount: 10,
  };
  // The sale arrives first as it was opened, with 4 paid. Then one push brings the second version
  // with 10 paid and takes `is_latest` from the first, so that the bill doesn't end up with two
  // latest versions.
  await till.push(created({ customers: [customer] }));
  await till.push(changesOf(sold));
  const replaced = [{ table: 'sales_orders', values: { ...opening.values, is_latest: false } }];
  await till.push(changesOf({ bill: sold.bill, rows: [{ table: 'sales_orders', values: paid }], replaced }));
  // The refund names the second version by its id, so the server has to find its way from there to
  // the first one, which decides how money may go back.
  const refund: V2EndpointInput<'retail.createExchange'> = {
    customerId: String(customer.id),
    originalOrderId: paid.id,
    discount: 0,
    paidAmount: -10,
    paymentMethod: 'balance',
    returnItems: [line(1, 10)],
    outItems: [],
  };
  expect(await till.client.command('retail.createExchange', refund, options())).toMatchObject({
    netAmount: -10,
  });
});

it('takes goods back for what the customer owes first, and gives no stored value for what nobody has paid', async () => {
  const customer = desk.customer('老周', `135${String(Math.random()).slice(2, 10)}`);
  const customerId = String(customer.id);
  const paid = await newSaleOf(customer);
  // 2 pieces at 10 with 5 paid leave a debt of 15, the sum that the rest of the test turns on.
  const unpaid = desk.sell(customer, goods, { quantity: 2, unitPrice: 10, paidAmount: 5 });
  await till.push(changesOf(unpaid));
  const openingOf = ({ rows }: typeof unpaid) =>
    String(rows.find(({ table }) => table === 'sales_orders')?.values.id);
  // The piece comes back at the price of its sale: 100 for the paid one, 10 for the other or when
  // no sale is named.
  const giveBack = (paidAmount: number, paymentMethod: 'cash' | 'balance', originalOrderId?: string) =>
    till.client.command(
      'retail.createExchange',
      {
        customerId,
        discount: 0,
        paidAmount,
        paymentMethod,
        outItems: [],
        ...(originalOrderId && { originalOrderId }),
        returnItems: [line(1, originalOrderId === paid ? 100 : 10)],
      },
      options(),
    );
  const refusal = (message: string) => ({ status: 422, message: expect.stringContaining(message) });
  await expect(giveBack(-10, 'balance')).rejects.toMatchObject(refusal('客户还有欠款'));
  await expect(giveBack(-10, 'balance', openingOf(unpaid))).rejects.toMatchObject(refusal('原单尚未付清'));

  const setRetail = (enabled: boolean) =>
    till.client.patchSettings({ section: 'retail-settlement', patch: { enabled } }, { shopId: till.shopId });
  // With retail settlement off, the whole 100 can't be paid out while 15 is owed on another bill.
  // Paying out 85 is accepted, and the remaining 15 is allocated to the open bill.
  await setRetail(false);
  await expect(giveBack(-100, 'cash', paid)).rejects.toMatchObject(refusal('原路退款须全额结清'));
  const { billNo } = await giveBack(-85, 'cash', paid);
  await setRetail(true);
  const { rows } = await till.pull();
  const allocated = rows.settlement_allocations?.filter(({ sourceBillNo }) => sourceBillNo === billNo);
  expect(allocated).toMatchObject([{ orderBillNo: unpaid.bill.billNo, amount: 15 }]);
});

it('adjusts points with a reason', async () => {
  const customerId = await newCustomer();
  const adjust = (delta: number) =>
    till.client.command('retail.adjustPoints', { customerId, delta, remark: '生日' }, options());
  await adjust(50);
  await expect(adjust(-60)).rejects.toMatchObject({ code: 'DOMAIN_INSUFFICIENT_POINTS' });
  expect(await pointsOf(customerId)).toBe(50);
});

it('makes a sale of a preorder, once', async () => {
  const customerId = await newCustomer();
  const requestId = randomUUID();
  const inShop = { shopId: till.shopId };
  const { sku: _, ...item } = line(2);
  const ordered = {
    ...item,
    specMode: 'single',
    specLabel: '默认规格',
    colorName: '',
    sizeName: '',
  } as const;
  const save = (quantity: number) =>
    till.client.command(
      'preorder.save',
      { requestId, customerId, items: [{ ...ordered, quantity }] },
      inShop,
    );
  // Both saves carry the same `requestId`, so the second replaces the first: one preorder, 2
  // pieces, 200.
  await save(1);
  await save(2);
  expect(await till.client.query('preorder.count', {}, inShop)).toEqual({ count: 1 });
  const { detail } = await till.client.query('preorder.get', { requestId }, inShop);
  expect(detail).toMatchObject({ summary: { totalQuantity: 2, totalAmount: 200 }, items: [{ amount: 200 }] });
  const { pickup } = await till.client.command('preorder.pickup', { requestId }, inShop);
  expect(pickup).toEqual({ validSkuBusinessIds: [goods.skuId], skippedLabels: [], removed: false });

  const checkout = () =>
    till.client.command('preorder.checkout', { requestId, ...sale(customerId) }, options());
  // The second checkout has a new key and is refused because the preorder is finished, not because
  // the request is known.
  expect(await checkout()).toMatchObject({ requestId, finalAmount: 200 });
  await expect(checkout()).rejects.toMatchObject({ code: 'PREORDER_ALREADY_FINISHED' });
  expect(await till.client.query('preorder.list', {}, inShop)).toEqual({ list: [], nextCursor: null });
  const all = await till.client.query('preorder.list', { includeCompleted: true }, inShop);
  expect(all.list).toMatchObject([{ requestId, status: 'finish', source: 'manual' }]);

  // Saved one after another, because the list is expected newest first.
  const requestIds = [randomUUID(), randomUUID(), randomUUID()];
  for (const id of requestIds) {
    const preorder = { requestId: id, customerId, items: [{ ...ordered, quantity: 1 }] };
    await till.client.command('preorder.save', preorder, inShop);
  }
  const [oldest, middle, newest] = requestIds;
  const first = await till.client.query('preorder.list', { limit: 2 }, inShop);
  expect(first.list.map((preorder) => preorder.requestId)).toEqual([newest, middle]);
  // The preorder on which the first page ended is cancelled before the next page is read. The
  // cursor has to lead on to the oldest all the same.
  await till.client.command('preorder.cancel', { requestId: String(middle) }, inShop);
  const rest = await till.client.query('preorder.list', { cursor: String(first.nextCursor) }, inShop);
  expect(rest).toMatchObject({ list: [{ requestId: oldest }], nextCursor: null });
  expect(await till.client.query('preorder.count', {}, inShop)).toEqual({ count: 2 });
});

describe('a preorder that was changed since a till has taken it up', () => {
  const spec = { specMode: 'single', specLabel: '默认规格', colorName: '', sizeName: '' } as const;
  // Stands for the form whose user goes on working; a change from elsewhere gets a random id
  // instead.
  const form = randomUUID();
  const inShop = () => ({ shopId: till.shopId });

  /** Saves a preorder twice: another form has changed it since the till has read it. */
  async function changeSince(change: { readonly clientRequestId?: string }) {
    const customerId = await newCustomer();
    const requestId = randomUUID();
    const { sku: _, ...item } = line(1);
    const save = (quantity: number, known: { seenRevision?: string; clientRequestId?: string } = {}) => {
      const items = [{ ...item, ...spec, quantity }];
      return till.client.command('preorder.save', { requestId, customerId, items, ...known }, inShop());
    };
    const read = () => till.client.query('preorder.get', { requestId }, inShop());
    // The revision is read between the two saves, so it is outdated when the function returns.
    await save(1);
    const { revision: seenRevision } = await read();
    await save(2, change);
    const sell = (known: { seenRevision?: string; clientRequestId?: string }) =>
      till.client.command('preorder.checkout', { requestId, ...sale(customerId), ...known }, options());
    // `save` is bound to 3 pieces so that it takes the same argument as `sell`, and the tests can
    // call either by its name.
    return { seenRevision, save: save.bind(null, 3), sell, read };
  }

  it.each(['save', 'sell'] as const)('is refused from whoever has not seen that (%s)', async (work) => {
    const preorder = await changeSince({ clientRequestId: randomUUID() });
    const { seenRevision, read } = preorder;
    await expect(preorder[work]({ seenRevision, clientRequestId: form })).rejects.toMatchObject({
      code: 'CONFLICT',
      message: expect.stringContaining('已在别处修改'),
    });
    // The refused call has changed nothing: still 2 pieces and not sold. With the current revision
    // the same form gets through.
    const { detail, revision } = await read();
    expect(detail).toMatchObject({ status: 'submitted', summary: { totalQuantity: 2 } });
    await preorder[work]({ seenRevision: revision, clientRequestId: form });
  });

  it.each(['save', 'sell'] as const)(
    'is taken from the form that has changed it, and from a till that knows no revisions (%s)',
    async (work) => {
      // The last change came from this very form, so an old revision is no conflict.
      const own = await changeSince({ clientRequestId: form });
      await own[work]({ seenRevision: own.seenRevision, clientRequestId: form });
      // Needs a preorder of its own, since the one above is sold already when `work` is 'sell'. A
      // call without a revision is accepted although the preorder has changed.
      await (await changeSince({ clientRequestId: form }))[work]({});
    },
  );
});

it('gives each receipt a number of its own, also when chance repeats itself', async () => {
  const now = Date.now();
  const draws: number[] = [];
  // A server of its own, because its clock stands still and its 4-byte draws are set by the test.
  // Other sizes stay random.
  const other = await openServer({
    now: () => now,
    randomBytes: (size) => (size === 4 ? Buffer.of(draws.shift() ?? 0, 0, 0, 0) : randomBytes(size)),
  });
  const owner = await other.signIn();
  const { client, shopId } = owner;
  await client.patchSettings({ section: 'retail-settlement', patch: { enabled: true } }, { shopId });
  const customer = new Desk(owner).customer('王芳', '13700000000');
  await owner.push(created({ customers: [customer] }));
  const input = { customerId: String(customer.id), amount: 5, paymentMethod: 'cash' } as const;
  const next = () => client.command('retail.topUp', input, { shopId, idempotencyKey: randomUUID() });
  const first = await next();
  // The first receipt drew 0 from the empty list. Now 0 comes up again three times before 99, and
  // with the clock at rest a new number takes another draw.
  draws.push(0, 0, 0, 99);
  expect((await next()).billNo).not.toBe(first.billNo);
  await other.close();
});
