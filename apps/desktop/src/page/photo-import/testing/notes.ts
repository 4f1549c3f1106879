/*
 * Supplies a recognised note and the answers that go with it, so that a scene can import a photo
 * without a server. Short texts are turned into rows by rowOf, and the catalogue joins the goods
 * of the purchases with a pair of trousers made here. NOTE_ANSWERS ties them together: it gives
 * out the rows, then matches their codes against the catalogue by the beginning of the code. The
 * candidates are empty for each row, so a code without a match stays open.
 */
import type { AdminProductRecord, PurchaseImageMatch, RecognizedDocumentRow } from '@marwinto/shared/bridge';
import { GOODS } from '../../purchases/testing/purchases.ts';
import type { Answers } from '../../testing/scene.ts';

/** Written like "M307__连帽卫衣 | 藏青 | L | 20 | 件 | 52"; a quantity that nobody can read keeps its question mark. */
function rowOf(text: string, more: Partial<RecognizedDocumentRow> = {}): RecognizedDocumentRow {
  // An empty or absent colour or size leaves its key out of the row altogether, as with T118,
  // which has a size but no colour.
  const [code = '', color, size, rawQuantity = '', unit, price] = text.split('|').map((part) => part.trim());
  // Only digits and points count as a number: '20' becomes 20, while '24/22' gives null and
  // survives in rawQuantity. The extra fields come last and win, which is how the returned shirt
  // has a null quantity beside the written '3'.
  return {
    label: code,
    code,
    productId: null,
    candidateIds: [],
    ...(color && { color }),
    ...(size && { size }),
    quantity: /^[\d.]+$/.test(rawQuantity) ? Number(rawQuantity) : null,
    price: price ? Number(price) : null,
    unit: unit || null,
    priceUnit: null,
    rawQuantity,
    ...more,
  };
}

/** The photographed note beside this file, with goods that came back on its last line. */
export const NOTE: readonly RecognizedDocumentRow[] = [
  rowOf('M307__连帽卫衣 | 藏青 | L | 20 | 件 | 52'),
  rowOf('M307__连帽卫衣 | 藏青 | XL | 20 | 件 | 52'),
  rowOf('M307__连帽卫衣 | 酒红 | M | 12 | 件 | 52'),
  rowOf('T118__圆领T恤 | | 均码 | 10 | 手 | 82.5'),
  rowOf('F590__阔腿裤 | 咖色 | M | 24 | 条 | 46'),
  rowOf('F590__阔腿裤 | 黑色 | L | 24/22 | 条 | 46'),
  rowOf('Y613__开衫 | 雾蓝 | M | 24 | 件 | 74'),
  rowOf('Y613__开衫 | 奶白 | M | 24 | 件 | 74'),
  rowOf('Q210__半身裙 | 黑色 | M | 24 | 件 | 57'),
  rowOf('Q210__半身裙 | 咖色 | M | 12 | 件 | 57', { hasAmountMismatch: true }),
  rowOf('F596__短外套 | 奶咖 | M | 20 | 件 | 96'),
  rowOf('D905__衬衫 | 焦糖 | L | 15 | 件 | 43'),
  rowOf('D905__衬衫 | 焦糖 | M | 3', { quantity: null, isReturned: true }),
];

/**
 * Carries a warning without being marked as returned, and its quantity is a plain 3, unlike the
 * returned line that ends the note.
 */
export const SUSPECTED: RecognizedDocumentRow = rowOf('D905 | 焦糖 | L | 3 | 件 | 43', {
  suspectedReturnWarning: '款号含退货标记，请确认是否为退货行',
});

const shirt = GOODS.find(({ businessId }) => businessId === 'D905') as AdminProductRecord;
/**
 * Fields that aren't named here are those of the shirt. The names of the sizes are cut after two
 * characters, '咖色M' into '咖色' and 'M', so a colour must have exactly two.
 */
const TROUSERS: AdminProductRecord = {
  ...shirt,
  businessId: 'F590',
  code: 'F590 灯芯绒阔腿裤',
  baseUnitName: '条',
  barcode: null,
  images: [],
  skus: ['咖色M', '咖色L', '黑色M', '黑色L'].map((name) => ({
    businessId: `F590-${name}`,
    sku: `F590__${name}`,
    colorName: name.slice(0, 2),
    sizeName: name.slice(2),
    retailPrice: null,
    costPrice: null,
    stock: 0,
  })),
};
const CATALOGUE = [...GOODS, TROUSERS];
/**
 * 'F590__阔腿裤' begins with the id 'F590' and is matched to it. The first product that fits wins, so
 * an id that begins another one would have to stand after it.
 */
const productIdOf = (code: string) =>
  CATALOGUE.find((product) => code.startsWith(product.businessId))?.businessId ?? null;

/** The application's answers to the note. */
export const NOTE_ANSWERS: Answers = {
  recognizeDocument: async () => NOTE,
  ocrProducts: async (ids) => CATALOGUE.filter(({ businessId }) => ids.includes(businessId)),
  matchPurchaseImage: async ({ rows }): Promise<PurchaseImageMatch> => {
    // Has one entry for each row, in the order of the rows and with null where nothing fits. The
    // products beside it are listed once each, however many rows name them.
    const matches = rows.map(({ code }) => productIdOf(code));
    const products = CATALOGUE.filter(({ businessId }) => matches.includes(businessId));
    return { matches, products, candidates: rows.map(() => []) };
  },
};
