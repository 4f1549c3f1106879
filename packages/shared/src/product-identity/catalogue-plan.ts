/*
 * Works out which products, SKUs, colours, sizes and supplier links a set of document lines needs,
 * without storing anything. Each line yields a product code from its identifier fields, and the
 * code leads to the keys under which the entries are collected in maps, so repeated lines fall
 * together. Products are merged with the first line in the lead, a SKU takes the last line, and a
 * supplier link keeps the first. Purchases pass through the same planner after their unit price is
 * copied, while SKUs of existing products have a shorter path of their own.
 */
import { normalizeStoredProductCode, type OptionalText } from '../naming/product-code.ts';
import {
  type IdentifierField,
  PURCHASE_OCR_CANONICAL_PRODUCT,
  PURCHASE_OCR_STYLE_FIELD_NAMES,
  readPurchaseOcrFieldValue,
} from '../ocr/field-vocabulary.ts';
import { joinExcludedIdentifierFieldsToCode } from '../ocr/identity.ts';
import { type MaybePrice, resolveCreateCostPrice } from '../pricing/unit-price.ts';
import {
  CODE_SEPARATOR,
  cleanAttributeName,
  composeSkuCode,
  DEFAULT_SKU_IDENTIFIERS,
} from '../sku/sku-code.ts';
import type { SpecMode } from '../sku/sku-state.ts';
import type { LinePackFields } from '../units/measure-units.ts';
import type { QuantityUnitItem } from '../units/quantity-totals.ts';
import { normalizeSpuCodeFromFields } from './spu-code.ts';

const COLOR_FIELD_NAME = '颜色';
const SIZE_FIELD_NAME = '尺码';

/** The fields that a later line of the same product can still fill in. */
interface ProductMetadata {
  readonly productBusinessId?: OptionalText;
  readonly barcode?: OptionalText;
  readonly description?: OptionalText;
  /** The JSON text of the media references. */
  readonly images?: OptionalText;
  readonly categoryId?: OptionalText;
  readonly axis1Label?: OptionalText;
  readonly axis2Label?: OptionalText;
}

export interface CatalogMaterializationItem extends QuantityUnitItem, ProductMetadata {
  /**
   * Null or missing makes the planner pass over the line. An empty list does not: the line is
   * planned under whatever code the fallback gives.
   */
  readonly identifierFields?: readonly IdentifierField[] | null | undefined;
  readonly specMode?: SpecMode | undefined;
  readonly costPrice?: MaybePrice;
  readonly retailPrice?: MaybePrice;
  readonly supplierPrice?: MaybePrice;
  readonly colorName?: OptionalText;
  readonly sizeName?: OptionalText;
}

export interface ProductCreationItem extends CatalogMaterializationItem {
  /** The purchase unit price. */
  readonly unitPrice?: MaybePrice;
}

export interface SkuCreationItem {
  readonly tenantId: string;
  readonly productBusinessId: string;
  readonly colorName?: OptionalText;
  readonly sizeName?: OptionalText;
  readonly costPrice?: MaybePrice;
  readonly retailPrice?: MaybePrice;
}

export interface CatalogMaterializationContext {
  readonly tenantId: string;
  readonly originBillNo: string;
  readonly supplierId?: OptionalText;
}

export interface ProductCreationContext {
  readonly tenantId: string;
  readonly billNo: string;
  readonly supplierId: string;
}

export interface ProductRequirement extends QuantityUnitItem, ProductMetadata {
  /**
   * Tenant and product code joined, such as t1__A1; also the key of the products map.
   */
  readonly key: string;
  readonly tenantId: string;
  readonly productCode: string;
  readonly specMode: SpecMode;
  readonly costPrice: MaybePrice;
  readonly retailPrice: MaybePrice;
  readonly originBillNo: string;
}

interface PlannedSku {
  readonly key: string;
  readonly tenantId: string;
  /**
   * Empty for a product that exists already.
   */
  readonly skuCode: string;
  /**
   * Equals a key of the colors map in the same plan, as sizeKey does for sizes, so the entry can
   * be found from the SKU.
   */
  readonly colorKey: string;
  readonly sizeKey: string;
  readonly colorName: string;
  readonly sizeName: string;
  readonly costPrice: MaybePrice;
  readonly retailPrice: MaybePrice;
  readonly originBillNo: string;
}

/** A SKU of a product of the same plan. */
export interface SkuRequirement extends PlannedSku {
  readonly productKey: string;
}

/** A SKU of a product that is in the catalogue already; the code comes with its creation. */
export interface ExistingProductSkuRequirement extends PlannedSku {
  readonly productBusinessId: string;
}

export interface AttributeRequirement {
  readonly key: string;
  readonly tenantId: string;
  readonly name: string;
}

export interface SupplierLinkRequirement extends LinePackFields {
  readonly key: string;
  readonly tenantId: string;
  readonly productKey: string;
  readonly supplierId: string;
  readonly supplierProductCode: string | undefined;
  /**
   * Not nullable, because a line without a price makes no link; 0 is a price.
   */
  readonly supplierPrice: number;
  readonly originBillNo: string;
}

/**
 * The catalogue entries that a document needs, each under the key by which the pipelines look up what exists
 * already.
 */
export interface MaterializationRequirements<Sku extends PlannedSku = SkuRequirement> {
  readonly products: ReadonlyMap<string, ProductRequirement>;
  readonly skus: ReadonlyMap<string, Sku>;
  readonly colors: ReadonlyMap<string, AttributeRequirement>;
  readonly sizes: ReadonlyMap<string, AttributeRequirement>;
  readonly supplierLinks: ReadonlyMap<string, SupplierLinkRequirement>;
}

/**
 * Joins with the separator that SKU codes use too. Parts are not escaped, so attribute names have
 * to be cleaned before they come here.
 */
const keyOf = (...parts: readonly string[]): string => parts.join(CODE_SEPARATOR);

export function resolveProductCodeFromIdentifierFields(fields: readonly IdentifierField[]): string {
  const joined = joinExcludedIdentifierFieldsToCode(fields);
  // An empty join counts as no code, hence || and not ??; only then is the SPU code of the fields
  // asked for.
  return normalizeStoredProductCode(joined || normalizeSpuCodeFromFields(fields).productCode);
}

export const generateProductCodeFromFields = resolveProductCodeFromIdentifierFields;

/** The code under which the supplier sells the product. */
export function extractPrimaryTagFromFields(fields: readonly IdentifierField[]): string | undefined {
  // The style fields come before the general product field, and a blank value falls through to the
  // next. The text stays as the supplier wrote it: a1 remains a1 while the product code becomes
  // A1.
  return (
    readPurchaseOcrFieldValue(fields, PURCHASE_OCR_STYLE_FIELD_NAMES) ||
    readPurchaseOcrFieldValue(fields, [PURCHASE_OCR_CANONICAL_PRODUCT]) ||
    undefined
  );
}

export function extractColorFromFields(fields: readonly IdentifierField[]): string | undefined {
  // Only the first field with exactly this name counts; a second one is not consulted even if the
  // first has no value.
  return fields.find(({ name }) => name === COLOR_FIELD_NAME)?.value ?? undefined;
}

export function extractSizeFromFields(fields: readonly IdentifierField[]): string | undefined {
  return fields.find(({ name }) => name === SIZE_FIELD_NAME)?.value ?? undefined;
}

/** The unit price of a purchase becomes both the cost and the supplier's price of its goods. */
export function analyzeProductCreationRequirements(
  items: readonly ProductCreationItem[],
  { tenantId, supplierId, billNo }: ProductCreationContext,
): MaterializationRequirements {
  // The two prices stand after the spread on purpose: they replace what the item carried, even
  // when the unit price is undefined.
  return analyzeCatalogMaterializationRequirements(
    items.map((item) => ({ ...item, costPrice: item.unitPrice, supplierPrice: item.unitPrice })),
    { tenantId, supplierId, originBillNo: billNo },
  );
}

/**
 * The order of the items matters, since the first line of a product settles most of its data. A
 * contradiction between lines throws and ends the whole plan, so the caller gets no partial
 * result.
 */
export function analyzeCatalogMaterializationRequirements(
  items: readonly CatalogMaterializationItem[],
  context: CatalogMaterializationContext,
): MaterializationRequirements {
  const { tenantId, originBillNo, supplierId } = context;
  const products = new Map<string, ProductRequirement>();
  const skus = new Map<string, SkuRequirement>();
  const colors = new Map<string, AttributeRequirement>();
  const sizes = new Map<string, AttributeRequirement>();
  const supplierLinks = new Map<string, SupplierLinkRequirement>();

  for (const item of items) {
    const { identifierFields, costPrice, retailPrice, supplierPrice } = item;
    if (!identifierFields) continue;

    const productCode = resolveProductCodeFromIdentifierFields(identifierFields);
    const productKey = keyOf(tenantId, productCode);
    const planned = products.get(productKey);
    // Setting a key again keeps its place in the map, so products stay in the order of their first
    // lines.
    products.set(
      productKey,
      planned
        ? mergeProductRequirement(planned, item)
        : buildProductRequirement(item, { key: productKey, tenantId, productCode, originBillNo }),
    );

    const colorName = colorNameOf(item, identifierFields);
    const sizeName = sizeNameOf(item, identifierFields);
    const skuCode = composeSkuCode(productCode, colorName, sizeName);
    const skuKey = keyOf(tenantId, skuCode);
    // A later line with the same SKU replaces the entry whole, prices included. After a line at
    // 100 and one at 90 the SKU holds 90, while the product keeps 100.
    skus.set(skuKey, {
      key: skuKey,
      tenantId,
      productKey,
      skuCode,
      colorKey: requireAttribute(colors, tenantId, colorName),
      sizeKey: requireAttribute(sizes, tenantId, sizeName),
      colorName,
      sizeName,
      costPrice,
      retailPrice,
      originBillNo,
    });

    // The loose comparison skips null and undefined but lets 0 through. Product and SKU are
    // planned by now, so only the link is left out.
    if (!supplierId || supplierPrice == null) continue;
    // productKey already starts with the tenant, which therefore appears twice, as in
    // t1__t1__A1__s1. Lookups have to build the key the same way.
    const linkKey = keyOf(tenantId, productKey, supplierId);
    // The first priced line of a product and supplier stays; later prices are dropped.
    if (supplierLinks.has(linkKey)) continue;
    supplierLinks.set(linkKey, {
      key: linkKey,
      tenantId,
      productKey,
      supplierId,
      supplierProductCode: extractPrimaryTagFromFields(identifierFields),
      supplierPrice,
      originBillNo,
      ...packFieldsOf(item),
    });
  }
  return { products, skus, colors, sizes, supplierLinks };
}

/**
 * Plans SKUs for products known by their id. The tenant comes from each item, and names are taken
 * without regard to a spec mode. Items with the same product, colour and size make one SKU, with
 * the prices of the last.
 */
export function analyzeSkuCreationRequirements(
  items: readonly SkuCreationItem[],
): MaterializationRequirements<ExistingProductSkuRequirement> {
  const skus = new Map<string, ExistingProductSkuRequirement>();
  const colors = new Map<string, AttributeRequirement>();
  const sizes = new Map<string, AttributeRequirement>();
  for (const { tenantId, productBusinessId, costPrice, retailPrice, ...names } of items) {
    const colorName = attributeNameOr(DEFAULT_SKU_IDENTIFIERS.COLOR_NAME, names.colorName);
    const sizeName = attributeNameOr(DEFAULT_SKU_IDENTIFIERS.SIZE_NAME, names.sizeName);
    // Starts with the product id and not the tenant, unlike the SKU keys of the document planner.
    // The names already have their defaults, so a missing size and a blank one meet in one key,
    // such as p1__红__均码.
    const key = keyOf(productBusinessId, colorName, sizeName);
    skus.set(key, {
      key,
      tenantId,
      productBusinessId,
      skuCode: '',
      colorKey: requireAttribute(colors, tenantId, colorName),
      sizeKey: requireAttribute(sizes, tenantId, sizeName),
      colorName,
      sizeName,
      costPrice: resolveCreateCostPrice(costPrice),
      retailPrice,
      originBillNo: '',
    });
  }
  // The empty maps keep the result in the shape that the document planner returns.
  return { products: new Map(), skus, colors, sizes, supplierLinks: new Map() };
}

/**
 * Adds the colour or size on its first use and returns its key, so that an SKU can refer to it
 * whether or not it was new. The name must already be cleaned and not blank.
 */
function requireAttribute(
  attributes: Map<string, AttributeRequirement>,
  tenantId: string,
  name: string,
): string {
  const key = keyOf(tenantId, name);
  if (!attributes.has(key)) attributes.set(key, { key, tenantId, name });
  return key;
}

/** A blank name is none: no colour or size may be stored without a name. */
export function attributeNameOr(byDefault: string, given: OptionalText): string {
  // Cleaning turns a blank name into an empty string, which ?? would let through.
  return cleanAttributeName(given ?? '') || byDefault;
}

function colorNameOf(item: CatalogMaterializationItem, fields: readonly IdentifierField[]): string {
  // Only a multi product has colours of its own; for the others both the given name and the field
  // are ignored. An empty colorName gives way to the field.
  const given = item.specMode === 'multi' ? item.colorName || extractColorFromFields(fields) : undefined;
  return attributeNameOr(DEFAULT_SKU_IDENTIFIERS.COLOR_NAME, given);
}

function sizeNameOf(item: CatalogMaterializationItem, fields: readonly IdentifierField[]): string {
  const given = item.specMode === 'multi' ? item.sizeName || extractSizeFromFields(fields) : undefined;
  return attributeNameOr(DEFAULT_SKU_IDENTIFIERS.SIZE_NAME, given);
}

/**
 * Null becomes undefined, so products and links have one way to say that the packing is not known.
 */
function packFieldsOf({ isPackPrice, packRatio, packUnitName }: LinePackFields): LinePackFields {
  return { isPackPrice, packRatio: packRatio ?? undefined, packUnitName: packUnitName ?? undefined };
}

function buildProductRequirement(
  item: CatalogMaterializationItem,
  identity: Pick<ProductRequirement, 'key' | 'tenantId' | 'productCode' | 'originBillNo'>,
): ProductRequirement {
  // A measure unit rules out a base unit: with kg, a given 件 is dropped. An empty measure unit
  // counts as none and leaves the base unit in place.
  return {
    ...identity,
    specMode: item.specMode === 'multi' ? 'multi' : 'single',
    costPrice: item.costPrice,
    retailPrice: item.retailPrice,
    productBusinessId: item.productBusinessId,
    measureUnit: item.measureUnit || undefined,
    baseUnitName: item.measureUnit ? undefined : item.baseUnitName,
    axis1Label: item.axis1Label,
    axis2Label: item.axis2Label,
    barcode: item.barcode,
    description: item.description,
    images: item.images,
    categoryId: item.categoryId,
    ...packFieldsOf(item),
  };
}

/** The first line decides; later lines of the product add what it left open. */
function mergeProductRequirement(
  planned: ProductRequirement,
  item: CatalogMaterializationItem,
): ProductRequirement {
  // Has to run before the merge, because ?? would keep the planned value and silently drop one
  // that contradicts it.
  assertSameProduct(planned, item);
  // Cost, measure unit and packing come from the first line through the spread and are not filled
  // in later. For the rest ?? fills only null and undefined, so an empty string already counts as
  // an answer. One multi line is enough to make the product multi.
  return {
    ...planned,
    specMode: item.specMode === 'multi' ? 'multi' : planned.specMode,
    retailPrice: higherPrice(planned.retailPrice, item.retailPrice),
    productBusinessId: planned.productBusinessId ?? item.productBusinessId,
    baseUnitName: planned.measureUnit ? undefined : (planned.baseUnitName ?? item.baseUnitName),
    axis1Label: planned.axis1Label ?? item.axis1Label,
    axis2Label: planned.axis2Label ?? item.axis2Label,
    barcode: planned.barcode ?? item.barcode,
    description: planned.description ?? item.description,
    images: planned.images ?? item.images,
    categoryId: planned.categoryId ?? item.categoryId,
  };
}

function assertSameProduct(planned: ProductRequirement, item: CatalogMaterializationItem): void {
  // Stricter than the checks below: a line with kg and one without any measure unit already
  // conflict. Only an empty string and a missing value count as equal.
  if ((planned.measureUnit || undefined) !== (item.measureUnit || undefined)) {
    throw new Error('conflicting_product_measure_units');
  }
  if (isContradicted(planned.baseUnitName, item.baseUnitName)) {
    throw new Error('conflicting_product_base_units');
  }
  // Lines that share a code may not point at two existing products; an id on just one of them is
  // no conflict.
  if (isContradicted(planned.productBusinessId, item.productBusinessId)) {
    throw new Error(`已有款号 ${planned.productCode}，请改款号或使用已有商品`);
  }
}

/**
 * Two values contradict each other only when both are given: 件 against 双 does, 件 against nothing
 * does not.
 */
function isContradicted(planned: OptionalText, given: OptionalText): boolean {
  return Boolean(planned && given) && planned !== given;
}

function higherPrice(price: MaybePrice, other: MaybePrice): MaybePrice {
  // A missing price never beats a given one: null and 90 give 90, 100 and 120 give 120. Without
  // the check Math.max would count null as 0 and turn undefined into NaN.
  return price == null || other == null ? (price ?? other) : Math.max(price, other);
}
