/*
 * Supplies ready-made valid records for tests of the wire schemas. Each exported record is typed
 * as the input of its schema, so the compiler objects when a schema changes and its sample does
 * not follow. The schemas are imported as types only and are not loaded at run time through these
 * imports. Records build on one another: the shop appears in the login and the bootstrap, and one
 * preorder line serves both preorder samples. Since these are shared objects, a test should spread
 * a copy and not change them in place.
 */
import type { z } from 'zod';
import type { authLoginResponseDataSchema, authShopDtoSchema } from '../accounts.ts';
import type { v2BootstrapDataSchema } from '../bootstrap.ts';
import type { mediaAssetDtoSchema } from '../media.ts';
import type { manualPreorderCreateSchema, preorderDetailSchema } from '../preorders.ts';
import type { customerStatementSnapshotSchema } from '../statements.ts';

/** Valid records of the wire, every optional field of interest set. */

export const ID = '0b8f5f0e-6f5c-4f0e-9a53-1c2d3e4f5a6b';
/**
 * Used for tenants and customers, so that a mix-up with the shop's or user's id shows in a
 * comparison.
 */
export const OTHER_ID = '7d9c1a52-0c1f-4f3a-8a77-aabbccddeeff';

export const shop: z.input<typeof authShopDtoSchema> = {
  id: ID,
  name: '一号店',
  tenantId: OTHER_ID,
  isDefault: true,
  role: { id: ID, name: '店员', permissions: ['sales.create'] },
};

/**
 * The user's shopId equals the id of the one shop in the list, which keeps the record consistent
 * in itself.
 */
export const login: z.input<typeof authLoginResponseDataSchema> = {
  token: 't',
  needsPasswordSetup: false,
  user: {
    id: ID,
    username: 'lan',
    name: '小岚',
    phone: '13800000000',
    isSuperAdmin: false,
    tenantId: OTHER_ID,
    shopId: ID,
    shops: [shop],
  },
};

export const mediaAsset: z.input<typeof mediaAssetDtoSchema> = {
  id: ID,
  scope: 'product',
  provider: 'oss',
  bucket: 'goods',
  status: 'ready',
  mimeType: 'image/webp',
  sizeBytes: 1024,
  width: 800,
  height: 600,
  originalKey: 'a/b.webp',
  thumbnailKey: 'a/b-s.webp',
  originalUrl: 'https://cdn.example/a/b.webp',
  thumbnailUrl: 'https://cdn.example/a/b-s.webp',
};

/**
 * currentShop is the very object listed in shops, and the permissions repeat those of its role.
 * The two revision marks are texts, not numbers.
 */
export const bootstrap: z.input<typeof v2BootstrapDataSchema> = {
  session: {
    state: 'active',
    userLastModified: '5',
    permissionsRevision: '6',
    pendingInvitationsCount: 0,
    tenantFeatureFlags: { voiceInputEnabled: false },
  },
  user: { id: ID, username: 'lan', name: '小岚', phone: '13800000000', isSuperAdmin: false },
  tenant: { id: OTHER_ID, name: '岚家' },
  shops: [shop],
  currentShop: shop,
  permissions: ['sales.create'],
  settings: {
    print: { salesReceiptFooterContact: '电话 123', showCustomerPhone: true },
    barcode: { enabled: true },
    'retail-settlement': { enabled: true, everEnabled: true },
    'retail-points': {
      earnYuan: 1,
      earnPoints: 1,
      redeemPoints: 100,
      redeemYuan: 1,
      maxRedeemPercent: 20,
      enabled: true,
      everEnabled: true,
    },
    'pack-unit': { enabled: false },
    measure: { enabledDimensions: ['weight'] },
    'spec-axis-labels': { color: '颜色', size: '尺码' },
    'base-unit': { defaultUnit: '件', presets: ['件', '双'], isConfigured: true },
    'purchase-pricing': { markupRatePercent: 50, tailDigit: 8, configured: true },
  },
  capabilities: { wechatMp: { available: false, reason: 'db_not_ready' } },
  appVersionPolicy: { minVersion: '1.0.0' },
};

/**
 * The const assertion keeps specMode at the literal type 'multi'; otherwise it would widen to
 * string. It also makes the fields readonly, so variants are made by spreading.
 */
const preorderLine = {
  productBusinessId: 'p1',
  skuBusinessId: 's1',
  productCode: 'A100',
  specMode: 'multi',
  colorName: '红',
  sizeName: 'L',
  specLabel: '红 / L',
  quantity: 2,
  unitPrice: 9.9,
  isPackPrice: false,
  packRatio: null,
  packUnitName: null,
} as const;

/**
 * The figures agree: 2 pieces at 9.9 make 19.8, and the discount of 1 leaves 18.8 paid.
 */
export const newPreorder: z.input<typeof manualPreorderCreateSchema> = {
  requestId: ID,
  customerId: OTHER_ID,
  remark: '周六取',
  settlement: { discount: 1, paidAmount: 18.8, paymentMethod: 'balance' },
  items: [preorderLine],
};

/**
 * The line and the summary both come to 2 × 9.9 = 19.8. Here paidAmount is null, where the new
 * preorder above has a number.
 */
export const preorder: z.input<typeof preorderDetailSchema> = {
  requestId: ID,
  source: 'manual',
  submittedAt: '2026-01-02T03:04:05+08:00',
  detail: {
    status: 'submitted',
    customerId: OTHER_ID,
    customerName: '王姐',
    items: [{ ...preorderLine, amount: 19.8, quantityText: '2 件' }],
    summary: { itemCount: 1, totalQuantity: 2, totalAmount: 19.8 },
  },
  settlement: { discount: 0, paidAmount: null, paymentMethod: 'wechat' },
};

/**
 * The account adds up: -5 + 10 - 0 = 5, and the increase of 10 equals the arDelta of the section
 * and of its single document. Change these together. The document leaves out its description on
 * purpose of the input type, which allows that because the schema has a default.
 */
export const statement: z.input<typeof customerStatementSnapshotSchema> = {
  schemaVersion: 1,
  meta: {
    customerName: '王姐',
    shopName: '一号店',
    periodStart: '2026-01-01',
    periodEnd: '2026-01-31',
    generatedAt: '2026-02-01T00:00:00Z',
    specAxisLabels: { color: '颜色', size: '尺码' },
  },
  balances: { openingBalance: -5, periodIncrease: 10, periodDecrease: 0, closingBalance: 5 },
  sections: [
    {
      eventType: 'sales_order',
      label: '销售',
      count: 1,
      accountIncrease: 10,
      accountDecrease: 0,
      moneyIn: 0,
      moneyOut: 0,
      arDelta: 10,
    },
  ],
  documents: [
    {
      id: 'd1',
      eventType: 'sales_order',
      eventNo: 'SO-1',
      eventDate: '2026-01-05',
      title: '销售单',
      arDelta: 10,
      goodsImpact: { label: '出货', quantity: 1, direction: 'out' },
      lines: [{ productCode: 'A100', quantity: 1, unitPrice: 10, amount: 10, packRatio: null }],
      linkedDocuments: [{ billNo: 'RCT-1', label: '收款' }],
    },
  ],
};
