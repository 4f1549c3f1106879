import type { AdminProductRecord } from '@marwinto/shared/bridge';
import type { MediaReference } from '@marwinto/shared/server-api';
import {
  createProductEditDraft,
  knownSupplierPrice,
  type ProductFormDraft,
  typedSupplierPrice,
} from './product-draft.ts';
import { type SkuDraftRow, type SkuDraftRows, skuPairKey } from './sku-rows.ts';

/** The form over a product that somebody else has changed. */
export interface FollowedDraft {
  /** The product as it is now, with the user's own changes. */
  readonly draft: ProductFormDraft;
  /** The colleague's changes to be told, such as `零售价 85 → 95`. */
  readonly news: readonly string[];
  /** The user has changed some of that as well. */
  readonly isDisputed: boolean;
}

/** A value that the user reads: as it was, as it is now, and as the form has it. */
interface Change {
  readonly name: string;
  readonly before: string;
  readonly now: string;
  readonly typed: string;
}

const FIELDS = [
  ['code', '款号'],
  ['barcode', '条码'],
  ['retailPrice', '零售价'],
  ['costPrice', '进价'],
] as const;
const SKU_PRICES = [
  ['retailPrice', '零售价'],
  ['costPrice', '进价'],
] as const;

export function followProduct(
  draft: ProductFormDraft,
  before: AdminProductRecord,
  now: AdminProductRecord,
): FollowedDraft {
  const old = createProductEditDraft(before);
  const stored = createProductEditDraft(now);
  const changes = changesBetween(draft, old, stored);
  const followed = follow(draft, old, stored);
  const typedPrice = typedSupplierPrice(draft, before);
  // The price was typed for the supplier who stands beside it.
  const supplierId = typedPrice === undefined ? followed.supplierId : draft.supplierId;
  return {
    draft: {
      ...followed,
      supplierId,
      supplierPrice: typedPrice ?? knownSupplierPrice(now, supplierId),
      baseUnitDirty: followed.baseUnitName !== stored.baseUnitName,
      skus: followRows(draft.skus, old.skus, stored.skus),
    },
    news: changes.map(({ name, before, now }) => `${name} ${before || '未设'} → ${now || '未设'}`),
    isDisputed: changes.some(({ typed, before, now }) => typed !== before && typed !== now),
  };
}

/** Merges two changes of the pictures: added ones stay, whoever added them, and removed ones are gone. */
export function followImages(
  typed: readonly MediaReference[],
  old: readonly MediaReference[],
  stored: readonly MediaReference[],
): readonly MediaReference[] {
  const isIn = (images: readonly MediaReference[], { assetId }: MediaReference): boolean =>
    images.some((image) => image.assetId === assetId);
  return [
    ...stored.filter((image) => isIn(typed, image) || !isIn(old, image)),
    ...typed.filter((image) => !isIn(old, image) && !isIn(stored, image)),
  ];
}

function follow<Fields extends object>(typed: Fields, old: Fields, stored: Fields): Fields {
  const isTyped = ([name, value]: [string, unknown]) => value !== old[name as keyof Fields];
  return { ...stored, ...Object.fromEntries(Object.entries(typed).filter(isTyped)) };
}

/** Also those that the user has added, unless somebody else has just added the same. */
function followRows(typed: SkuDraftRows, old: SkuDraftRows, stored: SkuDraftRows): SkuDraftRows {
  const [typedById, oldById] = [byId(typed), byId(old)];
  const keys = new Set(stored.map(skuPairKey));
  return [
    ...stored.map((row) => {
      const [typedRow, oldRow] = [typedById.get(row.businessId), oldById.get(row.businessId)];
      return typedRow && oldRow ? follow(typedRow, oldRow, row) : row;
    }),
    ...typed.filter((row) => !row.businessId && !keys.has(skuPairKey(row))),
  ];
}

const byId = (rows: SkuDraftRows): ReadonlyMap<string | undefined, SkuDraftRow> =>
  new Map(rows.map((row) => [row.businessId, row]));

function changesBetween(
  draft: ProductFormDraft,
  old: ProductFormDraft,
  stored: ProductFormDraft,
): readonly Change[] {
  const changes: Change[] = FIELDS.map(([field, name]) => ({
    name,
    before: old[field],
    now: stored[field],
    typed: draft[field],
  }));
  if (stored.specMode === 'multi') changes.push(...priceChangesOfSkus(draft, old, stored));
  return changes.filter(({ before, now }) => before !== now);
}

/** A size whose price has gone along with that of the product isn't worth a word of its own. */
function priceChangesOfSkus(
  draft: ProductFormDraft,
  old: ProductFormDraft,
  stored: ProductFormDraft,
): readonly Change[] {
  const [typedById, oldById] = [byId(draft.skus), byId(old.skus)];
  return stored.skus.flatMap((row) => {
    const [typed, before] = [typedById.get(row.businessId), oldById.get(row.businessId)];
    if (!typed || !before) return [];
    return SKU_PRICES.filter(
      ([field]) =>
        typed[field] !== before[field] || before[field] !== old[field] || row[field] !== stored[field],
    ).map(([field, name]) => ({
      name: `${row.colorName}/${row.sizeName} ${name}`,
      before: before[field],
      now: row[field],
      typed: typed[field],
    }));
  });
}
