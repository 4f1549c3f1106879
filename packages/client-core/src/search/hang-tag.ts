import type { Database } from '@marwinto/object-store';
import type { OptionalText } from '@marwinto/shared/naming';
import { resolveBarcodeScanMatch } from '@marwinto/shared/product-identity';
import { type MediaReference, parseFirstProductImageRef } from '@marwinto/shared/server-api';
import { fetchProductsByBarcodes } from '../reads/index.ts';

/** A live product that carries a scanned barcode. */
export interface BarcodeScanCandidate {
  readonly code: string;
  readonly barcode: string | null;
  readonly productBusinessId: string;
  readonly retailPrice: number | null;
  readonly imageMediaRef?: MediaReference;
}

type ScannedProduct = Pick<BarcodeScanCandidate, 'productBusinessId' | 'code' | 'barcode'>;

export type LiveBarcodeResolution =
  | { readonly kind: 'miss' }
  | { readonly kind: 'hit'; readonly hit: { readonly productBusinessId: string; readonly identity: string } }
  | {
      readonly kind: 'ambiguous';
      readonly identity: string;
      readonly candidates: readonly ScannedProduct[];
    };

export function lookupBarcodeScanCandidates(
  database: Database,
  tenantId: string,
  barcodes: readonly OptionalText[],
): readonly BarcodeScanCandidate[] {
  return fetchProductsByBarcodes(database, tenantId, barcodes).map((product) => {
    const imageMediaRef = parseFirstProductImageRef(product.images);
    return {
      code: product.code,
      barcode: product.barcode,
      productBusinessId: product.business_id,
      retailPrice: product.retail_price,
      ...(imageMediaRef && { imageMediaRef }),
    };
  });
}

/** Finds the product of a barcode. Several with the same one are for the user to choose from. */
export function resolveLiveBarcodeIdentity(
  scanned: OptionalText,
  candidates: readonly ScannedProduct[],
): LiveBarcodeResolution {
  const match = resolveBarcodeScanMatch(scanned, candidates);
  switch (match.status) {
    case 'miss':
      return { kind: 'miss' };
    case 'hit': {
      const { productBusinessId, identity } = match;
      return { kind: 'hit', hit: { productBusinessId, identity } };
    }
    case 'ambiguous': {
      const matching = match.candidates.map(({ productBusinessId, code, barcode }) => ({
        productBusinessId,
        code,
        barcode: barcode ?? null,
      }));
      return { kind: 'ambiguous', identity: match.identity, candidates: matching };
    }
  }
}
