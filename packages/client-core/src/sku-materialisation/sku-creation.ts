import {
  type Database,
  eq,
  generateId,
  type Model,
  type ModelClass,
  type RowOf,
} from '@marwinto/object-store';
import { safeMultiply } from '@marwinto/shared/money';
import { firstExplicitCatalogPrice, type MaybePrice } from '@marwinto/shared/pricing';
import { analyzeSkuCreationRequirements } from '@marwinto/shared/product-identity';
import { composeSkuCode, type SkuSpecNames } from '@marwinto/shared/sku';
import { BUSINESS_CONFIG } from '@marwinto/shared/vocabulary';
import { Color, fetchByTenantAndFieldChunks, type Product, ProductSku, Size } from '../database/index.ts';
import { firstHeadVersion, prepareNewRow } from '../documents/index.ts';
import { getMaxSortOrder } from '../master-data/index.ts';
import { fetchProductsByBusinessIds } from '../reads/index.ts';
import { fetchSkusByMaterializationKey } from './sku-names.ts';
import {
  buildSkuMaterializationKey,
  DEFAULT_COLOR,
  DEFAULT_SIZE,
  type SkuRow,
  storedSpecNames,
} from './sku-registry.ts';

/** The fields that a new SKU takes over from its product, as the product will be once the write is stored. */
export type SkuOwner = Pick<RowOf<Product>, 'id' | 'code' | 'cost_price' | 'retail_price' | 'is_pack_price'>;

export interface SkuRequest extends SkuSpecNames {
  readonly productBusinessId: string;
  readonly costPrice?: MaybePrice;
  /** Null leaves the price open. When absent, it follows from the cost of the goods. */
  readonly retailPrice?: MaybePrice;
  /** The product, needed where the same write creates or changes it. */
  readonly product?: SkuOwner | undefined;
}

export interface PreparedSkus {
  readonly ops: readonly Model[];
  /** The SKUs, found or new, each under its `buildSkuMaterializationKey`. */
  readonly skus: ReadonlyMap<string, SkuRow>;
}

/** Colours or sizes by name. */
type AttributeRows = ReadonlyMap<string, RowOf<Color | Size>>;

/** Prepares the SKUs that are asked for and missing, with their colours and sizes. The caller adds them to its write. */
export class SkuCreationPipeline {
  private readonly database: Database;

  constructor(database: Database) {
    this.database = database;
  }

  prepare(tenantId: string, requests: readonly SkuRequest[]): PreparedSkus {
    const valid = requests.filter((request) => request.productBusinessId);
    const plan = analyzeSkuCreationRequirements(valid.map((request) => ({ ...request, tenantId })));
    const namesOf = (attributes: typeof plan.colors) => Array.from(attributes.values(), ({ name }) => name);
    const colors = this.prepareAttributes(Color, tenantId, namesOf(plan.colors));
    const sizes = this.prepareAttributes(Size, tenantId, namesOf(plan.sizes));
    const { ops, skus } = this.prepareSkus(tenantId, valid, colors.rows, sizes.rows);
    return { ops: [...colors.ops, ...sizes.ops, ...ops], skus };
  }

  /** Prepares the colours and sizes of lines that only note them. */
  prepareAttributesOnly(tenantId: string, specs: readonly SkuSpecNames[]): Model[] {
    const names = specs.map(storedSpecNames);
    const colorNames = new Set(names.map(({ colorName }) => colorName));
    const sizeNames = new Set(names.map(({ sizeName }) => sizeName));
    colorNames.delete(DEFAULT_COLOR);
    sizeNames.delete(DEFAULT_SIZE);
    return [
      ...this.prepareAttributes(Color, tenantId, [...colorNames]).ops,
      ...this.prepareAttributes(Size, tenantId, [...sizeNames]).ops,
    ];
  }

  /** Prepares another colour for a SKU that can't have its own. */
  prepareColor(tenantId: string, name: string): { readonly ops: readonly Model[]; readonly colorId: string } {
    const { ops, rows } = this.prepareAttributes(Color, tenantId, [name]);
    return { ops, colorId: rows.get(name)?.id ?? '' };
  }

  private prepareAttributes(model: typeof Color | typeof Size, tenantId: string, names: readonly string[]) {
    const live = eq('is_deleted', false);
    const stored = fetchByTenantAndFieldChunks(this.database, model, tenantId, 'name', names, [live]);
    const known = [...stored, ...rowsInPreparation<Color | Size>(this.database, model)];
    const rows = new Map(known.map((row) => [row.name, row]));
    const missing = names.filter((name) => !rows.has(name));
    const highest = missing.length > 0 ? getMaxSortOrder(this.database, model, tenantId) : 0;
    const ops = missing.map((name, index) => {
      const sortOrder = highest + index + 1;
      return prepareNewRow<Color | Size>(this.database, model, {
        tenantId,
        name,
        sortOrder,
        isDeleted: false,
      });
    });
    for (const { raw } of ops) rows.set(raw.name, raw);
    return { ops, rows };
  }

  private prepareSkus(
    tenantId: string,
    requests: readonly SkuRequest[],
    colors: AttributeRows,
    sizes: AttributeRows,
  ) {
    const products = this.findProducts(tenantId, requests);
    const existing = fetchSkusByMaterializationKey(this.database, tenantId, [...products.keys()]);
    const names = new Map([...colors.values(), ...sizes.values()].map(({ id, name }) => [id, name]));
    for (const sku of rowsInPreparation(this.database, ProductSku)) {
      const spec = { colorName: names.get(sku.color_id), sizeName: names.get(sku.size_id) };
      if (spec.colorName && spec.sizeName) {
        existing.set(buildSkuMaterializationKey(sku.product_business_id, spec), sku);
      }
    }

    const takenCodes = new Set(Array.from(existing.values(), ({ sku }) => sku));
    for (const row of this.database.uncommitted) if (row instanceof ProductSku) takenCodes.add(row.sku);

    const ops: ProductSku[] = [];
    const create = (request: SkuRequest): SkuRow => {
      const { productBusinessId } = request;
      const { colorName, sizeName } = storedSpecNames(request);
      const product = products.get(productBusinessId);
      if (!product) {
        throw new Error(`[SkuCreationPipeline] Product not found: productBusinessId=${productBusinessId}`);
      }
      const sku = prepareNewRow(this.database, ProductSku, {
        tenantId,
        productId: product.id,
        productBusinessId,
        businessId: generateId(),
        colorId: colors.get(colorName)?.id,
        sizeId: sizes.get(sizeName)?.id,
        sku: takeFreeCode(composeSkuCode(product.code, colorName, sizeName), takenCodes),
        isPackPrice: product.is_pack_price,
        ...pricesOf(request, product),
        ...firstHeadVersion(),
      });
      ops.push(sku);
      return sku.raw;
    };

    const skus = new Map<string, SkuRow>();
    for (const request of requests) {
      const key = buildSkuMaterializationKey(request.productBusinessId, request);
      if (!skus.has(key)) skus.set(key, existing.get(key) ?? create(request));
    }
    return { ops, skus };
  }

  private findProducts(tenantId: string, requests: readonly SkuRequest[]): Map<string, SkuOwner> {
    const isStored = ({ product }: SkuRequest) => !product;
    const ids = requests.filter(isStored).map((request) => request.productBusinessId);
    const products = new Map<string, SkuOwner>(
      fetchProductsByBusinessIds(this.database, tenantId, ids).map((product) => [
        product.business_id,
        product,
      ]),
    );
    for (const { productBusinessId, product } of requests)
      if (product) products.set(productBusinessId, product);
    return products;
  }
}

/** The rows that the write under way creates: no query finds them yet, and they must not be created twice. */
function rowsInPreparation<M extends Model>(database: Database, model: ModelClass<M>): RowOf<M>[] {
  return [...database.uncommitted].flatMap((row) =>
    row instanceof model && row.preparedState === 'create' ? [row.raw as RowOf<M>] : [],
  );
}

/**
 * A colour that was renamed leaves its old name in the codes of its SKUs. The server takes SKUs of one code for one, and
 * would put the stock of both together.
 */
export function takeFreeCode(code: string, taken: Set<string>): string {
  let free = code;
  for (let number = 2; taken.has(free); number++) free = `${code}~${number}`;
  taken.add(free);
  return free;
}

function pricesOf(request: SkuRequest, product: SkuOwner) {
  const costPrice = firstExplicitCatalogPrice(request.costPrice, product.cost_price);
  const retailPrice = firstExplicitCatalogPrice(request.retailPrice, product.retail_price);
  const isOpen = retailPrice === null && request.retailPrice === null;
  return { costPrice, retailPrice: isOpen ? null : (retailPrice ?? suggestRetailPrice(costPrice)) };
}

/** The retail price of goods for which only a cost is known. */
export function suggestRetailPrice(costPrice: MaybePrice): number | null {
  return costPrice == null ? null : safeMultiply(costPrice, BUSINESS_CONFIG.DEFAULT_RETAIL_PRICE_MARKUP);
}
