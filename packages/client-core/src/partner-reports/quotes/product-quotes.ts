import { type Database, eq } from '@marwinto/object-store';
import { matchesPermission, PURCHASE_PRICE_PERMISSION } from '@marwinto/shared/access';
import type { CatalogScope, PartnerProductQuote, QuotedSku } from '@marwinto/shared/bridge';
import {
  applyCartLinePricingPatch,
  customerPartnerQuotePolicy,
  type PartnerQuoteLookup,
  resolveActivePrice,
  resolvePartnerQuoteForLine,
  SUPPLIER_PARTNER_QUOTE_POLICY,
  skuPriceOnFile,
} from '@marwinto/shared/pricing';
import { displayUnitPrice, isValidPackRatio, resolveProductMeasureUnit } from '@marwinto/shared/units';
import type { PartnerType } from '@marwinto/shared/vocabulary';
import {
  Customer,
  canCreatePurchaseReturn,
  findOptionalById,
  Product,
  Supplier,
} from '../../database/index.ts';
import {
  fetchProductPackContextsBatch,
  fetchProductsByBusinessIds,
  type ProductPackContext,
  queryInventoryBySkuBusinessIds,
  readDefaultBaseUnit,
} from '../../reads/index.ts';
import {
  DEFAULT_COLOR,
  DEFAULT_SIZE,
  fetchNamedSkus,
  type NamedSku,
  type SkuRow,
} from '../../sku-materialisation/index.ts';
import { loadPartnerHistoryLookup } from './history.ts';

export interface PartnerQuoteRequest {
  /** A customer unless it says otherwise. */
  readonly partnerType?: PartnerType | undefined;
  readonly partnerId: string;
  readonly productId: string;
}

export interface SaleQuoteBatchRequest {
  readonly partnerType?: PartnerType | undefined;
  /** The partner's id, of a supplier too. */
  readonly customerId: string;
  readonly productIds: readonly string[];
}

interface Partner {
  readonly partnerType: PartnerType;
  readonly partnerId: string;
}

/** The price of a product for this customer, or at this supplier. */
export function loadPartnerProductQuote(
  database: Database,
  scope: CatalogScope,
  { partnerType = 'customer', partnerId, productId }: PartnerQuoteRequest,
): PartnerProductQuote {
  return quoteProduct(readOffer(database, scope, { partnerType, partnerId }, [productId]), productId);
}

/** The quotes for all goods of a bill, each once. One that can't be quoted fails them all. */
export function loadSaleProductQuoteBatch(
  database: Database,
  scope: CatalogScope,
  { partnerType = 'customer', customerId: partnerId, productIds }: SaleQuoteBatchRequest,
): PartnerProductQuote[] {
  const ids = [...new Set(productIds)].filter((id) => id !== '');
  const offer = readOffer(database, scope, { partnerType, partnerId }, ids);
  return ids.map((id) => quoteProduct(offer, id));
}

/** The data for the quotes of some products, read once for all of them. */
interface Offer {
  readonly partnerType: PartnerType;
  readonly products: ReadonlyMap<string, Product>;
  readonly packs: ReadonlyMap<string, ProductPackContext>;
  readonly skus: ReadonlyMap<string, readonly NamedSku[]>;
  /** Absent for a user who may not see the stock. */
  readonly stock: ReadonlyMap<string, number> | undefined;
  readonly showsPrices: boolean;
  readonly defaultUnit: string;
  readonly history: PartnerQuoteLookup;
}

function readOffer(
  database: Database,
  { tenantId, shopId, permissions }: CatalogScope,
  partner: Partner,
  productIds: readonly string[],
): Offer {
  const { partnerType, partnerId } = partner;
  const may = (permission: string) => matchesPermission(permissions, permission);
  assertMayTrade(partnerType, may);
  assertPartnerExists(database, tenantId, partner);

  const products = fetchProductsByBusinessIds(database, tenantId, productIds);
  const named = fetchNamedSkus(database, tenantId, productIds);
  const skus = Map.groupBy(named, ({ sku }) => sku.product_business_id);
  const skuIdsOf = (skus: readonly NamedSku[] = []) => skus.map(({ sku }) => sku.business_id);
  const showsPrices = partnerType === 'customer' || may(PURCHASE_PRICE_PERMISSION);
  const lines = productIds.map((id) => ({ productBusinessId: id, skuBusinessIds: skuIdsOf(skus.get(id)) }));
  const policy =
    partnerType === 'supplier'
      ? SUPPLIER_PARTNER_QUOTE_POLICY
      : customerPartnerQuotePolicy({ showTradedBadge: false });
  return {
    partnerType,
    products: new Map(products.map((row) => [row.business_id, database.collection(Product).modelOf(row)])),
    packs: fetchProductPackContextsBatch(database, tenantId, productIds),
    skus,
    stock: may('sensitive.inventory.view')
      ? queryInventoryBySkuBusinessIds(database, tenantId, shopId, skuIdsOf(named))
      : undefined,
    showsPrices,
    defaultUnit: readDefaultBaseUnit(tenantId),
    history: loadPartnerHistoryLookup(
      database,
      { ...policy, tenantId, shopId, partnerId },
      showsPrices ? lines : [],
    ),
  };
}

function quoteProduct(offer: Offer, productId: string): PartnerProductQuote {
  const product = offer.products.get(productId);
  if (!product) throw new Error(INVALID_SELECTION[offer.partnerType]);
  const { code, specMode, status } = product;
  const named = (offer.skus.get(productId) ?? []).toSorted(
    ({ sku: left }, { sku: right }) => left.sku.localeCompare(right.sku) || left.id.localeCompare(right.id),
  );
  if (specMode === 'single' && named.length !== 1) throw new Error('请选择具有唯一基础规格的商品');
  if (named.length === 0) throw new Error('多规格商品缺少可用规格');

  const context = offer.packs.get(productId);
  const unit = resolveProductMeasureUnit(context);
  const pack = packOf(context);
  const skus = named.map((sku) => quoteSku(offer, product, sku, pack));
  return {
    productId,
    code,
    isOffSale: status !== 'active',
    specMode,
    measureUnit: unit?.id ?? null,
    baseUnitName: unit?.symbol ?? context?.baseUnitName ?? offer.defaultUnit,
    pack,
    defaultSellByPack: pack !== null && context?.productIsPackPrice === true,
    hasCustomerHistory: skus.some(({ historyPiecePrice }) => historyPiecePrice !== null),
    skus,
  };
}

function quoteSku(
  offer: Offer,
  product: Product,
  { sku, colorName, sizeName }: NamedSku,
  pack: PartnerProductQuote['pack'],
): QuotedSku {
  const { business_id: skuBusinessId } = sku;
  const { businessId: productBusinessId } = product;
  const catalog = offer.showsPrices ? catalogPriceOf(offer.partnerType, product, sku) : null;
  const history = resolvePartnerQuoteForLine(offer.history, { skuBusinessId, productBusinessId });
  const active = resolveActivePrice(applyCartLinePricingPatch(null, { catalog, history }));
  const perPack = (price: number | null) =>
    price === null || !pack ? null : displayUnitPrice(price, pack.ratio);
  return {
    skuBusinessId,
    sku: sku.sku,
    colorId: sku.color_id,
    sizeId: sku.size_id,
    colorName: colorName || DEFAULT_COLOR,
    sizeName: sizeName || DEFAULT_SIZE,
    stock: offer.stock ? (offer.stock.get(skuBusinessId) ?? 0) : null,
    catalogPiecePrice: catalog,
    historyPiecePrice: history,
    activePiecePrice: active,
    catalogPackPrice: perPack(catalog),
    historyPackPrice: perPack(history),
    activePackPrice: perPack(active),
  };
}

function catalogPriceOf(partnerType: PartnerType, product: Product, sku: SkuRow): number | null {
  return partnerType === 'supplier'
    ? skuPriceOnFile(sku.cost_price, product.costPrice)
    : skuPriceOnFile(sku.retail_price, product.retailPrice);
}

const INVALID_SELECTION: Readonly<Record<PartnerType, string>> = {
  customer: '请选择有效的客户和商品',
  supplier: '请选择有效的供应商和商品',
};

function assertMayTrade(partnerType: PartnerType, may: (permission: string) => boolean): void {
  if (partnerType === 'supplier') {
    if (may('goods.purchase.create') || canCreatePurchaseReturn(may)) return;
    throw new Error('当前账号无权开具进货或采退单');
  }
  if (!may('sales.create') && !may('sales.return')) throw new Error('当前账号无权开销售单');
}

function assertPartnerExists(
  database: Database,
  tenantId: string,
  { partnerType, partnerId }: Partner,
): void {
  const isLive = [eq('tenant_id', tenantId), eq('is_deleted', false)] as const;
  const partner =
    partnerType === 'supplier'
      ? findOptionalById(database.collection(Supplier), partnerId, ...isLive)
      : findOptionalById(database.collection(Customer), partnerId, ...isLive);
  if (!partner) throw new Error(INVALID_SELECTION[partnerType]);
}

function packOf(context: ProductPackContext | undefined): PartnerProductQuote['pack'] {
  if (!context?.packUnitName || !isValidPackRatio(context.packRatio)) return null;
  return { ratio: context.packRatio, unitName: context.packUnitName };
}
