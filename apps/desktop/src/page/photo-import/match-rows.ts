import type { PurchaseImageInput, PurchaseImageMatch, RecognizedDocumentRow } from '@marwinto/shared/bridge';
import type { PickerProduct } from '../bills/index.ts';
import { doubtOf, type ImportScene, isGoods, nameOf, type OcrImportRow } from './import-row.ts';

export type MatchRules = typeof import('./matching.ts');

/** The rows of a delivery note, as the catalogue is asked for their goods. */
export function toImageInput(
  sources: readonly RecognizedDocumentRow[],
  supplierId: string,
): PurchaseImageInput {
  return {
    supplierId,
    rows: sources.map(({ code, price, quantity, unit = null, priceUnit = null }) => ({
      code,
      unitPrice: price,
      rawQuantity: quantity,
      rawUnit: unit,
      rawPriceUnit: priceUnit,
    })),
  };
}

/** The rows of a delivery note with the products of the catalogue, as a customer's order comes with them. */
export function nameProducts(
  sources: readonly RecognizedDocumentRow[],
  { matches, candidates }: Pick<PurchaseImageMatch, 'matches' | 'candidates'>,
): readonly RecognizedDocumentRow[] {
  return sources.map((source, index) => ({
    ...source,
    productId: matches[index] ?? null,
    candidateIds: candidates[index] ?? [],
  }));
}

/** Makes the rows to review: those that need a look come first, and those that aren't taken over come last. */
export function readRows(
  rules: MatchRules,
  sources: readonly RecognizedDocumentRow[],
  products: readonly PickerProduct[],
  scene: ImportScene,
): readonly OcrImportRow[] {
  const rows = sources.map((source, index) => readRow(rules, source, index + 1, products, scene));
  const rankOf = (row: OcrImportRow): number => {
    if (doubtOf(row, scene)) return 0;
    return isGoods(row) ? 2 : 1;
  };
  return rows.toSorted((a, b) => rankOf(a) - rankOf(b));
}

function readRow(
  rules: MatchRules,
  recognized: RecognizedDocumentRow,
  place: number,
  products: readonly PickerProduct[],
  scene: ImportScene,
): OcrImportRow {
  const find = (id: string | null) => products.find(({ businessId }) => businessId === id);
  const product = find(recognized.productId);
  // Goods that are no longer on sale can't be chosen.
  const candidates = recognized.candidateIds.flatMap((id) => find(id) ?? []);
  const source = { ...recognized, candidateIds: candidates.map(({ businessId }) => businessId) };
  const fitting = fitProduct(rules, source, product, scene);
  const row = { place, source, acknowledged: false, isChecked: false, ...fitting };
  if (product || candidates.length === 0) return row;
  const likely = candidates.map((candidate) => fitSkus(rules, source, candidate));
  return { ...row, proposals: likely.flatMap(({ sku, proposals }) => proposals ?? (sku || [])) };
}

/**
 * The rows with a product for one of them, and the SKU if it was chosen too. The other colours and sizes of a style that
 * the paper calls the same needn't be searched for again.
 */
export function matchRows(
  rules: MatchRules,
  rows: readonly OcrImportRow[],
  place: number,
  product: PickerProduct | undefined,
  scene: ImportScene,
  sku?: string,
): readonly OcrImportRow[] {
  const label = rows.find((row) => row.place === place)?.source.label;
  return rows.map((row) => {
    const { source } = row;
    if (row.place === place) return matchRow(rules, row, product, scene, sku);
    const isSame = product && !row.sku && isGoods(row) && source.label === label;
    return isSame ? { ...row, ...fitProduct(rules, source, product, scene), ...row.typed } : row;
  });
}

/** The amounts are those of the paper in the units of the goods; what it doesn't tell stays as it was typed. */
function matchRow(
  rules: MatchRules,
  row: OcrImportRow,
  product: PickerProduct | undefined,
  scene: ImportScene,
  sku: string | undefined,
): OcrImportRow {
  const { typed = {} } = row;
  const fitting = fitProduct(rules, row.source, product, scene);
  const { quantity = fitting.quantity, price = fitting.price } = typed;
  return {
    ...row,
    ...fitting,
    ...(sku !== undefined && { sku, proposals: undefined }),
    // Without a colour and size the style is still known.
    productId: fitting.productId ?? row.productId,
    quantity: fitting.quantity ?? quantity,
    price: fitting.price ?? price,
  };
}

/** Finds the SKU with the colour and size on the paper, else those that may be meant. A single one is chosen. */
function fitSkus(
  { matchOcrSku, proposeOcrSkus }: MatchRules,
  source: RecognizedDocumentRow,
  product: PickerProduct,
): Pick<OcrImportRow, 'sku' | 'proposals'> {
  const { color, size } = source;
  const skus = product.skus.map((sku) => ({ ...sku, businessId: sku.skuBusinessId }));
  const goods = { ...product, skus };
  const exact = matchOcrSku(goods, color, size, nameOf(source));
  if (exact) return { sku: exact, proposals: undefined };
  const proposals = proposeOcrSkus(goods, color, size);
  const [sku = '', ...others] = proposals;
  return { sku: others.length === 0 ? sku : '', proposals: sku ? proposals : undefined };
}

function fitProduct(
  rules: MatchRules,
  source: RecognizedDocumentRow,
  product: PickerProduct | undefined,
  scene: ImportScene,
): Pick<OcrImportRow, 'productId' | 'sku' | 'proposals' | 'quantity' | 'price' | 'isPriceImplausible'> {
  const { reviewOcrAmounts } = rules;
  const { quantity } = reviewOcrAmounts(source, product, scene);
  // Without a quantity the price is read for one piece, so that the user needn't type it as well.
  const { price, isPriceImplausible } = reviewOcrAmounts(
    { ...source, quantity: source.quantity || 1 },
    product,
    scene,
  );
  return {
    productId: product?.businessId,
    ...(product ? fitSkus(rules, source, product) : { sku: '', proposals: undefined }),
    quantity: quantity === '' ? null : Number(quantity),
    price: price === '' ? null : Number(price),
    isPriceImplausible,
  };
}
