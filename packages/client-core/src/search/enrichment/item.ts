import type { SkuPriceSummary } from '@marwinto/shared/pricing';
import type { MediaReference } from '@marwinto/shared/server-api';
import type { SpecMode } from '@marwinto/shared/sku';
import type { ProductStatus } from '@marwinto/shared/vocabulary';

export interface ProductSearchSku {
  readonly id: string;
  readonly sku: string;
  readonly colorId: string;
  readonly sizeId: string;
  /** Empty when the colour is none or unknown. */
  readonly colorName: string;
  readonly sizeName: string;
  readonly costPrice: number | null;
  readonly retailPrice: number | null;
  readonly inventory: number;
  /** The price of the request's supplier. */
  readonly supplierPrice?: number | null | undefined;
}

/** How a product's quantities and prices are shown. */
export interface ProductReadPack {
  readonly isPackPrice: boolean;
  readonly packRatio: number | null;
  readonly packUnitName: string | null;
  readonly measureUnit: string | null;
  readonly baseUnitName?: string;
  readonly showBaseUnitPriceSuffix?: true;
}

export interface ProductSearchColor {
  readonly id: string;
  readonly name: string;
}

export interface ProductSearchSize extends ProductSearchColor {
  readonly sortOrder: number;
}

export interface ProductSearchSupplier {
  readonly id: string;
  readonly name: string;
  readonly price?: number;
}

/** A product as every search and every browse returns it. */
export interface ProductSearchItem {
  readonly id: string;
  readonly productBusinessId: string;
  /** The SKU that stands for the product where none is chosen. */
  readonly skuId?: string;
  readonly productCode: string;
  readonly barcode?: string;
  readonly status: ProductStatus;
  readonly categoryId: string | null;
  readonly categoryName: string;
  readonly skuCount: number;
  readonly retailPrice: number | null;
  readonly costPrice: number | null;
  /** The stock in the shop of the request; 0 without one. */
  readonly inventory: number;
  readonly isUniformProduct: boolean;
  readonly specMode: SpecMode;
  readonly axis1Label: string | null;
  readonly axis2Label: string | null;
  readonly baseUnitName?: string;
  readonly imageMediaRef?: MediaReference;
  readonly createdAt: number;
  readonly productColors: readonly ProductSearchColor[];
  readonly productSizes: readonly ProductSearchSize[];
  readonly costPriceSummary?: SkuPriceSummary;
  readonly retailPriceSummary?: SkuPriceSummary;
  readonly readPack: ProductReadPack;
  readonly skus: readonly ProductSearchSku[];
  readonly supplierId?: string;
  readonly supplierName?: string;
  readonly allSuppliers?: readonly ProductSearchSupplier[];
  readonly supplierPrice?: number | undefined;
  /** The price with which the one on a recognised purchase line is compared. */
  readonly comparisonPrice?: number | null;
}
