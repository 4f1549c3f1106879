import { type Database, eq } from '@marwinto/object-store';
import { type MediaReference, mediaReferenceSchema } from '@marwinto/shared/server-api';
import { DEFAULT_BASE_UNIT, isValidPackRatio, resolveProductBaseUnit } from '@marwinto/shared/units';
import { fetchByTenantAndFieldChunks, Product, ProductUnitConversion } from '../database/index.ts';
import { fetchProductsByBusinessIds } from './stock-quantities.ts';

export interface PackConversionSnapshot {
  readonly packRatio: number;
  readonly packUnitName: string;
}

/** The units in which a product is sold, shown and priced. */
export interface ProductPackContext {
  readonly productIsPackPrice: boolean;
  /** A product can come in packs and still be priced by the piece. */
  readonly packRatio: number | null;
  readonly packUnitName: string | null;
  /** Set on goods sold by weight, length or area, which have no packs. */
  readonly measureUnit: string | null;
  /** Present only when the product has a unit name of its own. */
  readonly baseUnitName?: string;
}

export interface BaseUnitDisplayFields {
  readonly baseUnitName?: string;
  readonly showBaseUnitPriceSuffix?: true;
}

type MaybeText = string | null | undefined;

const EMPTY_PACK_CONTEXT: ProductPackContext = {
  productIsPackPrice: false,
  packRatio: null,
  packUnitName: null,
  measureUnit: null,
};

export function fetchPackUnitConversionsBatch(
  database: Database,
  tenantId: string,
  productBusinessIds: readonly MaybeText[],
): Map<string, PackConversionSnapshot> {
  const conversions = fetchByTenantAndFieldChunks(
    database,
    ProductUnitConversion,
    tenantId,
    'product_business_id',
    productBusinessIds,
    [eq('is_deleted', false)],
  );
  // When two devices have given one product a pack each, the newest counts. It is also the one that an edit changes.
  return new Map(
    conversions
      .filter((row) => isValidPackRatio(row.pack_ratio))
      .sort((left, right) => left.last_modified - right.last_modified)
      .map((row) => [
        row.product_business_id,
        { packRatio: row.pack_ratio, packUnitName: row.pack_unit_name },
      ]),
  );
}

/** An entry for every product asked for, deleted and unknown ones included. */
export function fetchProductPackContextsBatch(
  database: Database,
  tenantId: string,
  productBusinessIds: readonly MaybeText[],
): Map<string, ProductPackContext> {
  const ids = [...new Set(productBusinessIds.flatMap((id) => id || []))];
  const conversions = fetchPackUnitConversionsBatch(database, tenantId, ids);
  const products = new Map(
    fetchProductsByBusinessIds(database, tenantId, ids).map((product) => [product.business_id, product]),
  );
  return new Map(ids.map((id) => [id, packContextOf(products.get(id), conversions.get(id))]));
}

export function fetchProductPackContext(
  database: Database,
  tenantId: string,
  productBusinessId: string,
): ProductPackContext {
  const contexts = fetchProductPackContextsBatch(database, tenantId, [productBusinessId]);
  return contexts.get(productBusinessId) ?? EMPTY_PACK_CONTEXT;
}

function packContextOf(
  product: Readonly<Product['raw']> | undefined,
  conversion: PackConversionSnapshot | undefined,
): ProductPackContext {
  const ownUnit = product?.base_unit_name ? { baseUnitName: product.base_unit_name } : {};
  if (product?.measure_unit) {
    return { ...EMPTY_PACK_CONTEXT, measureUnit: product.measure_unit, ...ownUnit };
  }
  return {
    ...EMPTY_PACK_CONTEXT,
    ...conversion,
    productIsPackPrice: product?.is_pack_price ?? false,
    ...ownUnit,
  };
}

/** The products' own units, for lines of the past: those of deleted products still show theirs. */
export function fetchProductBaseUnitsForHistoryBatch(
  database: Database,
  tenantId: string,
  productBusinessIds: readonly MaybeText[],
): Map<string, string | null> {
  const products = fetchByTenantAndFieldChunks(
    database,
    Product,
    tenantId,
    'business_id',
    productBusinessIds,
    [eq('is_latest', true)],
  );
  return new Map(products.map((product) => [product.business_id, product.base_unit_name || null]));
}

/** Empty when the line is counted in the common unit. */
export function baseUnitDisplayFields(baseUnitName: MaybeText, defaultUnit: string): BaseUnitDisplayFields {
  const { unitName, showPriceSuffix } = resolveProductBaseUnit(baseUnitName, { defaultUnit });
  return showPriceSuffix ? { baseUnitName: unitName, showBaseUnitPriceSuffix: true } : {};
}

type DefaultBaseUnitReader = (tenantId: string) => string;

let defaultBaseUnitReader: DefaultBaseUnitReader = () => DEFAULT_BASE_UNIT;

/** Replaces the earlier reader. */
export function registerDefaultBaseUnitReader(reader: DefaultBaseUnitReader): void {
  defaultBaseUnitReader = reader;
}

export function readDefaultBaseUnit(tenantId: string): string {
  return defaultBaseUnitReader(tenantId);
}

/** Reads a product's images. What isn't a picture is left out. */
export function parseMediaReferences(json: MaybeText): MediaReference[] {
  const references = parseList(json);
  return references.flatMap((reference) => mediaReferenceSchema.safeParse(reference).data ?? []);
}

function parseList(json: MaybeText): readonly unknown[] {
  if (!json) return [];
  try {
    const list: unknown = JSON.parse(json);
    return Array.isArray(list) ? list : [];
  } catch {
    // An unreadable field must not keep anybody from seeing or selling the product.
    return [];
  }
}
