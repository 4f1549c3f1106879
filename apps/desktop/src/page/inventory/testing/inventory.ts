import type {
  AdminProductRecord,
  InventoryCheckListItem,
  InventoryCheckListLine,
  InventoryTransferListItem,
  InventoryTransferListLine,
  SkuMovement,
  StockOverviewProduct,
} from '@marwinto/shared/bridge';
import {
  type BillScene,
  type CartLine,
  type CartLines,
  createCartLine,
  fromAdminProduct,
} from '../../bills/index.ts';
import { findProduct, lookUpTag, PICTURES, PRODUCTS } from '../../bills/testing/goods.ts';
import type { Answers } from '../../testing/scene.ts';

const found = (keyword: string) =>
  PRODUCTS.filter(({ code, barcode }) => code.includes(keyword) || barcode === keyword);

export const STOCK: readonly StockOverviewProduct[] = PRODUCTS.map((product) => ({
  ...product,
  skus: product.skus.map(({ businessId: skuBusinessId, sku, colorName, sizeName, stock }) => ({
    skuBusinessId,
    sku,
    colorName: colorName || '均色',
    sizeName: sizeName || '均码',
    stock,
  })),
}));

const packs = { isPackPrice: false, packRatio: null, packUnitName: null };

const moved = (
  type: string,
  referenceNo: string,
  secondaryLabel: string,
  at: string,
  quantity: number,
): SkuMovement => ({
  ...packs,
  id: referenceNo,
  type,
  referenceType: null,
  referenceNo,
  secondaryLabel,
  operatedAt: new Date(`2026-${at}`).getTime(),
  quantity,
});

const MOVEMENTS = [
  moved('sale', 'SO-20261223-112604-w3d', '客户：温州锦绣阁 王海燕', '12-23T11:26', -2),
  moved('sale_return', 'EX-20261223-101855-v7n', '客户：杭州丽人坊 陈秀兰', '12-23T10:18', 1),
  {
    ...moved('purchase', 'PO-20261220-101840-k2m', '供应商：石狮恒泰制衣 郑国辉', '12-20T10:18', 20),
    isPackPrice: true,
    packRatio: 10,
    packUnitName: '包',
  },
  moved('check_loss', 'CHK-20261215-190210-h5s', '相关方：-', '12-15T19:02', -1),
  moved('transfer_out', 'TRF-20261212-093250-0cq', '相关方：-', '12-12T09:32', -6),
];

const state = { eventType: 'created', cancelled: false, synced: true, canVoid: true, remark: null } as const;

const goods = (code: string, colorName: string, sizeName: string) => ({
  ...packs,
  productCode: code,
  sku: `${code}__${colorName}__${sizeName}`,
  skuBusinessId: `${code}-${colorName}${sizeName}`,
  colorName,
  sizeName,
});

function counted(
  code: string,
  color: string,
  size: string,
  bookQuantity: number,
  actualQuantity: number,
): InventoryCheckListLine {
  const diffQuantity = actualQuantity - bookQuantity;
  return { ...goods(code, color, size), bookQuantity, actualQuantity, diffQuantity, costPrice: 42.5 };
}

function checkOf(
  at: string,
  diffQuantity: number,
  totalQuantity: number,
  diffAmount: number,
  different: Partial<InventoryCheckListItem> = {},
): InventoryCheckListItem {
  return {
    ...state,
    billNo: `CHK-2026${at.replace(/\D/g, '')}`,
    checkDate: new Date(`2026-${at}`).getTime(),
    totalQuantity,
    diffQuantity,
    diffAmount,
    lines: [
      counted('8826', '深蓝', '30', 46, 43),
      counted('8826', '深蓝', '31', 52, 52),
      counted('8826', '深蓝', '32', 40, 40),
      counted('D905', '焦糖', 'M', 9, 10),
      counted('M307', '黑色', 'L', 22, 21),
      counted('M307', '黑色', 'XL', 14, 14),
      counted('W66', '均色', '均码', 34, 34),
    ],
    ...different,
  };
}

export const CHECKS: readonly InventoryCheckListItem[] = [
  checkOf('12-22T08:40', -3, 503, -127.5, { remark: '一楼挂架' }),
  checkOf('12-15T19:02', -1, 236, -52, { synced: false, canVoid: false }),
  checkOf('11-30T20:16', -11, 3128, -486, { remark: '月底盘点' }),
  checkOf('11-30T19:47', -412, 0, -17_510, { cancelled: true, canVoid: false }),
  checkOf('10-31T20:05', 4, 2964, 168, { remark: '月底盘点' }),
];

/** The user's shop. */
export const HERE = { id: 'here', name: '四季青一店' };

const SHOPS = [
  { id: 'yifa', name: '意法二店' },
  { id: 'storage', name: '四季青仓库' },
];

const carried = (code: string, color: string, size: string, quantity: number): InventoryTransferListLine => ({
  ...goods(code, color, size),
  quantity,
});

function transferOf(
  at: string,
  quantity: number,
  shop: number,
  different: Partial<InventoryTransferListItem> = {},
): InventoryTransferListItem {
  const here = { id: HERE.id, name: HERE.name };
  const there = SHOPS[shop] ?? here;
  const [source, target] = quantity < 0 ? [here, there] : [there, here];
  return {
    ...state,
    billNo: `TRF-2026${at.replace(/\D/g, '')}`,
    billDate: new Date(`2026-${at}`).getTime(),
    sourceShopId: source.id,
    sourceShopName: source.name,
    targetShopId: target.id,
    targetShopName: target.name,
    totalQuantity: Math.abs(quantity),
    totalLines: 4,
    lines: [
      carried('M307', '藏青', 'M', 12),
      carried('M307', '藏青', 'L', 12),
      carried('D905', '焦糖', 'M', 10),
      carried('W66', '均色', '均码', 20),
    ],
    ...different,
  };
}

export const TRANSFERS: readonly InventoryTransferListItem[] = [
  transferOf('12-22T10:32', -120, 0, { remark: '二店圣诞备货' }),
  transferOf('12-19T09:05', 240, 1, { canVoid: false }),
  transferOf('11-08T18:20', -75, 1, { cancelled: true, canVoid: false }),
];

export const pageOf =
  <Item>(items: readonly Item[]) =>
  async () => ({ items, hasMore: false, nextOffset: items.length });

export const ANSWERS: Answers = {
  searchProducts: async (keyword) => ({ products: found(keyword) }),
  lookupBarcode: async (code) => lookUpTag(code),
  ocrProducts: async (ids) => PRODUCTS.filter(({ businessId }) => ids.includes(businessId)),
  signImages: async (ids) => PICTURES.filter(({ id }) => ids.includes(id)),
  stockOverview: async (keyword) => STOCK.filter(({ code }) => code.includes(keyword)),
  readSkuMovements: async (skuBusinessId) => ({
    skuBusinessId,
    productCode: findProduct(skuBusinessId.split('-')[0] ?? '').code,
    skuLabel: skuBusinessId.split('-')[1]?.replace(/(..)(.+)/, '$1/$2') ?? '',
    currentStock: 24,
    movements: MOVEMENTS,
  }),
  transferShops: async () => SHOPS,
  listInventoryChecks: pageOf(CHECKS),
  listInventoryTransfers: pageOf(TRANSFERS),
  assessTransfer: async () => ({ kind: 'ready' }),
  createInventoryCheck: async () => ({ billNo: 'CHK-20261223-190210-h5s' }),
  createInventoryTransfer: async () => ({ billNo: 'TRF-20261223-190210-h5s' }),
  voidInventoryCheck: async () => undefined,
  voidInventoryTransfer: async () => undefined,
};

const lineOf = (scene: BillScene, id: string, quantities: Readonly<Record<string, number>>): CartLine => {
  const line = createCartLine(fromAdminProduct(findProduct(id), 'cost'), scene);
  const qtyBySku = Object.fromEntries(
    Object.entries(quantities).map(([spec, quantity]) => [`${id}-${spec}`, quantity]),
  );
  return { ...line, expanded: false, qtyBySku: { ...line.qtyBySku, ...qtyBySku } };
};

export const COUNT: CartLines = [
  lineOf('check', 'Q210', { 黑色M: 3 }),
  { ...lineOf('check', 'M307', { 藏青L: 22, 黑色L: 25 }), expanded: true },
  lineOf('check', 'T118', { '': 1236 }),
  lineOf('check', '8826', { 深蓝26: 44 }),
  lineOf('check', 'W66', {}),
  lineOf('check', 'D905', {}),
  lineOf('check', 'K2419', {}),
];

export const TRANSFER: CartLines = [
  { ...lineOf('transfer', 'M307', { 藏青L: 2, 藏青XL: 1 }), expanded: true },
  lineOf('transfer', 'W66', { '': 2 }),
  lineOf('transfer', 'D905', { 焦糖M: 1, 墨绿M: 1 }),
];

function countedIn(
  colours: readonly string[],
  sizes: readonly string[],
  stock: number,
  style: { readonly businessId: string; readonly code: string },
): CartLine {
  const product = findProduct('M307');
  const skus = colours.flatMap((colorName) =>
    sizes.map((sizeName) => ({
      ...(product.skus[0] as AdminProductRecord['skus'][number]),
      businessId: `${style.businessId}-${colorName}${sizeName}`,
      colorName,
      sizeName,
      stock,
    })),
  );
  return createCartLine(fromAdminProduct({ ...product, ...style, skus }), 'check');
}

/** A shelf of styles, each in 20 colours and sizes. */
export const SHELF: CartLines = Array.from({ length: 250 }, (_, style) =>
  countedIn(['藏青', '米白', '酒红', '黑色', '焦糖'], ['S', 'M', 'L', 'XL'], 6, {
    businessId: `shelf${style}`,
    code: `冬${1000 + style} 加绒连帽卫衣`,
  }),
);

/** A style in more sizes than most, and many of each. */
export const SEVEN_SIZES: CartLines = [
  countedIn(['藏青', '黑色'], ['S', 'M', 'L', 'XL', '2XL', '3XL', '4XL'], 118, {
    businessId: 'M309',
    code: 'M309 加绒连帽卫衣',
  }),
];

/** Five thousand SKUs, each of a product of its own. */
export const BOXES: CartLines = Array.from({ length: 5000 }, (_, box) => {
  const product = findProduct('W66');
  const skus = product.skus.map((sku) => ({ ...sku, businessId: `box${box}-` }));
  const goods = { ...product, businessId: `box${box}`, code: `围${1000 + box} 羊绒围巾`, skus };
  return createCartLine(fromAdminProduct(goods), 'check');
});
