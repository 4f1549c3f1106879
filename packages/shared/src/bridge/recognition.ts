import type { AdminProductRecord } from './products.ts';

export interface RecognitionInput {
  readonly scene: 'sales' | 'purchase';
  /** A data URL of at most 28,000,000 characters. */
  readonly image: string;
}

/** A line that was read from a photographed document. */
export interface RecognizedDocumentRow {
  readonly label: string;
  readonly code: string;
  readonly productId: string | null;
  readonly candidateIds: readonly string[];
  readonly color?: string | null;
  readonly size?: string | null;
  /** Null when only a person can read it. */
  readonly quantity: number | null;
  readonly price: number | null;
  /** The server's price for a quantity in base units; of sales only. */
  readonly matchedBasePrice?: number | null;
  readonly priceUnit?: string | null;
  readonly unit?: string | null;
  /** The quantity as it is written. */
  readonly rawQuantity?: string | null;
  /** Why the goods may have gone back, or never come. */
  readonly suspectedReturnWarning?: string;
  /** The amount on the paper isn't quantity times price. */
  readonly hasAmountMismatch?: true;
  /** The goods went back to the supplier: they are no part of this purchase. */
  readonly isReturned?: true;
  /** The question to the user on a row that holds the note's own total, when the other rows don't add up to it. */
  readonly openTotal?: string;
}

export interface PurchaseImageRow {
  readonly code: string;
  readonly unitPrice?: number | null;
  readonly rawQuantity?: number | null;
  readonly rawUnit?: string | null;
  readonly rawPriceUnit?: string | null;
}

export interface PurchaseImageInput {
  /** Empty before a supplier is chosen. */
  readonly supplierId: string;
  readonly rows: readonly PurchaseImageRow[];
}

export interface PurchaseImageMatch {
  readonly products: readonly AdminProductRecord[];
  /** A product's id for each row, in their order. */
  readonly matches: readonly (string | null)[];
  /** For a row without a certain product, other products that it may mean, the likeliest first. */
  readonly candidates: readonly (readonly string[])[];
}
