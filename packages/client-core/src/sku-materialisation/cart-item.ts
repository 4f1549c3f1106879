import type { sceneMaterialization } from '@marwinto/shared/documents';
import type { CartLinePricing, MatrixSkuPrice } from '@marwinto/shared/pricing';
import type { LineCustomFields, SkuState, SpecMode } from '@marwinto/shared/sku';
import type { LinePackFields, ProductMeasureFields } from '@marwinto/shared/units';

/** The documents whose lines name goods that the catalogue may still lack. */
export type MaterializationScene = keyof typeof sceneMaterialization;

/** One line of a document as it is entered: a product with one SKU, or with quantities by colour and size. */
export interface CartItem extends LinePackFields, ProductMeasureFields {
  readonly id?: string | undefined;
  readonly productBusinessId?: string | null | undefined;
  readonly productCode?: string | null | undefined;
  readonly skuBusinessId?: string | null | undefined;
  readonly isNewProduct?: boolean | undefined;
  /** The product is created together with the document. */
  readonly isNewProductDraft?: boolean | undefined;
  readonly specMode?: SpecMode | undefined;
  readonly skuState?: SkuState | undefined;
  /** The quantity in base units, over all SKUs of the line. */
  readonly quantity: number;
  readonly unitPrice?: number | null | undefined;
  readonly linePricing?: CartLinePricing | undefined;
  /** The product's SKUs in the catalogue, which price the cells that have no price of their own. */
  readonly skus?: readonly MatrixSkuPrice[] | undefined;
  readonly customFields?: LineCustomFields | undefined;
  readonly colorName?: string | null | undefined;
  readonly sizeName?: string | null | undefined;
  /** The line of the original document that is returned. */
  readonly originalDetailId?: string | undefined;
  /** The stock that was on the books when a line without matrix was counted. */
  readonly bookQuantitySnapshot?: number | undefined;
  readonly inventory?: number | undefined;
}

const INVENTORY_SALE_FIELD = 'inventorySale';
const DISPLAY_SKU_FIELD = 'displaySku';

/** Stock sold as such, under the name by which the customer knows it. */
export function isInventorySale({ customFields }: Pick<CartItem, 'customFields'>): boolean {
  return customFields?.[INVENTORY_SALE_FIELD] === true;
}

export function displaySkuOf(item: CartItem): string | undefined {
  const text = isInventorySale(item) ? item.customFields?.[DISPLAY_SKU_FIELD] : undefined;
  return typeof text === 'string' && text !== '' ? text : undefined;
}

export function productLabelOf({ productCode }: Pick<CartItem, 'productCode'>): string {
  return productCode || '未命名商品';
}
