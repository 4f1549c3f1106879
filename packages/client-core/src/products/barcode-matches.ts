import { type Database, eq } from '@marwinto/object-store';
import { isExactProductBarcodeIdentityMatch, normalizeStoredProductBarcode } from '@marwinto/shared/naming';
import type { MediaReference } from '@marwinto/shared/server-api';
import { latestByTenant, Product } from '../database/index.ts';
import { parseMediaReferences } from '../reads/index.ts';

export interface ProductBarcodeMatch {
  /** Null for a product that is only being entered. */
  readonly productBusinessId: string | null;
  readonly code: string;
  readonly imageMediaRef: MediaReference | undefined;
  readonly source: 'cart' | 'archive';
}

export interface SiblingDraft {
  readonly code?: string | null | undefined;
  readonly barcode?: string | null | undefined;
  readonly images?: readonly MediaReference[] | undefined;
}

export interface ProductBarcodeCheck {
  readonly tenantId: string;
  readonly barcode: string;
  /** The product that is being edited. */
  readonly excludeProductBusinessId?: string | undefined;
  /** The other new products of the same bill. */
  readonly siblings?: readonly SiblingDraft[] | undefined;
}

const EMPTY_CODE_LABEL = '（无款号）';

/** The products that carry the barcode already. Several may. */
export function findProductBarcodeMatches(
  database: Database,
  { tenantId, barcode, excludeProductBusinessId, siblings = [] }: ProductBarcodeCheck,
): ProductBarcodeMatch[] {
  const stored = normalizeStoredProductBarcode(barcode);
  if (!stored) return [];
  const products = latestByTenant(database, Product, tenantId, eq('barcode', stored))
    .rows()
    .filter((product) => product.business_id !== excludeProductBusinessId);
  return [
    ...products.map((product) => ({
      productBusinessId: product.business_id,
      code: product.code || EMPTY_CODE_LABEL,
      imageMediaRef: parseMediaReferences(product.images)[0],
      source: 'archive' as const,
    })),
    ...matchSiblingDraftBarcodes(stored, siblings),
  ];
}

function matchSiblingDraftBarcodes(
  barcode: string,
  siblings: readonly SiblingDraft[],
): ProductBarcodeMatch[] {
  return siblings
    .filter((draft) => isExactProductBarcodeIdentityMatch(barcode, draft.barcode))
    .map((draft) => ({
      productBusinessId: null,
      code: draft.code?.trim() || EMPTY_CODE_LABEL,
      imageMediaRef: draft.images?.[0],
      source: 'cart',
    }));
}
