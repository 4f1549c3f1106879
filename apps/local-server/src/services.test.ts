/*
 * Runs the whole local server and speaks to it over HTTP as a till would: pictures, new arrivals,
 * shares, model answers, streams and planned failures. One server and one signed-in till serve all
 * the tests, so rows and settings left by one test are still there for the next. The server reads
 * its clock and its faults through closures over `now` and `plan`. A test that moves the clock
 * leaves it moved, while a test that sets `fault` has to clear it, or the next requests fail too.
 */
import { randomUUID } from 'node:crypto';
import { AiActionStreamParser } from '@marwinto/client-core/server';
import type { NewArrivalPost } from '@marwinto/shared/server-api';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { type Fault, type FaultPlan, faultsBySeed } from './index.ts';
import { changesOf, created, Desk } from './testing/desk.ts';
import { type OpenServer, openServer } from './testing/open-server.ts';
import { RECORDED_ANSWERS } from './testing/recorded-answers.ts';
import type { Till } from './testing/till.ts';

let server: OpenServer;
let till: Till;
let fault: Fault | undefined;
/**
 * Reads `fault` anew at each request, so a test has only to assign that variable. Once a test
 * replaces `plan` itself, `fault` no longer counts.
 */
let plan: FaultPlan = () => fault;
let now = Date.now();

beforeAll(async () => {
  // Takes one recorded answer out, so that a later test can see both a request with an answer and
  // one without.
  const { 'ocr.recognizePurchaseTable': _, ...recorded } = RECORDED_ANSWERS;
  // Both are passed as functions that look the variable up when called. Passing `plan` or `now`
  // directly would fix the server to their first values.
  server = await openServer({ faults: (request) => plan(request), now: () => now, recorded });
  till = await server.signIn();
});

afterAll(() => server.close());

/**
 * A function, because `till` is not set until `beforeAll` has run.
 */
const inShop = () => ({ shopId: till.shopId });

const PNG = Buffer.from('89504e470d0a1a0a', 'hex');

/**
 * Takes a picture through its whole life and tries each wrong step on the way: completing before
 * the bytes are there, sending other content, and writing to the address meant for reading.
 * Returns the id of a picture that is `ready`.
 */
async function uploadPicture(): Promise<string> {
  const bytes = PNG;
  const { asset, upload } = await till.client.command(
    'media.createUploadSession',
    { scope: 'product', fileName: 'a.jpg', contentType: 'image/jpeg', sizeBytes: bytes.length },
    inShop(),
  );
  const tooEarly = till.client.command('media.completeUpload', { id: asset.id }, inShop());
  await expect(tooEarly).rejects.toMatchObject({ code: 'CONFLICT' });
  const { method, headers } = upload;
  // Exactly as long as the real picture, eight bytes, so that the refusal must come from the
  // content and not from the size.
  const disguised = '<svg/>  '.slice(0, bytes.length);
  expect((await fetch(upload.url, { method, headers, body: disguised })).status).toBe(422);
  expect((await fetch(upload.url, { method, headers, body: bytes })).status).toBe(200);
  expect((await fetch(asset.originalUrl, { method, headers, body: bytes })).status).toBe(403);
  const done = await till.client.command('media.completeUpload', { id: asset.id }, inShop());
  expect(done.asset.status).toBe('ready');
  return asset.id;
}

it('keeps pictures for those who have an address, as long as it lasts', async () => {
  const id = await uploadPicture();
  const { assets } = await till.client.query(
    'media.getAccessUrlsBatch',
    { assetIds: [id, randomUUID()] },
    inShop(),
  );
  // Two ids were asked for and one is unknown. It is left out of the answer and does not make the
  // whole batch fail.
  const url = String(assets[0]?.originalUrl);
  expect(assets).toHaveLength(1);
  const answer = await fetch(url);
  // The upload was declared as `image/jpeg`, yet the picture comes back as `image/png`, the type
  // that its bytes show.
  expect([answer.headers.get('content-type'), Buffer.from(await answer.arrayBuffer())]).toEqual([
    'image/png',
    PNG,
  ]);
  // An address holds for its own picture only: with another id put in, it is refused.
  expect((await fetch(url.replace(id, randomUUID()))).status).toBe(403);
  // One hour later the same address is refused. The clock stays ahead for the tests that follow.
  now += 60 * 60 * 1000;
  expect((await fetch(url)).status).toBe(403);
});

it('shows new arrivals to others, and who wrote them can change them', async () => {
  const mediaAssetIds = [await uploadPicture()];
  const clientRequestId = randomUUID();
  // Each call sends the same `clientRequestId`, so the second must give back the first post and
  // not make another.
  const create = () =>
    till.client.command(
      'newArrivals.createPost',
      { title: '冬装', category: '外套', mediaAssetIds, clientRequestId },
      inShop(),
    );
  const post: NewArrivalPost = await create();
  expect((await create()).id).toBe(post.id);

  const phone = '13944444444';
  await till.client.command('auth.sendSmsCode', { phone });
  await till.client.command('auth.registerSms', { phone, code: server.codes.at(-1)?.code ?? '' });
  const peer = await server.signIn('peer', phone);
  const asPeer = { shopId: peer.shopId };
  const feed = () => peer.client.query('newArrivals.getFeed', {}, asPeer);
  expect((await feed()).items).toMatchObject([{ id: post.id, title: '冬装', shopName: '总店' }]);
  await peer.client.command('newArrivals.recordView', { id: post.id }, asPeer);
  // The second view by the same user still leaves the count at 1.
  expect(await peer.client.command('newArrivals.recordView', { id: post.id }, asPeer)).toEqual({
    viewCount: 1,
  });
  // A stranger gets 404 and not 403, although the post is visible in his feed.
  const theft = peer.client.command('newArrivals.deletePost', { id: post.id }, asPeer);
  await expect(theft).rejects.toMatchObject({ status: 404 });

  // The setting works on posts that exist already: the peer's feed becomes empty, while the writer
  // still finds the post among his own.
  await till.client.patchSettings({ section: 'new-arrivals', patch: { visibleToPeers: false } }, inShop());
  expect((await feed()).items).toEqual([]);
  expect((await till.client.query('newArrivals.getMine', {}, inShop())).items).toHaveLength(1);
});

it('shares a ticket and a statement as they were', async () => {
  const desk = new Desk(till);
  // The markup in the name is there to show, further down, that the page escapes it.
  const customer = desk.customer('<b>王芳</b>', '13900000001');
  const { goods, changes } = desk.product('A100');
  await till.push({ ...created({ customers: [customer] }), ...changes });
  const sale = desk.sell(customer, goods, { quantity: 2, unitPrice: 10, paidAmount: 5 });
  await till.push(changesOf(sale));

  const { billNo } = sale.bill;
  const { path } = await till.client.command(
    'share.createDocumentTicket',
    { table: 'sales_orders', billNo },
    inShop(),
  );
  // Eight hours are added before the date is cut from the UTC text, which gives the day in UTC+8.
  // A bill of 20:00 UTC on the 1st belongs to the 2nd.
  const day = new Date(sale.bill.billDate.getTime() + 8 * 60 * 60 * 1000).toISOString().slice(0, 10);
  const statement = await till.client.command(
    'share.createCustomerStatement',
    {
      customerId: String(customer.id),
      shopId: till.shopId,
      periodStart: day,
      periodEnd: day,
      expiresInDays: 1,
    },
    inShop(),
  );
  // The sale is voided only after both shares exist. They must go on showing it: 2 × 10 = 20 owed,
  // 5 paid, 15 left.
  await till.push(changesOf(desk.void(sale)));

  const read = async (url: string) => {
    const answer = await fetch(url);
    return { status: answer.status, text: await answer.text() };
  };
  expect(await read(`${server.address}/${path}`)).toMatchObject({
    status: 200,
    text: expect.stringContaining(billNo),
  });
  const page = await read(statement.shareUrl);
  expect(page.text).toContain('&lt;b&gt;王芳');
  expect(page.text).not.toContain('<b>');
  const { snapshot } = await till.client.query('share.getPublicStatement', { token: statement.token });
  expect(snapshot).toMatchObject({
    balances: { openingBalance: 0, periodIncrease: 20, periodDecrease: 5, closingBalance: 15 },
    documents: [{ eventNo: billNo, lines: [{ quantity: 2, amount: 20 }] }],
  });
  // One day uses up `expiresInDays: 1`, and the page is gone.
  now += 24 * 60 * 60 * 1000;
  expect((await read(statement.shareUrl)).status).toBe(404);
});

it('refuses what needs a model, unless a trial has brought the answer', async () => {
  const image = { image: 'data:image/png;base64,AA==' };
  const purchase = till.client.command('ocr.recognizePurchaseTable', image, inShop());
  await expect(purchase).rejects.toMatchObject({ status: 503, code: 'SERVICE_UNAVAILABLE' });
  const { items } = await till.client.command('ocr.recognizeSalesOrder', image, inShop());
  expect(items).toMatchObject([{ rawName: 'A1001 黑色', quantity: 3 }, { rawName: 'B2002' }]);
});

it('streams a conversation, each piece as soon as it is there', async () => {
  const ask = async (turn: object) => {
    const data = { messages: [{ role: 'user', turn }] };
    const { body } = await till.send('/api/v2/streams/ai.chat', { method: 'POST', data });
    const parser = new AiActionStreamParser();
    const pieces = [];
    for await (const piece of body ?? []) {
      const { events, warnings } = parser.pushChunk(Buffer.from(piece).toString());
      expect(warnings).toEqual([]);
      pieces.push(events);
    }
    // More than two chunks show that the answer was not held back and sent in one piece.
    expect(pieces.length).toBeGreaterThan(2);
    return pieces.flat();
  };
  const question = await ask({ type: 'user_text_turn', text: '什么卖得好？' });
  expect(question.slice(-2)).toMatchObject([
    { action: { cardType: 'decision', interactionMode: 'blocking' } },
    { type: 'done' },
  ]);
  const choice = { cardId: 'period', cardType: 'decision', replyType: 'decision', selectedLabel: '本周' };
  const answer = await ask({ type: 'card_reply_turn', ...choice });
  expect(answer[0]).toEqual({ type: 'text_delta', delta: '本周卖得最好的是外套。' });
});

it.each<[Fault, number | undefined]>([
  [{ kind: 'lose-request' }, undefined],
  [{ kind: 'cut-off' }, undefined],
  [{ kind: 'redirect' }, undefined],
  [{ kind: 'rubbish' }, undefined],
  [{ kind: 'status', status: 502 }, 502],
  [{ kind: 'forget-cursor', of: 'catalogue' }, 410],
  [{ kind: 'forget-cursor', of: 'page' }, 409],
])('lets a pull fail by %j', async (planned, status) => {
  fault = planned;
  const pull = till.pull();
  // Both checks await the same promise, so one request is made. Where no status is planned, the
  // second check accepts any error object.
  await expect(pull).rejects.toThrow();
  await expect(pull).rejects.toMatchObject(status ? { status } : {});
  fault = undefined;
  expect((await till.pull()).pages).toBe(1);
});

it('lets one row be refused in either way', async () => {
  const colour = new Desk(till).row('colors', { name: '红' });
  const refusal = { kind: 'refuse-row', table: 'colors', code: 'PERMISSION_DENIED' } as const;
  fault = { ...refusal, as: 'conflict' };
  // The same row is pushed three times. A refusal comes back either in the list of conflicts or
  // under its table in `errorDetails`, and the till must understand both.
  expect((await till.push(created({ colors: [colour] }))).conflicts).toMatchObject([{ recordId: colour.id }]);
  fault = { ...refusal, as: 'error-detail' };
  expect((await till.push(created({ colors: [colour] }))).errorDetails).toMatchObject({
    colors: { code: 'PERMISSION_DENIED', recordId: colour.id },
  });
  fault = { kind: 'twice' };
  expect(await till.push(created({ colors: [colour] }))).toEqual({ success: true, idempotentReplays: [] });
  fault = undefined;
});

it('keeps each row once for a till that repeats whatever failed on a bad line', async () => {
  const desk = new Desk(till);
  const sizes = Array.from({ length: 40 }, (_, index) => desk.row('sizes', { name: `${index}码` }));
  plan = faultsBySeed(7, 0.5);
  let failures = 0;
  for (const size of sizes) {
    for (let isDone = false; !isDone; ) {
      // Repeats the same row until the server reports success. The rejection handler counts the
      // failure and, as the count is never below zero, returns false, which keeps the loop going.
      isDone = await till.push(created({ sizes: [size] })).then(
        ({ success }) => success === true,
        () => ++failures < 0,
      );
    }
  }
  plan = () => undefined;
  // Without enough failures the check below would prove nothing.
  expect(failures).toBeGreaterThan(10);
  const { rows } = await till.pull();
  // Leaves out the one size that this test did not push. The rest must match in number and order,
  // so a row kept twice or lost would show.
  const names = rows.sizes?.map(({ name }) => name).filter((name) => name !== '均码');
  expect(names).toEqual(sizes.map(({ name }) => name));
});
