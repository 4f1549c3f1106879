import type { RecognizedDocumentRow } from '@marwinto/shared/bridge';
import { safeAdd, safeMultiply } from '@marwinto/shared/money';
import { formatQuantityBreakdown, PACK_UNIT_PRESETS } from '@marwinto/shared/units';
import type { CartSku, PickerProduct } from '../bills/index.ts';
import { quantityText } from '../controls/index.ts';
import type { KnownProduct } from '../workspaces/index.ts';

/** Also matches units such as "箱(12件)". */
const PACK_UNIT = new RegExp(`\\d|${PACK_UNIT_PRESETS.join('|')}`);

/** The kind of document that is photographed: a supplier's delivery note, or a customer's order. */
export type ImportScene = 'purchase' | 'sales';

/** A line of the photographed document, as the user reviews it. */
export interface OcrImportRow {
  /** The number of the line on the paper, from 1 on. */
  readonly place: number;
  readonly source: RecognizedDocumentRow;
  /** True when the user has confirmed that a line which looks like a return was bought. */
  readonly acknowledged: boolean;
  /** The product that fits the words on the paper, though maybe in none of its colours and sizes. */
  readonly productId?: string | undefined;
  /** The id of the chosen SKU, or empty. */
  readonly sku: string;
  /** The SKUs that may be meant, where that isn't certain. The only SKU of a known product is chosen already. */
  readonly proposals?: readonly string[] | undefined;
  /** The quantity in the base unit of the goods. The price is per base unit too. */
  readonly quantity: number | null;
  readonly price: number | null;
  /** True when the price on the paper is far from the usual price of the goods. */
  readonly isPriceImplausible?: boolean;
  /** The values that the user has entered in place of those on the paper. */
  readonly typed?: Partial<Pick<OcrImportRow, 'quantity' | 'price'>> | undefined;
  /** True once the user has had the row in hand. */
  readonly isChecked: boolean;
}

/** Goods that a row can be matched with. */
export interface MatchedGoods {
  readonly product: PickerProduct;
  readonly sku: CartSku;
}

export function isReturnPending({ source, acknowledged }: OcrImportRow): boolean {
  return source.suspectedReturnWarning !== undefined && !acknowledged;
}

/** Whether the row brings goods: what went back doesn't, and neither does a total. */
export function isGoods({ source }: OcrImportRow): boolean {
  return !source.isReturned && source.openTotal === undefined;
}

/** Why somebody has to look at the row; empty when nothing speaks against it. */
export function doubtOf(row: OcrImportRow, scene: ImportScene): string {
  const { source, sku, proposals, quantity, price, isPriceImplausible, isChecked } = row;
  if (!isGoods(row)) return (!isChecked && source.openTotal) || '';
  if (isReturnPending(row)) return source.suspectedReturnWarning ?? '';
  if (!sku) return missingGoodsOf(row);
  if (quantity === null) return source.quantity === null ? '数量看不清' : '单位对不上';
  // On a sale the counter knows the customer's price.
  if (price === null && scene === 'purchase') return '单价看不清';
  if (isChecked) return '';
  if (proposals) return `单上是「${source.color}」`;
  if (source.quantity === null) return '数量看不清';
  if (source.hasAmountMismatch) return '金额对不上';
  return isPriceImplausible ? '单价和平时差太多' : '';
}

function missingGoodsOf({ productId, proposals, source: { candidateIds } }: OcrImportRow): string {
  if (productId) return proposals ? '有几个规格对得上，请选一个' : '颜色尺码对不上';
  if (candidateIds.length > 1) return '有几款商品对得上，请选一款';
  return candidateIds.length === 1 ? '有一款可能对得上，请核对' : '没有匹配的商品';
}

/** Whether the goods can be added as a new product: nothing on file may be meant. */
export function isUnknownProduct(row: OcrImportRow): boolean {
  const { productId, sku, source } = row;
  return !sku && !productId && source.candidateIds.length === 0 && isGoods(row);
}

/** The name of the goods on the paper. */
export function nameOf({ label }: RecognizedDocumentRow): string {
  return label.replaceAll('__', ' ');
}

/** The colour and the size on the paper, without those that stand in the name already. */
export function writtenSpecOf(source: RecognizedDocumentRow): string {
  const words = nameOf(source).split(' ');
  return [source.color, source.size].filter((part) => part && !words.includes(part)).join(' ');
}

/** Collects what the paper tells of goods that aren't on file. Its other rows have their other colours and sizes. */
export function knownProductOf(
  { source }: OcrImportRow,
  rows: readonly OcrImportRow[],
  scene: ImportScene,
): KnownProduct {
  const sources = rows.map((row) => row.source).filter(({ label }) => label === source.label);
  const { price, priceUnit, unit } = source;
  // The price of a pack isn't taken over, because the number of its pieces isn't known yet.
  const isPiecePrice = price !== null && !PACK_UNIT.test(priceUnit ?? unit ?? '');
  return {
    code: nameOf(source),
    colors: distinct(sources.map(({ color }) => color)),
    sizes: distinct(sources.map(({ size }) => size)),
    ...(isPiecePrice && (scene === 'purchase' ? { costPrice: price } : { retailPrice: price })),
  };
}

function distinct(names: readonly (string | null | undefined)[]): readonly string[] {
  return [...new Set(names.flatMap((name) => name || []))];
}

export function writtenQuantityOf({ rawQuantity, quantity, unit }: RecognizedDocumentRow): string {
  const text = rawQuantity || String(quantity ?? '');
  return unit && text && !text.endsWith(unit) ? text + unit : text;
}

export function indexGoods(products: readonly PickerProduct[]): ReadonlyMap<string, MatchedGoods> {
  const goods = new Map<string, MatchedGoods>();
  for (const product of products) {
    for (const sku of product.skus) {
      if (!goods.has(sku.skuBusinessId)) goods.set(sku.skuBusinessId, { product, sku });
    }
  }
  return goods;
}

export function amountOf({ quantity, price }: OcrImportRow): number | null {
  return quantity === null || price === null ? null : safeMultiply(price, quantity);
}

/** Sums up the rows that will be on the bill. */
export function sumImportRows(
  rows: readonly OcrImportRow[],
  goods: ReadonlyMap<string, MatchedGoods>,
): { readonly quantityText: string; readonly amount: number; readonly isComplete: boolean } {
  const matched = rows.filter(({ sku }) => goods.has(sku));
  return {
    isComplete: matched.every(({ price }) => price !== null),
    quantityText: quantityText(
      formatQuantityBreakdown(
        matched.map(({ sku, quantity }) => {
          const { measureUnit, baseUnitName } = goods.get(sku)?.product ?? {};
          return { measureUnit, baseUnitName, quantity: quantity ?? 0 };
        }),
      ),
    ),
    amount: safeAdd(...matched.map((row) => amountOf(row) ?? 0)),
  };
}
