import { type Database, eq, type Model, type RowOf } from '@marwinto/object-store';
import { DEFAULT_SKU_IDENTIFIERS } from '@marwinto/shared/sku';
import { Color, fetchByTenantAndFieldChunks, ProductSku, Size } from '../database/index.ts';
import {
  fetchProductsByBusinessIds,
  loadSkuAttributeNameMaps,
  resolveStoredProductIdentity,
  type SkuAttributeNames,
  skuSpecNamesOf,
} from '../reads/index.ts';

/** The names of a line's goods on the day it was written. Later changes of the catalogue don't reach it. */
export interface DocumentLineSnapshot {
  readonly skuBusinessId: string;
  readonly productBusinessId: string | null | undefined;
  readonly productCode: string;
  readonly sku: string;
  readonly colorName: string;
  readonly sizeName: string;
}

export interface LoadedLineSnapshot extends DocumentLineSnapshot {
  /** Set on goods sold by weight, length or area. */
  readonly measureUnit: string | null;
}

type MaybeText = string | null | undefined;

export interface SnapshotLine {
  readonly skuBusinessId?: MaybeText;
  readonly productBusinessId?: MaybeText;
  readonly productCode?: MaybeText;
  readonly sku?: MaybeText;
  readonly skuCode?: MaybeText;
  readonly colorName?: MaybeText;
  readonly sizeName?: MaybeText;
}

export function buildDocumentLineSnapshotCore(item: SnapshotLine): DocumentLineSnapshot {
  const line = item.skuBusinessId || item.productBusinessId || 'unknown-line';
  return {
    skuBusinessId: required(item.skuBusinessId, 'skuBusinessId', line),
    productBusinessId: item.productBusinessId,
    productCode: required(item.productCode, 'productCode', line),
    sku: required(item.sku || item.skuCode, 'sku', line),
    colorName: item.colorName?.trim() ? item.colorName : DEFAULT_SKU_IDENTIFIERS.COLOR_NAME,
    sizeName: item.sizeName?.trim() ? item.sizeName : DEFAULT_SKU_IDENTIFIERS.SIZE_NAME,
  };
}

export function fetchLatestSkuRecordsByBusinessIds(
  database: Database,
  tenantId: string,
  skuBusinessIds: readonly MaybeText[],
): RowOf<ProductSku>[] {
  return fetchByTenantAndFieldChunks(database, ProductSku, tenantId, 'business_id', skuBusinessIds, [
    eq('is_latest', true),
    eq('is_deleted', false),
  ]);
}

/**
 * The snapshots by SKU. `prepared` are the rows of the same write, for SKUs, colours and sizes that it creates itself.
 * Products must be stored already.
 */
export function loadDocumentLineSnapshotsBySkuBusinessIds(
  database: Database,
  tenantId: string,
  skuBusinessIds: readonly MaybeText[],
  prepared: readonly Model[] = [],
): Map<string, LoadedLineSnapshot> {
  const ids = [...new Set(skuBusinessIds.flatMap((id) => id || []))];
  const skus = findSkus(database, tenantId, ids, prepared);
  const names = findNames(database, tenantId, [...skus.values()], prepared);
  const productIds = Array.from(skus.values(), (sku) => sku.product_business_id);
  const products = new Map(
    fetchProductsByBusinessIds(database, tenantId, productIds).map((product) => [
      product.business_id,
      product,
    ]),
  );

  const snapshotOf = (skuBusinessId: string, sku: RowOf<ProductSku>): LoadedLineSnapshot => {
    const productBusinessId = sku.product_business_id;
    if (!productBusinessId) throw failure(`SKU ${skuBusinessId} is missing productBusinessId`);
    const product = products.get(productBusinessId);
    if (!product) {
      const source = `skuBusinessId ${skuBusinessId} (productBusinessId=${productBusinessId})`;
      throw failure(`Missing product snapshot source for ${source}`);
    }
    const { colorName, sizeName } = skuSpecNamesOf(sku, names);
    return {
      skuBusinessId,
      productBusinessId,
      productCode: required(resolveStoredProductIdentity(product).code, 'productCode', skuBusinessId),
      sku: required(sku.sku, 'sku', skuBusinessId),
      colorName: required(colorName, 'colorName', skuBusinessId),
      sizeName: required(sizeName, 'sizeName', skuBusinessId),
      measureUnit: product.measure_unit,
    };
  };
  return new Map(Array.from(skus, ([id, sku]) => [id, snapshotOf(id, sku)]));
}

function findSkus(
  database: Database,
  tenantId: string,
  ids: readonly string[],
  prepared: readonly Model[],
): Map<string, RowOf<ProductSku>> {
  const preparedById = new Map(
    prepared
      .filter((model) => model instanceof ProductSku)
      .filter((sku) => sku.tenantId === tenantId)
      .map(({ raw }) => [raw.business_id, raw]),
  );
  const others = ids.filter((id) => !preparedById.has(id));
  const stored = fetchLatestSkuRecordsByBusinessIds(database, tenantId, others);
  const storedById = new Map(stored.map((sku) => [sku.business_id, sku]));
  const found = ids.flatMap((id) => {
    const sku = preparedById.get(id) ?? storedById.get(id);
    return sku ? [[id, sku] as const] : [];
  });
  const skus = new Map(found);
  const missing = ids.filter((id) => !skus.has(id));
  if (missing.length > 0) throw failure(`Missing product_skus for skuBusinessIds: ${missing.join(', ')}`);
  return skus;
}

function findNames(
  database: Database,
  tenantId: string,
  skus: readonly RowOf<ProductSku>[],
  prepared: readonly Model[],
): SkuAttributeNames {
  const stored = loadSkuAttributeNameMaps(database, tenantId, skus);
  const namesOf = (models: readonly (Color | Size)[]) =>
    models.filter((model) => model.tenantId === tenantId).map(({ id, name }) => [id, name] as const);
  return {
    colors: new Map([...stored.colors, ...namesOf(prepared.filter((model) => model instanceof Color))]),
    sizes: new Map([...stored.sizes, ...namesOf(prepared.filter((model) => model instanceof Size))]),
  };
}

function required(text: MaybeText, field: string, line: string): string {
  if (text?.trim()) return text;
  throw failure(`Missing ${field} for ${line}`);
}

function failure(reason: string): Error {
  return new Error(`[DocumentLineSnapshotBuilder] ${reason}`);
}
