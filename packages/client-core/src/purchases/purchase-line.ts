import type { IdentifierField } from '@marwinto/shared/ocr';
import type { MatrixPricingState } from '@marwinto/shared/pricing';
import type { MediaReference } from '@marwinto/shared/server-api';
import type { SpecMode } from '@marwinto/shared/sku';
import type { LinePackFields, ProductMeasureFields } from '@marwinto/shared/units';
import type { CartItem } from '../sku-materialisation/index.ts';

/** A product as it was described while it was bought, to be created with the purchase. */
export interface PurchaseNewProductDraft extends LinePackFields, ProductMeasureFields {
  readonly productBusinessId: string;
  readonly productCode: string;
  readonly specMode: SpecMode;
  /** Whether the product itself is priced by the pack; its line can be entered otherwise. */
  readonly productIsPackPrice?: boolean | undefined;
  readonly lineQuantity?: number | undefined;
  readonly spuCostPrice?: number | null | undefined;
  readonly spuRetailPrice?: number | null | undefined;
  /** Prices by colour and size. */
  readonly pricing?: MatrixPricingState | null | undefined;
  readonly meta?:
    | {
        readonly barcode?: string | null | undefined;
        readonly description?: string | null | undefined;
        readonly images?: readonly MediaReference[] | undefined;
        readonly categoryId?: string | undefined;
        readonly baseUnitName?: string | undefined;
        readonly axis1Label?: string | undefined;
        readonly axis2Label?: string | undefined;
      }
    | undefined;
}

export interface PurchaseLine extends CartItem {
  /** Present with `isNewProductDraft`. */
  readonly purchaseNewProductDraft?: PurchaseNewProductDraft | undefined;
  /** The fields that identify the new product. */
  readonly identifierFields?: readonly IdentifierField[] | undefined;
}
