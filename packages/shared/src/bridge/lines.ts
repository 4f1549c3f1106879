import type { SpecMode } from '../sku/sku-state.ts';

/** A colour and a size that the user named on a line. */
export interface SpecRegistration {
  readonly colorName: string;
  readonly sizeName: string;
}

/** Quantity and price are those of the unit being sold: packs and the price of a pack with `sellByPack`. */
export interface LineAllocation {
  readonly skuBusinessId: string;
  readonly registration?: SpecRegistration;
  readonly quantity: number;
  readonly unitPrice: number;
}

interface PricedItem {
  readonly quantity: number;
  readonly unitPrice: number;
  readonly sellByPack?: boolean;
  /** The cells of a line with several colours or sizes. */
  readonly allocations?: readonly LineAllocation[];
}

/** A line of a sale or an exchange. */
export interface SaleItem extends PricedItem {
  readonly productId: string;
}

/** A line of a purchase order or a purchase return. */
export interface PurchaseItem extends PricedItem {
  readonly productBusinessId: string;
}

export interface PackFields {
  readonly isPackPrice: boolean;
  readonly packRatio: number | null;
  readonly packUnitName: string | null;
}

/** The fields about the goods that the lines of all listed documents share. */
export interface DocumentLineGoods extends PackFields {
  /** Present when the unit must be shown beside a price. */
  readonly baseUnitName?: string;
  readonly productCode: string;
  readonly sku: string;
  readonly colorName: string;
  readonly sizeName: string;
}

/** Units and packs of a product. */
export interface ProductUnits {
  readonly specMode: SpecMode;
  readonly baseUnitName: string | null;
  /** The id of a continuous unit, for goods that are measured. */
  readonly measureUnit: string | null;
  readonly packRatio: number | null;
  readonly packUnitName: string | null;
}
