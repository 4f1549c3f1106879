/*
 * Drives the services for pictures, analytics, document recognition, name suggestions and new
 * arrivals through a session opened with a stored login. Server answers are given by procedure
 * name, and `sent` shows what was asked under that name. Uploads also go to a small local HTTP
 * server, because they leave the usual client. The tests look at the shaped result as well as at
 * what was or wasn't sent.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { AnalyticsQuestion } from '@marwinto/shared/bridge';
import { ID, mediaAsset } from '@marwinto/shared/server-api/testing';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { type Answers, answered, loginData, openSession } from '../session/testing/signed-in.ts';
import { askAnalyticsInSession } from './analytics.ts';
import { arrivalDetailInSession, peerArrivalFeedInSession, saveArrivalInSession } from './arrivals.ts';
import { signImagesInSession, uploadImageInSession } from './media.ts';
import { suggestProductNamesInSession } from './name-suggestions.ts';
import { type LeftOutRow, type PurchaseTableRow, recognizeDocumentInSession } from './recognition.ts';

/**
 * The session itself serves as the host of the services. The user is a super administrator unless
 * a test passes false, which the analytics test needs for its refusal.
 */
function open(answers: Answers, isOwner = true) {
  const user = { ...loginData.user, isSuperAdmin: isOwner };
  const opened = openSession(answers, { stored: { ...loginData, user, catalogVerified: true } });
  return { ...opened, host: opened.session };
}

describe('pictures', () => {
  // Emptied by `splice(0)` after each test, so a server is closed once, also when the test that
  // opened it has failed.
  const closing: (() => unknown)[] = [];
  afterEach(() => {
    for (const close of closing.splice(0)) close();
  });

  it('go to their store without anything of the login', async () => {
    const received: { body: string; headers: object }[] = [];
    // Read by the handler at each request, so the test can turn the same store from accepting to
    // failing further down.
    let status = 200;
    const store = createServer(async (request, response) => {
      let body = '';
      for await (const chunk of request) body += chunk;
      received.push({ body, headers: request.headers });
      response.writeHead(status).end();
    });
    // Port 0 lets the system pick a free one. It is known only once the server listens, so the
    // address below must not be read before this resolves.
    await new Promise<void>((resolve) => store.listen(0, '127.0.0.1', resolve));
    closing.push(() => store.close());
    const url = `http://127.0.0.1:${(store.address() as AddressInfo).port}/a`;
    const { host, sent } = open({
      'media.createUploadSession': answered({
        asset: mediaAsset,
        upload: { method: 'PUT', url, headers: { 'content-type': 'image/png', 'x-signed': '1' } },
      }),
      'media.completeUpload': answered({ asset: mediaAsset }),
    });
    // The character takes three bytes in UTF-8 and four characters in base64. The expected size of
    // 3 thus shows that the decoded bytes are counted, and the store must receive the character
    // itself.
    const image = {
      scope: 'product',
      fileName: 'a.png',
      contentType: 'image/png',
      bytes: Buffer.from('图').toString('base64'),
    } as const;
    expect(await uploadImageInSession(host, image)).toEqual(mediaAsset);
    expect(sent('media.createUploadSession')).toMatchObject([{ data: { sizeBytes: 3 } }]);
    expect(received).toMatchObject([{ body: '图', headers: { 'x-signed': '1' } }]);
    // The signed header must arrive, but the token of the login must not, as the store is another
    // host than the server.
    expect(received[0]?.headers).not.toHaveProperty('authorization');

    // After the store fails, the upload must not be reported as complete. The count stays at 1
    // from the first upload, and bytes that aren't base64 don't raise it either.
    status = 500;
    await expect(uploadImageInSession(host, image)).rejects.toThrow('上传图片失败');
    await expect(uploadImageInSession(host, { ...image, bytes: '?' })).rejects.toThrow();
    expect(sent('media.completeUpload')).toHaveLength(1);
  });

  it('are signed once for a user in a shop', async () => {
    const { host, session, sent } = open({ 'media.getAccessUrlsBatch': answered({ assets: [mediaAsset] }) });
    await signImagesInSession(host, [mediaAsset.id]);
    expect(await signImagesInSession(host, [mediaAsset.id])).toEqual([mediaAsset]);
    expect(sent('media.getAccessUrlsBatch')).toHaveLength(1);
    // Switches to the shop that is already open. Even that starts a new session generation for the
    // cache, so the same picture is signed a second time.
    await session.switchShop(loginData.user.shopId);
    await signImagesInSession(host, [mediaAsset.id]);
    expect(sent('media.getAccessUrlsBatch')).toHaveLength(2);
    await expect(signImagesInSession(host, ['x'])).rejects.toMatchObject({ name: 'ZodError' });
  });
});

describe('a question about the business', () => {
  const { id: userId, tenantId, shopId } = loginData.user;
  // Carries the user, tenant and shop that the conversation belongs to, which the service compares
  // with the session before it asks.
  const question: AnalyticsQuestion = {
    conversationId: ID,
    messages: [{ role: 'user', turn: { type: 'user_text_turn', text: '今天卖了多少' } }],
    owner: { userId, tenantId, shopId },
  };

  it('is asked by the owner of the conversation', async () => {
    const { host, request } = open({});
    request.mockResolvedValue([{ type: 'done' }]);
    expect(await askAnalyticsInSession(host, question)).toEqual([{ type: 'done' }]);
    const { conversationId, messages } = question;
    // The owner serves only for the comparison: the body holds the conversation, its messages and
    // a target, while token and shop travel as separate arguments.
    expect(request.mock.calls).toMatchObject([
      [
        { url: '/api/v2/streams/ai.chat', data: { conversationId, messages, target: 'analytics' } },
        loginData.token,
        shopId,
      ],
    ]);
    // A string pattern replaces just the first match, so the id keeps its length but names another
    // shop.
    const elsewhere = { ...question, owner: { ...question.owner, shopId: ID.replace('0', '1') } };
    await expect(askAnalyticsInSession(host, elsewhere)).rejects.toThrow('经营分析会话已切换');
    await expect(askAnalyticsInSession(open({}, false).host, question)).rejects.toThrow(
      '经营分析仅限超级管理员',
    );
    // The one call is the answered question; the one with the other shop was refused before it was
    // sent.
    expect(request).toHaveBeenCalledOnce();
  });
});

describe('a photographed document', () => {
  const image = 'data:image/png;base64,AAAA';
  // A row in which all goes well. The cases below spread it and change only the fields that matter
  // to them.
  const recognized = {
    rawName: '连衣裙',
    rawQuantityText: '2件',
    rawQuantity: 2,
    rawUnit: '件',
    unitPrice: 9,
    quantity: 2,
    matchedProductBusinessId: 'p',
    matchConfidence: 'exact',
    candidateBusinessIds: ['p'],
    unitConversionStatus: 'exact',
    quantityDenomination: 'base',
    inferredNewProductMeasureUnit: null,
  };
  const metadata = { source: 'qwen', duration: 1, catalogSize: 1, strategy: 'single_pass' };
  // Index 2 leaves room for a left-out row before it and one after it, which the test of the order
  // needs.
  const row: PurchaseTableRow = {
    sourceRowIndex: 2,
    productIdentifier: 'A12',
    quantity: 5,
    rawQuantity: 5,
    rawQuantityText: '5',
    rawUnit: null,
    rawPriceUnit: null,
    unitPrice: 3,
  };
  // Replaces the real table parser, so the tests choose its rows and errors directly. `success`
  // follows from `items` alone: with only left-out rows it is false.
  const parserOf = (items: PurchaseTableRow[], errors: string[] = [], leftOut: LeftOutRow[] = []) => ({
    parsePurchaseOcrTable: () => ({ success: items.length > 0, items, leftOut, logs: { errors } }),
    getSuspectedReturnIssueMessage: ({ quantity }: PurchaseTableRow) => (quantity < 0 ? '退货？' : undefined),
  });

  it('of a sale names the products that the server has found', async () => {
    // In turn: a clean match, a unit that can't be converted, a quantity counted in another
    // denomination, a quantity of zero, and an ambiguous match.
    const items = [
      recognized,
      { ...recognized, rawQuantity: null, unitConversionStatus: 'incompatible' },
      { ...recognized, rawQuantity: null, quantityDenomination: 'screen' },
      { ...recognized, rawQuantity: null, quantity: 0 },
      { ...recognized, matchConfidence: 'ambiguous', candidateBusinessIds: ['q', 'p'] },
    ];
    const { host, sent } = open({ 'ocr.recognizeSalesOrder': answered({ items, metadata }) });
    const rows = await recognizeDocumentInSession(host, { scene: 'sales', image }, parserOf([]));
    // An incompatible unit keeps the quantity 2 but loses unit and price, while the `screen`
    // denomination loses the quantity and keeps the unit. Zero becomes null, so it isn't taken for
    // a real amount. The ambiguous row names no product, though the server gave `p`, and offers
    // both candidates once.
    expect(rows).toMatchObject([
      {
        label: '连衣裙',
        code: '',
        productId: 'p',
        quantity: 2,
        unit: '件',
        matchedBasePrice: 9,
        price: null,
      },
      { quantity: 2, unit: null, matchedBasePrice: null },
      { quantity: null, unit: '件', matchedBasePrice: null },
      { quantity: null },
      { productId: null, candidateIds: ['p', 'q'] },
    ]);
    // Recognition gets 90 seconds.
    expect(sent('ocr.recognizeSalesOrder')).toMatchObject([{ timeoutMs: 90_000 }]);
  });

  it('of a purchase is read here', async () => {
    const table = { rows: 1, cols: 1, cells: [], metadata: { source: 'x', confidence: 1 } };
    const { host } = open({ 'ocr.recognizePurchaseTable': answered(table) });
    const recognize = (...parser: Parameters<typeof parserOf>) =>
      recognizeDocumentInSession(host, { scene: 'purchase', image }, parserOf(...parser));
    // Spread into one row with an invalid quantity and one with a negative quantity, to show when
    // the mismatch is passed on.
    const doubtful = { ...row, hasAmountMismatch: true } as const;
    const rows = await recognize([
      row,
      { ...doubtful, dataIssueType: 'invalid_quantity' },
      { ...row, dataIssueType: 'invalid_price', unitPrice: undefined },
      { ...doubtful, quantity: -1 },
    ]);
    // An invalid quantity becomes null while its text '5' stays for the user to see; an invalid
    // price leaves the quantity 5 alone. The quantity of -1 brings the question whether it is a
    // return and keeps its mismatch.
    expect(rows).toMatchObject([
      { label: 'A12', code: 'A12', productId: null, quantity: 5, price: 3 },
      { quantity: null, rawQuantity: '5' },
      { quantity: 5, price: null },
      { suspectedReturnWarning: '退货？', hasAmountMismatch: true },
    ]);
    // `toMatchObject` ignores extra properties, so the absence needs a check of its own. Without a
    // valid quantity there is no amount to compare.
    expect(rows[1]).not.toHaveProperty('hasAmountMismatch');
    // The parser's errors are joined into one message; without any, a general one says that no
    // purchase lines were found.
    await expect(recognize([], ['无法识别表头', '缺少数量'])).rejects.toThrow('无法识别表头；缺少数量');
    await expect(recognize([])).rejects.toThrow('没有识别到进货明细');

    // The left-out rows are passed as 3 and 1, the readable one is 2. The result follows the order
    // on paper: the returned row 1, then A12, then the unreadable row 3 with null for quantity and
    // price.
    const back = { sourceRowIndex: 1, productIdentifier: 'B3', reason: 'returned' } as const;
    expect(
      await recognize([row], [], [{ ...back, sourceRowIndex: 3, reason: 'unreadable' }, back]),
    ).toMatchObject([
      { code: 'B3', isReturned: true },
      { code: 'A12' },
      { code: 'B3', quantity: null, price: null },
    ]);
    // The parser reports no success here, yet a single left-out row is enough to get a result
    // instead of the error above.
    expect(await recognize([], [], [back])).toHaveLength(1);
  });

  it('that takes too long is not blamed on the line', async () => {
    // The error's own message must survive. Were it treated as a lost connection, the guard would
    // replace it with the offline text.
    const late = () => Promise.reject(new DOMException('请求超时，请稍后重试', 'TimeoutError'));
    const { host } = open({ 'ocr.recognizeSalesOrder': late });
    const answer = recognizeDocumentInSession(host, { scene: 'sales', image }, parserOf([]));
    await expect(answer).rejects.toThrow('请求超时，请稍后重试');
  });

  it('is a picture', async () => {
    const { host, v2Request } = open({});
    // Has the same payload as the PNG above, so only the media type can be the reason for the
    // refusal, which comes before anything is sent.
    const animation = { scene: 'sales', image: 'data:image/gif;base64,AAAA' } as const;
    await expect(recognizeDocumentInSession(host, animation, parserOf([]))).rejects.toMatchObject({
      name: 'ZodError',
    });
    expect(v2Request).not.toHaveBeenCalled();
  });
});

it('suggests names that are not taken', async () => {
  const { host, sent } = open({
    'ai.suggestProductNames': answered({ candidates: ['碎花裙', 'A12', '长裙'] }),
  });
  // `A12` is dropped because it is the code the suggestion was asked for. The existing `B1` goes
  // along in the request.
  expect(await suggestProductNamesInSession(host, 'A12', ['B1'])).toEqual(['碎花裙', '长裙']);
  expect(sent('ai.suggestProductNames')).toMatchObject([
    { data: { productCode: 'A12', existingProducts: ['B1'] } },
  ]);
});

describe('new arrivals', () => {
  const post = {
    id: ID,
    tenantId: ID,
    shopId: ID,
    createdBy: ID,
    title: '新款',
    mediaAssets: [],
    status: 'published',
    publishedAt: '2026-01-01',
    createdAt: '2026-01-01',
    shopName: '岚家',
    contact: {},
    viewCount: 3,
  };

  it('are read in pages of twenty', async () => {
    const { host, sent } = open({ 'newArrivals.getFeed': answered({ items: [], nextCursor: null }) });
    // A limit of 50 is accepted but sent as 20, and as text, since it travels in the query. Above
    // 100 the input itself is refused, as the 101 below shows.
    await peerArrivalFeedInSession(host, { limit: 50, daysAgo: 7 });
    expect(sent('newArrivals.getFeed')).toMatchObject([{ params: { limit: '20', daysAgo: '7' } }]);
    await expect(peerArrivalFeedInSession(host, { limit: 101 })).rejects.toMatchObject({ name: 'ZodError' });
  });

  it('are shown, also when their reader cannot be counted', async () => {
    // Counts one view more than the post's own 3, so the result tells which of the two numbers was
    // used.
    const counted = vi.fn(() => answered({ viewCount: 4 }));
    const { host, server } = open({
      'newArrivals.getById': answered(post),
      'newArrivals.recordView': counted,
    });
    expect(await arrivalDetailInSession(host, ID)).toMatchObject({ viewCount: 4 });
    // Replaces the answer within the same session. The count then fails, but the post is still
    // shown, with the 3 it came with.
    server['newArrivals.recordView'] = { status: 500 };
    expect(await arrivalDetailInSession(host, ID)).toMatchObject({ viewCount: 3 });
  });

  it('are posted and changed', async () => {
    const { host, sent } = open({
      'newArrivals.createPost': answered(post),
      'newArrivals.updatePost': answered(post),
    });
    const body = { title: ' 新款 ', mediaAssetIds: [ID] };
    // Without an id the post is created, with one it is updated. The spaces around the title are
    // trimmed before it is sent.
    await saveArrivalInSession(host, { body });
    await saveArrivalInSession(host, { id: ID, body });
    expect(sent('newArrivals.createPost')).toMatchObject([{ data: { title: '新款' } }]);
    expect(sent('newArrivals.updatePost')).toMatchObject([{ data: { id: ID } }]);
    // The limit counts entries: four are refused even though they repeat one id.
    const four = { ...body, mediaAssetIds: [ID, ID, ID, ID] };
    await expect(saveArrivalInSession(host, { body: four })).rejects.toThrow('最多只能上传3张图片');
  });
});
