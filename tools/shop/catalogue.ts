/*
 * Makes up styles of goods with their SKUs, and returns the rows that store them while keeping the
 * same goods as objects in memory. `prepare` has to run first, because it fills the maps from
 * names to ids that `file` looks up for its rows. `file` then picks a garment, designs a product,
 * combines its colours and sizes into SKUs, and adds the results to the catalogue and to the
 * supplier's own list. `Books` reads the same SKU map and keeps the stock inside the SKU objects,
 * which `stockOf` reads back.
 */
import {
  Brand,
  Color,
  ProductCategory,
  ProductSku,
  ProductSkuSupplier,
  ProductSupplier,
  Product as ProductTable,
  ProductUnitConversion,
  Size,
} from '@marwinto/client-core/database';
import { type Bill, type RowWriter, row, type ShopRow } from '@marwinto/local-server/books';
import type { PreciseCost } from '@marwinto/shared/cost';
import { deriveFullPinyin } from '@marwinto/shared/naming';
import { deriveProductNamePinyin } from '@marwinto/shared/product-identity';
import { composeSkuCode, DEFAULT_SKU_IDENTIFIERS } from '@marwinto/shared/sku';
import {
  SYSTEM_SEED_CATEGORY_NAMES,
  SYSTEM_SEED_COLOR_NAMES,
  SYSTEM_SEED_SIZE_NAMES,
} from '@marwinto/shared/tenant';
import type { LinePackFields } from '@marwinto/shared/units';
import type { Supplier } from './partners.ts';
import type { Random } from './random.ts';
import { BRANDS, COLOURS, GARMENTS, type Garment, SEASONS } from './words.ts';

export interface Product {
  readonly businessId: string;
  readonly code: string;
  readonly supplier: Supplier;
  /** The cost in yuan per base unit, as all prices are. */
  readonly cost: number;
  readonly wholesalePrice: number;
  readonly retailPrice: number;
  readonly measureUnit: string | null;
  /** Set on goods that are traded by the pack. */
  readonly pack: LinePackFields | undefined;
  readonly skus: readonly Sku[];
}

/**
 * A SKU and its product point at each other, so neither can be turned into JSON as it stands.
 */
export interface Sku {
  readonly product: Product;
  readonly businessId: string;
  readonly code: string;
  readonly colorName: string;
  readonly sizeName: string;
  /** The stock and its value, by the id of the shop. */
  readonly stock: Map<string, PreciseCost>;
}

export interface FiledProduct {
  readonly product: Product;
  readonly rows: readonly ShopRow[];
}

/**
 * One object stands for the stock of all shops without an entry, so nobody may change it in place.
 * `Books` stores a new object for each movement instead.
 */
const NO_STOCK: PreciseCost = { inventoryQty: 0, inventoryValue: 0 };
/**
 * Goods without sizes are filed under these two names. Both must be among the names that `prepare`
 * files, or `idOf` throws.
 */
const { COLOR_NAME: ONE_COLOUR, SIZE_NAME: ONE_SIZE } = DEFAULT_SKU_IDENTIFIERS;
const FIRST_CODE_NUMBER = 1001;
const STYLES_PER_SEASON = 10;
/** Enough for a style in all of its sizes and a few colours. */
const MOST_COLOURS = 5;
const BARCODE_PREFIX = '690';
/** From this number on barcodes are those of whole styles. */
const HANG_TAGS = 9_000_000_000;

/** Knows the names that goods are filed under, and files new ones. */
export class Catalogue {
  readonly products: Product[] = [];
  /**
   * `Business` hands this very map to `Books`, so a SKU can be moved as soon as it has been filed.
   */
  readonly skus = new Map<string, Sku>();
  private readonly random: Random;
  private readonly write: RowWriter;
  private readonly categories = new Map<string, string>();
  private readonly colours = new Map<string, string>();
  private readonly sizes = new Map<string, string>();
  private readonly brands: string[] = [];

  constructor(random: Random, write: RowWriter) {
    this.random = random;
    this.write = write;
  }

  /** The rows of all categories, brands, colours and sizes. */
  prepare(bill: Bill): ShopRow[] {
    const stamp = () => this.write.stamp(bill);
    // The set drops repeated names and keeps the first place of each, so `sort_order` has no gaps:
    // A, B, A become A with 0 and B with 1. The ids are remembered on the way.
    const named = (names: Iterable<string>, known: Map<string, string>) =>
      [...new Set(names)].map((name, index) => {
        const columns = { ...stamp(), name, sort_order: index };
        known.set(name, columns.id);
        return columns;
      });
    const categoryNames = [...SYSTEM_SEED_CATEGORY_NAMES, ...GARMENTS.map(({ category }) => category)];
    const colourNames = [...SYSTEM_SEED_COLOR_NAMES, ...COLOURS.map(({ name }) => name)];
    const sizeNames = [...SYSTEM_SEED_SIZE_NAMES, ...GARMENTS.flatMap(({ sizes }) => sizes)];
    // Colours that only the system's seed names bring have no code here, and get null.
    const hexCodes = new Map(COLOURS.map(({ name, hex }) => [name, hex]));
    const brands = BRANDS.map((name, index) => ({
      ...stamp(),
      name,
      sort_order: index,
      pinyin: deriveFullPinyin(name),
    }));
    this.brands.push(...brands.map(({ id }) => id));
    return [
      ...named(categoryNames, this.categories).map((columns) => row(ProductCategory, columns)),
      ...brands.map((columns) => row(Brand, columns)),
      ...named(colourNames, this.colours).map((columns) =>
        row(Color, { ...columns, hex_code: hexCodes.get(columns.name) ?? null }),
      ),
      ...named(sizeNames, this.sizes).map((columns) => row(Size, columns)),
    ];
  }

  /** A new style of the supplier with all of its SKUs, but no more than `mostSkus`. */
  file(bill: Bill, supplier: Supplier, mostSkus: number): FiledProduct {
    // The random numbers come from one seeded source that the whole business shares. A draw that
    // is added, dropped or moved here changes everything generated after it.
    const { random, write } = this;
    const garment = random.pick(GARMENTS);
    // Drawn before the SKUs, whose rows refer to both the id and the business id of the product.
    const head = write.head(bill);
    const product = this.design(garment, head.business_id, supplier);
    // The cut falls on the last colours, as the specs run colour by colour. Of 3 colours in 4
    // sizes, a limit of 10 leaves the third colour only 2 sizes. A limit of 0 files a style
    // without SKUs.
    const specs = this.specsOf(garment).slice(0, mostSkus);
    // Drawn once for the style, so that its product and its SKUs either all have barcodes or all
    // have none.
    const hasBarcodes = random.chance(0.3);
    const skuRows = specs.map(([colorName, sizeName]) => {
      const skuHead = write.head(bill);
      const code = composeSkuCode(product.code, colorName, sizeName);
      const businessId = skuHead.business_id;
      const sku = { product, businessId, code, colorName, sizeName, stock: new Map() };
      product.skus.push(sku);
      // Has to precede the row below, whose barcode number is the size of this map: the first SKU
      // gets 1.
      this.skus.set(businessId, sku);
      return row(ProductSku, {
        ...skuHead,
        product_id: head.id,
        product_business_id: product.businessId,
        sku: code,
        color_id: idOf(this.colours, colorName),
        size_id: idOf(this.sizes, sizeName),
        barcode: hasBarcodes ? barcodeOf(this.skus.size) : null,
        cost_price: product.cost,
        retail_price: product.retailPrice,
        is_pack_price: product.pack !== undefined,
        origin_bill_no: bill.billNo || null,
      });
    });
    // `design` counted the products before this step and the hang tag counts them after it. The
    // first style therefore has code number 1001 and hang tag number 9000000001.
    this.products.push(product);
    supplier.products.push(product);

    const productRow = row(ProductTable, {
      ...head,
      code: product.code,
      pinyin: deriveProductNamePinyin(product.code) ?? null,
      // The barcode on the hang tag, which all SKUs of the style share.
      barcode: hasBarcodes ? barcodeOf(HANG_TAGS + this.products.length) : null,
      status: 'active',
      images: '[]',
      category_id: idOf(this.categories, garment.category),
      brand_id: random.chance(0.4) ? random.pick(this.brands) : null,
      cost_price: product.cost,
      retail_price: product.retailPrice,
      price1: product.wholesalePrice,
      is_pack_price: product.pack !== undefined,
      spec_mode: garment.sizes.length > 0 ? 'multi' : 'single',
      measure_unit: product.measureUnit,
      origin_bill_no: bill.billNo || null,
    });
    // The product's row comes first, since the other rows refer to it.
    return {
      product,
      rows: [productRow, ...this.packRows(bill, product), ...skuRows, ...this.supplierRows(bill, product)],
    };
  }

  private design(
    garment: Garment,
    businessId: string,
    supplier: Supplier,
  ): Product & { readonly skus: Sku[] } {
    const { random, products } = this;
    const [lowest, highest] = garment.cost;
    // Drawing between doubled bounds and halving gives steps of half a yuan. A draw of 31 makes a
    // cost of 15.5, a wholesale price of 21 and a retail price of 39, both rounded up.
    const cost = random.between(lowest * 2, highest * 2) / 2;
    // Styles 0 to 9 get the first season, 10 to 19 the second, and after the last season it starts
    // over.
    const season = SEASONS[Math.floor(products.length / STYLES_PER_SEASON) % SEASONS.length];
    return {
      businessId,
      code: `${season}${FIRST_CODE_NUMBER + products.length}${garment.name}`,
      supplier,
      cost,
      wholesalePrice: Math.ceil(cost * 1.3),
      retailPrice: Math.ceil(cost * 2.5),
      measureUnit: garment.measureUnit ?? null,
      pack: garment.pack && {
        isPackPrice: true,
        packRatio: garment.pack.ratio,
        packUnitName: garment.pack.unitName,
      },
      skus: [],
    };
  }

  private specsOf({ sizes }: Garment): (readonly [colorName: string, sizeName: string])[] {
    if (sizes.length === 0) return [[ONE_COLOUR, ONE_SIZE]];
    const colours = this.random.sample(COLOURS, this.random.between(2, MOST_COLOURS));
    return colours.flatMap(({ name }) => sizes.map((size) => [name, size] as const));
  }

  private packRows(bill: Bill, { businessId, pack }: Product): ShopRow[] {
    // Goods sold only by the base unit need no conversion row.
    if (!pack?.packRatio || !pack.packUnitName) return [];
    return [
      row(ProductUnitConversion, {
        ...this.write.stamp(bill),
        product_business_id: businessId,
        pack_unit_name: pack.packUnitName,
        pack_ratio: pack.packRatio,
      }),
    ];
  }

  /** The supplier's price. It stays the same, so that no purchase has to change it. */
  private supplierRows(bill: Bill, product: Product): ShopRow[] {
    // A function, because the product's row and those of the SKUs each need a head of their own.
    const link = () => ({
      ...this.write.head(bill),
      product_business_id: product.businessId,
      supplier_id: product.supplier.id,
      supplier_price: product.cost,
      is_default: true,
      is_pack_price: product.pack !== undefined,
      pack_ratio: product.pack?.packRatio ?? null,
      pack_unit_name: product.pack?.packUnitName ?? null,
    });
    // Reads `product.skus`, so `file` must have filled it before: a style with 6 SKUs gives 7
    // rows.
    return [
      row(ProductSupplier, link()),
      ...product.skus.map(({ businessId }) =>
        row(ProductSkuSupplier, { ...link(), sku_business_id: businessId }),
      ),
    ];
  }
}

export function stockOf({ stock }: Sku, shopId: string): PreciseCost {
  return stock.get(shopId) ?? NO_STOCK;
}

function idOf(ids: ReadonlyMap<string, string>, name: string): string {
  // A missing name stops the run here, rather than leaving a row without its reference.
  const id = ids.get(name);
  if (id === undefined) throw new Error(`${name} has not been filed`);
  return id;
}

function barcodeOf(number: number): string {
  // Pads to ten digits, so 7 becomes 6900000000007. Hang tag numbers already have ten, which keeps
  // them apart from the SKUs' lower numbers.
  return BARCODE_PREFIX + String(number).padStart(10, '0');
}
