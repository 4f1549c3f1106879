import coat from '@marwinto/local-server/pictures/coat.svg';
import hoodie from '@marwinto/local-server/pictures/hoodie.svg';
import jeans from '@marwinto/local-server/pictures/jeans.svg';
import scarf from '@marwinto/local-server/pictures/scarf.svg';
import shirt from '@marwinto/local-server/pictures/shirt.svg';
import skirt from '@marwinto/local-server/pictures/skirt.svg';
import tee from '@marwinto/local-server/pictures/tee.svg';
import type {
  AdminProductRecord,
  BarcodeLookup,
  MediaAsset,
  PartnerProductQuote,
  QuickProduct,
} from '@marwinto/shared/bridge';
import { displayUnitPrice } from '@marwinto/shared/units';

interface Style {
  readonly code: string;
  readonly price: number;
  readonly picture: string;
  readonly colours?: string;
  readonly sizes?: string;
  readonly stock: number | readonly number[];
  readonly unit?: string;
  readonly measureUnit?: string;
  readonly pack?: readonly [unitName: string, ratio: number];
}

const STYLES: readonly Style[] = [
  {
    code: '8826 直筒水洗牛仔裤',
    price: 68,
    picture: jeans,
    colours: '深蓝 浅蓝 黑色',
    sizes: '26 27 28',
    stock: 46,
  },
  {
    code: 'K2419 重工钉珠羊毛双面呢中长款大衣',
    price: 568,
    picture: coat,
    colours: '驼色 燕麦 黑色',
    sizes: 'S M',
    stock: 8,
  },
  {
    code: 'M307 加绒连帽卫衣',
    price: 85,
    picture: hoodie,
    colours: '藏青 米白 酒红 黑色',
    sizes: 'M L XL 2XL',
    stock: [18, 24, 9, 30],
  },
  { code: 'T118 纯棉圆领T恤', price: 28, picture: tee, stock: 1260, pack: ['手', 5] },
  { code: 'W66 羊绒围巾', price: 35.5, picture: scarf, stock: 84, unit: '条' },
  {
    code: 'D905 灯芯绒衬衫',
    price: 72,
    picture: shirt,
    colours: '米白 焦糖 墨绿 黑色',
    sizes: 'M L',
    stock: 20,
  },
  { code: 'Q210 高腰A字半身裙', price: 96, picture: skirt, colours: '黑色 咖色', sizes: 'S M', stock: 0 },
  { code: 'B08 全棉斜纹面料', price: 42, picture: tee, stock: 318, measureUnit: 'm' },
  { code: 'Y613 仿貂绒开衫', price: 128, picture: coat, colours: '雾蓝 奶白', sizes: 'M L', stock: 19 },
];

const asset = (index: number): string => `00000000-0000-4000-8000-${String(index).padStart(12, '0')}`;

function record(style: Style, index: number): AdminProductRecord {
  const businessId = style.code.split(' ')[0] ?? '';
  const colours = style.colours?.split(' ') ?? [''];
  const sizes = style.sizes?.split(' ') ?? [''];
  const skus = colours.flatMap((colorName) =>
    sizes.map((sizeName, column) => ({
      businessId: `${businessId}-${colorName}${sizeName}`,
      sku: `${style.code}__${colorName}__${sizeName}`,
      colorName,
      sizeName,
      retailPrice: null,
      costPrice: null,
      stock: typeof style.stock === 'number' ? style.stock : (style.stock[column] ?? 0),
    })),
  );
  return {
    businessId,
    code: style.code,
    specMode: style.colours ? 'multi' : 'single',
    status: 'active',
    retailPrice: style.price,
    costPrice: null,
    isPackPrice: style.pack !== undefined,
    baseUnitName: style.unit ?? null,
    measureUnit: style.measureUnit ?? null,
    categoryId: null,
    images: [{ assetId: asset(index), originalKey: 'k' }],
    barcode: `690000000${String(index).padStart(4, '0')}`,
    description: null,
    packUnitName: style.pack?.[0] ?? null,
    packRatio: style.pack?.[1] ?? null,
    totalStock: skus.reduce((sum, { stock }) => sum + stock, 0),
    skus,
    suppliers: [],
  };
}

export const PRODUCTS: readonly AdminProductRecord[] = STYLES.map(record);

/** The same goods as a user knows them who may not see the archive. */
export const QUICK_PRODUCTS: readonly QuickProduct[] = PRODUCTS.map((product) => ({
  id: product.businessId,
  label: product.code,
  specMode: product.specMode,
  retailPrice: product.retailPrice,
  ...(product.measureUnit && { measureUnit: product.measureUnit }),
  baseUnitName: product.baseUnitName,
}));

export const PICTURES: readonly MediaAsset[] = STYLES.map(({ picture }, index) => ({
  id: asset(index),
  scope: 'product',
  provider: 's3',
  bucket: 'b',
  status: 'ready',
  mimeType: 'image/svg+xml',
  sizeBytes: 1,
  originalKey: 'k',
  originalUrl: picture,
}));

export function findProduct(id: string): AdminProductRecord {
  const product = PRODUCTS.find(({ businessId }) => businessId === id);
  if (!product) throw new Error(`There is no product ${id}`);
  return product;
}

/** The tag on a piece of one colour and size. */
export function tagOf(productId: string, colorName: string, sizeName: string): string {
  const { barcode, skus } = findProduct(productId);
  const place = skus.findIndex((sku) => sku.colorName === colorName && sku.sizeName === sizeName);
  return `${barcode}-${place}`;
}

export function lookUpTag(code: string): BarcodeLookup {
  const [barcode, place] = code.split('-');
  const product = PRODUCTS.find((each) => each.barcode === barcode);
  if (!product) return { kind: 'miss' };
  const sku = place === undefined ? undefined : product.skus[Number(place)];
  return { kind: 'hit', identity: code, product, ...(sku && { skuBusinessId: sku.businessId }) };
}

/** The customer's own price is a factor of the catalogue's. */
export function quoteOf(product: AdminProductRecord, factor = 1): PartnerProductQuote {
  const { packRatio, packUnitName } = product;
  const price = (product.retailPrice ?? 0) * factor;
  const packPrice = packRatio ? displayUnitPrice(price, packRatio) : null;
  const history = factor === 1 ? null : price;
  return {
    productId: product.businessId,
    code: product.code,
    isOffSale: product.status === 'inactive',
    specMode: product.specMode,
    measureUnit: product.measureUnit,
    baseUnitName: product.baseUnitName ?? '件',
    pack: packRatio && packUnitName ? { ratio: packRatio, unitName: packUnitName } : null,
    defaultSellByPack: product.isPackPrice,
    hasCustomerHistory: history !== null,
    skus: product.skus.map((sku) => ({
      skuBusinessId: sku.businessId,
      sku: sku.sku,
      colorId: sku.colorName,
      sizeId: sku.sizeName,
      colorName: sku.colorName,
      sizeName: sku.sizeName,
      stock: sku.stock,
      catalogPiecePrice: product.retailPrice,
      historyPiecePrice: history,
      activePiecePrice: price,
      catalogPackPrice: packRatio ? displayUnitPrice(product.retailPrice ?? 0, packRatio) : null,
      historyPackPrice: history === null ? null : packPrice,
      activePackPrice: packPrice,
    })),
  };
}
