import type { RecognizedDocumentRow } from '@marwinto/shared/bridge';
import type { PickerProduct } from '../bills/index.ts';
import { doubtOf, type ImportScene, type OcrImportRow } from './import-row.ts';

export type MatchRules = typeof import('./matching.ts');

/** What was recognised, as rows to review: first those that need a look, then those that aren't taken over. */
export function readRows(
  rules: MatchRules,
  sources: readonly RecognizedDocumentRow[],
  productOf: (index: number) => PickerProduct | undefined,
  scene: ImportScene,
): readonly OcrImportRow[] {
  const rows = sources.map((source, index): OcrImportRow => {
    const fitting = fitProduct(rules, source, productOf(index), scene);
    return { place: index + 1, source, acknowledged: false, isChecked: false, ...fitting };
  });
  const rankOf = (row: OcrImportRow): number => {
    if (doubtOf(row, scene)) return 0;
    return row.source.isReturned ? 1 : 2;
  };
  return rows.toSorted((a, b) => rankOf(a) - rankOf(b));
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
    const isSame = product && !row.sku && !source.isReturned && source.label === label;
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
    quantity: fitting.quantity ?? quantity,
    price: fitting.price ?? price,
  };
}

function fitProduct(
  { matchOcrSku, proposeOcrSkus, reviewOcrAmounts }: MatchRules,
  source: RecognizedDocumentRow,
  product: PickerProduct | undefined,
  scene: ImportScene,
): Pick<OcrImportRow, 'productId' | 'sku' | 'proposals' | 'quantity' | 'price'> {
  const skus = product?.skus.map((sku) => ({ ...sku, businessId: sku.skuBusinessId })) ?? [];
  const goods = product && { ...product, skus };
  const sku = matchOcrSku(goods, source.color, source.size);
  const proposals = sku ? [] : proposeOcrSkus(goods, source.color, source.size);
  const { quantity } = reviewOcrAmounts(source, product, scene);
  // Whoever reads the quantity from the photograph needn't type the price as well.
  const { price } = reviewOcrAmounts({ ...source, quantity: source.quantity || 1 }, product, scene);
  return {
    productId: product?.businessId,
    sku: sku || (proposals.length === 1 ? (proposals[0] ?? '') : ''),
    proposals: proposals.length > 0 ? proposals : undefined,
    quantity: quantity === '' ? null : Number(quantity),
    price: price === '' ? null : Number(price),
  };
}
