/*
 * Tests the endpoint registry as a whole, then single contracts taken from it by name. The first
 * group guards the registry's names, paths, permissions and server options; the later ones feed
 * records to the input and output schemas and check what is accepted, dropped or filled in. The
 * samples are valid, and cases spread them with one change, so a refusal points to that change.
 */
import { describe, expect, expectTypeOf, it } from 'vitest';
import { ALL_PERMISSIONS } from '../access/permissions.ts';
import { v2BootstrapDataSchema } from './bootstrap.ts';
import { createV2SuccessSchema } from './envelopes.ts';
import {
  API_V2_ENDPOINT_LIST,
  API_V2_ENDPOINTS,
  findV2EndpointContract,
  getV2EndpointContract,
  type V2EndpointInput,
  type V2EndpointNameOf,
  type V2EndpointOutput,
} from './registry.ts';
import { SETTINGS_SECTION_REGISTRY, settingsSectionSchema } from './settings-sections.ts';
import { bootstrap, ID, mediaAsset, newPreorder } from './testing/samples.ts';

const tradeLine = {
  productBusinessId: 'p1',
  productCode: '',
  skuBusinessId: 's1',
  quantity: 1.5,
  unitPrice: 9.9,
  isPackPrice: false,
  packRatio: null,
  packUnitName: '斤',
};
/**
 * The payment matches the line: 1.5 at 9.9 is 14.85 with no discount. `preorder.checkout` reuses
 * this record with a `requestId` added.
 */
const sale = {
  customerId: 'c1',
  discount: 0,
  paidAmount: 14.85,
  paymentMethod: 'balance',
  items: [tradeLine],
};

describe('the registry', () => {
  it('lists each endpoint once, under its own name and path', () => {
    // Compares each key with the name inside its contract; one mismatch puts a false into the
    // list.
    expect(Object.entries(API_V2_ENDPOINTS).map(([name, contract]) => name === contract.name)).not.toContain(
      false,
    );
    // `toEqual` also compares the order, so the list must follow the order of the record.
    expect(Object.values(API_V2_ENDPOINTS)).toEqual(API_V2_ENDPOINT_LIST);
    // Two endpoints on one path would make the set smaller than the list.
    expect(new Set(API_V2_ENDPOINT_LIST.map(({ path }) => path)).size).toBe(API_V2_ENDPOINT_LIST.length);
  });

  it('demands only permissions that a role can hold', () => {
    // An endpoint without a permission adds nothing to the list, as `flatMap` flattens the empty
    // array away.
    const required = API_V2_ENDPOINT_LIST.flatMap(({ permission }) => permission ?? []);
    expect(required.filter((code) => !ALL_PERMISSIONS.includes(code))).toEqual([]);
  });

  it('finds no contract under a name of its prototype', () => {
    expect(findV2EndpointContract('org.listStaff')).toBe(API_V2_ENDPOINTS['org.listStaff']);
    // A plain lookup of "constructor" on an ordinary object finds an inherited function, so a name
    // taken from a request must be checked as the registry's own key.
    expect(['constructor', '__proto__', 'org.', ''].map(findV2EndpointContract)).toEqual(
      Array(4).fill(undefined),
    );
  });

  it('gives the caller of a name its types', () => {
    // These expectations are settled by the type checker and not by running the test. The input
    // type is the one before parsing, so `limit` may still be text here.
    expectTypeOf<V2EndpointInput<'preorder.list'>['limit']>().toEqualTypeOf<string | number | undefined>();
    expectTypeOf<V2EndpointOutput<'preorder.count'>>().toEqualTypeOf<{ count: number }>();
    expectTypeOf(getV2EndpointContract('auth.logout').kind).toEqualTypeOf<'command'>();
    expectTypeOf<'settings.get'>().toExtend<V2EndpointNameOf<'query'>>();
    expectTypeOf<'settings.patch'>().not.toExtend<V2EndpointNameOf<'query'>>();
  });

  it.each([
    ['org.createRole', { idempotency: 'required', transactional: true }],
    ['org.createShop', { idempotency: 'required', transactional: true }],
    ['org.updateRole', { idempotency: 'none', transactional: false }],
    ['preorder.checkout', { idempotency: 'required', permission: 'sales.create' }],
    ['preorder.save', { idempotency: 'optional', transactional: true }],
    ['retail.topUp', { idempotency: 'required', transactional: true }],
    [
      'media.getAccessUrlsBatch',
      { kind: 'query', method: 'POST', path: '/queries/media.getAccessUrlsBatch' },
    ],
    ['auth.sendSmsCode', { auth: 'public', rateLimit: 'sms', timeout: 'default' }],
    [
      'ai.chat',
      { kind: 'stream', path: '/streams/ai.chat', auth: 'session', rateLimit: 'ai', timeout: 'stream' },
    ],
    ['ai.suggestProductNames', { auth: 'session', rateLimit: 'ai', timeout: 'default' }],
    ['settings.patch', { shopScoped: true, idempotency: 'optional', transactional: true }],
  ])('declares %s to the server', (name, members) => {
    // `toMatchObject` compares just the members a row names. Some of them come from the define
    // functions: `ai.chat` declares no rate limit or timeout itself, yet must end up with 'ai' and
    // 'stream'.
    expect(findV2EndpointContract(name)).toMatchObject(members);
  });

  it('lets outdated clients read what they need without the client', () => {
    const exempt = API_V2_ENDPOINT_LIST.filter(({ versionGateExempt }) => versionGateExempt);
    // The full list is spelled out, so exempting another endpoint fails here until it is added on
    // purpose.
    expect(exempt.map(({ name }) => name)).toEqual(['system.appVersionPolicy', 'share.getPublicStatement']);
  });
});

describe('settings sections', () => {
  it('hold one value each, read as the section that it names', () => {
    // The registry's keys and the options of the schema must agree in order as well as in content.
    expect(Object.keys(SETTINGS_SECTION_REGISTRY)).toEqual(settingsSectionSchema.options);
    const { input, output } = getV2EndpointContract('settings.get');
    // The answer holds either one section with its value or the whole settings. The same value
    // under "measure" is refused, so the section name decides which shape is checked.
    const barcode = { section: 'barcode', value: { enabled: true } };
    expect(output.parse(barcode)).toEqual(barcode);
    expect(output.safeParse({ ...barcode, section: 'measure' }).success).toBe(false);
    expect(output.safeParse({ settings: bootstrap.settings }).success).toBe(true);
    expect(input.safeParse({ section: 'other' }).success).toBe(false);
  });

  it('are changed by the patch of their own section', () => {
    const { input } = getV2EndpointContract('settings.patch');
    // A reset is a valid patch for "base-unit" but not for "barcode", which shows that the patch
    // is checked against the section it is sent with.
    const reset = { section: 'base-unit', patch: { reset: true } };
    expect(input.parse(reset)).toEqual(reset);
    expect(input.safeParse({ ...reset, section: 'barcode' }).success).toBe(false);
  });
});

describe('the bootstrap', () => {
  it('completes the settings and the flags', () => {
    // An unknown key is dropped and not refused, so a server may add a member without breaking
    // this client.
    const data = v2BootstrapDataSchema.parse({ ...bootstrap, later: 1 });
    expect(data).not.toHaveProperty('later');
    expect(data.settings?.print.showRepurchaseMark).toBe(true);
    expect(data.session.tenantFeatureFlags).toMatchObject({
      voiceInputEnabled: false,
      aiAssistantEnabled: false,
    });
  });

  it('may come without tenant, shop and settings, but not without the rest', () => {
    // Null and missing differ: `settings: null` passes, but a change to undefined overrides the
    // sample's value and is refused.
    const accepts = (change: object) => v2BootstrapDataSchema.safeParse({ ...bootstrap, ...change }).success;
    expect(accepts({ tenant: null, currentShop: null, settings: null })).toBe(true);
    for (const fault of [
      { capabilities: undefined },
      { appVersionPolicy: undefined },
      { settings: undefined },
    ]) {
      expect(accepts(fault)).toBe(false);
    }
  });
});

describe('contracts refuse before sending, or an answer that breaks them', () => {
  const answer = { asset: mediaAsset };
  const upload = { method: 'PUT', url: 'https://oss.example/1', headers: { 'x-a': '1' } };

  // `as const` keeps the names and sides as literals, which the typed lookup below needs. The rows
  // come largely in pairs, one accepted and one with a single fault. A payment by balance passes
  // for a sale but not for a top-up, and a checkout without its `requestId` fails where the plain
  // sale passes.
  it.each([
    ['preorder.count', 'input', {}, true],
    ['preorder.count', 'input', { shop: 1 }, false],
    ['preorder.get', 'input', { requestId: ID }, true],
    ['preorder.get', 'input', { requestId: '1' }, false],
    ['preorder.save', 'input', newPreorder, true],
    ['preorder.save', 'output', { requestId: ID, more: 1 }, false],
    ['retail.createSale', 'input', sale, true],
    ['retail.createSale', 'input', { ...sale, paymentMethod: 'other' }, false],
    ['preorder.checkout', 'input', { ...sale, requestId: ID }, true],
    ['preorder.checkout', 'input', sale, false],
    ['retail.topUp', 'input', { customerId: 'c1', amount: 100, paymentMethod: 'balance' }, false],
    ['retail.cancelReceipt', 'output', { cancelBillNo: 'RCT-2', billNo: 'RCT-1' }, true],
    ['auth.logout', 'output', { loggedOut: false }, false],
    ['media.createUploadSession', 'output', { ...answer, upload }, true],
    ['media.createUploadSession', 'output', { ...answer, upload: { ...upload, method: 'POST' } }, false],
    ['media.createUploadSession', 'output', { ...answer, upload: { ...upload, url: '/1' } }, false],
    ['newArrivals.recordView', 'output', { viewCount: 1.5 }, false],
    ['wechatMp.getCustomerBinding', 'output', { status: 'none', bindBlocked: false, qrImageUrl: null }, true],
    [
      'wechatMp.getCustomerBinding',
      'output',
      { status: 'blocked', bindBlocked: true, qrImageUrl: null },
      false,
    ],
  ] as const)('%s %s %j: %s', (name, side, record, accepted) => {
    expect(getV2EndpointContract(name)[side].safeParse(record).success).toBe(accepted);
  });

  it('takes a success without data where the data is not looked at', () => {
    const answer = { success: true, meta: { requestId: 'r1', serverTime: 1 } };
    // Wraps the output schema in the success envelope, as the answer here has no `data` at all.
    // `org.updateStaff` takes that, while `auth.logout` must find its confirmation.
    const isTaken = (name: 'org.updateStaff' | 'auth.logout') =>
      createV2SuccessSchema(getV2EndpointContract(name).output).safeParse(answer).success;
    expect([isTaken('org.updateStaff'), isTaken('auth.logout')]).toEqual([true, false]);
  });

  it('recognises a picture that is sent or uploaded', () => {
    const { input, timeout } = getV2EndpointContract('ocr.recognizeSalesOrder');
    // Both ways of sending nothing must give exactly one message, not one for each rule.
    for (const nothing of [{}, { image: '' }]) {
      expect(input.safeParse(nothing).error?.issues.map(({ message }) => message)).toEqual([
        '请提供图片数据或媒体资源ID',
      ]);
    }
    // Sending both the picture and an id is allowed; the contract doesn't make them exclude each
    // other.
    expect(input.safeParse({ image: 'data:image/png;base64,AA==', mediaAssetId: ID }).success).toBe(true);
    expect(timeout).toBe('long');
  });

  it('takes the sale of a preorder without what the client knows itself', () => {
    // Shadows the `sale` request above; this one is an answer. Its snapshot holds just the date
    // and the customer name, and that must be enough.
    const sale = {
      requestId: ID,
      saleId: 's1',
      billNo: 'SO-1',
      totalAmount: 9,
      discount: 0,
      finalAmount: 9,
      pointsRedeemed: 0,
      pointsEarned: 0,
      paidAmount: 9,
      printSnapshot: { billDate: '2026-01-01T00:00:00Z', customerName: '王姐' },
    };
    // Equality with the input shows that parsing drops none of these members and adds no value.
    expect(getV2EndpointContract('preorder.checkout').output.parse(sale)).toEqual(sale);
  });

  it('keeps the print snapshot of a trade whole, and counts missing points as none', () => {
    // The odd `lines` entry stands for content that the schema doesn't describe and must still
    // pass on unchanged.
    const printSnapshot = {
      billDate: '2026-01-01T00:00:00Z',
      customerName: '王姐',
      paymentMethod: 'cash',
      returnAmount: 1,
      outAmount: 2,
      discount: 0,
      lines: [{ any: 1 }],
    };
    const exchange = {
      exchangeId: 'e1',
      billNo: 'EX-1',
      netAmount: 1,
      paidAmount: 1,
      status: 'completed',
      printSnapshot,
    };
    // The three point counts are absent from the answer and come out as 0, so callers can
    // calculate with them directly.
    expect(getV2EndpointContract('retail.createExchange').output.parse(exchange)).toEqual({
      ...exchange,
      pointsRefunded: 0,
      pointsClawedBack: 0,
      pointsEarned: 0,
    });
  });
});
