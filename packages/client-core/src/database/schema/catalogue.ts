import {
  boolean,
  type Database,
  date,
  eq,
  model,
  number,
  sortBy,
  text,
  textOf,
} from '@marwinto/object-store';
import { isDefaultSkuByFields, type SpecMode } from '@marwinto/shared/sku';
import type { ProductStatus } from '@marwinto/shared/vocabulary';
import { packForm, productHead, synchronised } from './columns.ts';
import { Supplier } from './partners.ts';
import { findLatestByBusinessId, latestByTenant } from './versions.ts';

/**
 * Categories, brands, sizes, colours and suppliers are named by the id of their row. Products and SKUs are named by
 * their `business_id`, since their row gives way to another one when two devices have created the same goods.
 *
 * All prices are per base unit, also those of goods that are priced by the pack.
 */

export class ProductCategory extends model('product_categories', {
  ...synchronised,
  name: text,
  sort_order: number,
  parent_id: text.optional,
}) {}

export class Brand extends model('brands', {
  ...synchronised,
  name: text,
  sort_order: number,
  pinyin: text.optional,
}) {}

export class Size extends model('sizes', {
  ...synchronised,
  name: text,
  sort_order: number,
}) {}

export class Color extends model('colors', {
  ...synchronised,
  name: text,
  sort_order: number,
  hex_code: text.optional,
}) {}

/** The pack that a product also comes in. A product has at most one. */
export class ProductUnitConversion extends model('product_unit_conversions', {
  ...synchronised,
  product_business_id: text.indexed,
  pack_unit_name: text,
  pack_ratio: number,
}) {}

/** A product has no name: its code is what users see and search. */
export class Product extends model('products', {
  ...productHead,
  code: text.indexed,
  pinyin: text.optional,
  barcode: text.optional,
  status: textOf<ProductStatus>(),
  /** JSON: a list of media references. */
  images: text,
  category_id: text.optional,
  brand_id: text.optional,
  description: text.optional,
  cost_price: number.optional,
  retail_price: number.optional,
  price1: number.optional,
  price2: number.optional,
  price3: number.optional,
  is_pack_price: boolean,
  spec_mode: text.optional.named('specModeRaw'),
  /** Set on goods sold by weight, length or area. */
  measure_unit: text.optional,
  /** Empty where the tenant's default applies, as are the labels of the axes. */
  base_unit_name: text.optional,
  axis1_label: text.optional,
  axis2_label: text.optional,
  /** The document during whose entry the product was created. */
  origin_bill_no: text.optional,
  created_by: text.optional,
  adjusted_by: text.optional,
  adjusted_reason: text.optional,
  effective_at: date.optional.readonly,
}) {
  /** Guessing the mode would show the wrong SKUs, so a head without a valid one is an error. */
  get specMode(): SpecMode {
    const stored = this.specModeRaw;
    if (!isSpecMode(stored)) throw invalidSpecMode(`businessId=${this.businessId}`, stored);
    return stored;
  }

  set specMode(mode: SpecMode) {
    if (!isSpecMode(mode)) throw invalidSpecMode('setter input', mode);
    this.specModeRaw = mode;
  }
}

function isSpecMode(value: unknown): value is SpecMode {
  return value === 'single' || value === 'multi';
}

function invalidSpecMode(context: string, value: unknown): Error {
  return new Error(`[Product.specMode] invalid value (${context}): ${JSON.stringify(value)}`);
}

export class ProductSku extends model('product_skus', {
  ...productHead,
  product_id: text,
  product_business_id: text.indexed,
  sku: text.indexed,
  color_id: text.indexed,
  size_id: text.indexed,
  barcode: text.optional.indexed,
  /** The SKU's own prices. Without them, the product's apply. */
  cost_price: number.optional,
  retail_price: number.optional,
  is_pack_price: boolean,
  origin_bill_no: text.optional,
  adjusted_by: text.optional,
  adjusted_reason: text.optional,
  effective_at: date.optional,
}) {
  get product() {
    return this.related(Product, this.productId);
  }

  get color() {
    return this.related(Color, this.colorId);
  }

  get size() {
    return this.related(Size, this.sizeId);
  }

  get isLatestEvent() {
    return this.isLatest;
  }

  get isCreation() {
    return this.eventType === 'created';
  }

  /** Whether this is the one SKU of a product without specifications. */
  isDefault() {
    return isDefaultSkuByFields({ colorName: this.color?.name, sizeName: this.size?.name });
  }

  getCurrentState() {
    return findLatestByBusinessId(this.collection.database, ProductSku, this.tenantId, this.businessId);
  }

  getEventHistory() {
    return this.collection.database
      .collection(ProductSku)
      .query(eq('tenant_id', this.tenantId), eq('business_id', this.businessId), sortBy('sequence'))
      .rows();
  }

  static getProductSkus(database: Database, tenantId: string, productBusinessId: string) {
    return latestByTenant(
      database,
      ProductSku,
      tenantId,
      eq('product_business_id', productBusinessId),
      sortBy('sku'),
    ).rows();
  }
}

const supplierLink = {
  ...productHead,
  ...packForm,
  product_business_id: text.indexed,
  supplier_id: text.indexed,
  is_default: boolean,
  supplier_price: number.optional,
};

/** A supplier's code for a product, and the last price that he asked for it. */
export class ProductSupplier extends model('product_suppliers', {
  ...supplierLink,
  supplier_product_code: text,
}) {
  get supplier() {
    return this.related(Supplier, this.supplierId);
  }

  fetchLatestProduct() {
    return findLatestByBusinessId(this.collection.database, Product, this.tenantId, this.productBusinessId);
  }

  getCurrentState() {
    return findLatestByBusinessId(this.collection.database, ProductSupplier, this.tenantId, this.businessId);
  }
}

/** The last price of a SKU from a supplier. */
export class ProductSkuSupplier extends model('product_sku_suppliers', {
  ...supplierLink,
  sku_business_id: text.indexed,
  supplier_product_code: text.optional,
}) {
  get supplier() {
    return this.related(Supplier, this.supplierId);
  }

  fetchLatestProduct() {
    return findLatestByBusinessId(this.collection.database, Product, this.tenantId, this.productBusinessId);
  }

  fetchLatestSku() {
    return findLatestByBusinessId(this.collection.database, ProductSku, this.tenantId, this.skuBusinessId);
  }

  getCurrentState() {
    return findLatestByBusinessId(
      this.collection.database,
      ProductSkuSupplier,
      this.tenantId,
      this.businessId,
    );
  }
}
