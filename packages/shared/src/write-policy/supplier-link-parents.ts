/*
 * Judges a SKU's link to a supplier before it is written, in two independent steps that read no
 * database. The caller looks up the parent rows and the existing link and passes them in. One
 * function checks that the references are present and agree with those rows, the other that no
 * different link holds the same SKU and supplier. Both normalise ids with `textOf` before
 * comparing them, and both let a deleted link pass.
 */
import { SYNC_ERROR_CODES } from '../errors/sync-codes.ts';
import { buildSkuSupplierIdentityKey } from '../sync/identity-conflicts.ts';
import { textOf } from '../text/values.ts';
import type { SyncGuardResult } from './push-guards.ts';

export interface SupplierLinkRefs {
  readonly productBusinessId?: unknown;
  readonly skuBusinessId?: unknown;
  readonly supplierId?: unknown;
}

/** The rows that a link's references lead to. */
export interface SupplierLinkParents {
  readonly product?: object | null | undefined;
  readonly sku?: { readonly productBusinessId?: unknown } | null | undefined;
  readonly supplier?: { readonly tenantId?: unknown } | null | undefined;
}

/**
 * The order counts: the first blank reference in this list is the one reported, so a record that
 * names nothing is refused for productBusinessId.
 */
const REFERENCES = ['productBusinessId', 'skuBusinessId', 'supplierId'] as const;

/** Whether a link of a SKU to a supplier hangs on a product, its own SKU and a supplier of the tenant. */
export function evaluateProductSkuSupplierParentIntegrity({
  tenantId,
  refs,
  resolved,
  linkIsDeleted,
}: {
  readonly tenantId: string;
  readonly refs: SupplierLinkRefs;
  readonly resolved: SupplierLinkParents;
  readonly linkIsDeleted?: boolean | null | undefined;
}): SyncGuardResult {
  // Comes before the references are read, so a deletion that carries none of them passes. Only
  // `true` counts; null and undefined go on to the checks.
  if (linkIsDeleted === true) return { ok: true };
  // Past this check all three ids are non-empty. The SKU comparison below relies on it: a SKU row
  // without a product id gives '' and so can't equal `productId`.
  const missing = REFERENCES.find((field) => textOf(refs[field]) === '');
  if (missing !== undefined) {
    return {
      ok: false,
      code: SYNC_ERROR_CODES.REQUIRED_FIELD_MISSING,
      field: missing,
      message: `Missing ${missing} in product_sku_suppliers record`,
    };
  }
  const productId = textOf(refs.productBusinessId);
  const skuId = textOf(refs.skuBusinessId);
  const supplierId = textOf(refs.supplierId);
  if (!resolved.product) {
    return orphan('productBusinessId', `Product parent not found for productBusinessId=${productId}`);
  }
  if (!resolved.sku) return orphan('skuBusinessId', `SKU parent not found for skuBusinessId=${skuId}`);
  if (textOf(resolved.sku.productBusinessId) !== productId) {
    return orphan(
      'skuBusinessId',
      `SKU skuBusinessId=${skuId} does not belong to productBusinessId=${productId}`,
    );
  }
  // An absent supplier and one of another tenant get the same refusal. The tenant id is compared
  // as it is, without `textOf`.
  if (resolved.supplier?.tenantId !== tenantId) {
    return orphan('supplierId', `Supplier not found for supplierId=${supplierId} in tenant ${tenantId}`);
  }
  return { ok: true };
}

/**
 * Parent failures share one code and differ in `field` and message; a blank reference has its own
 * code above.
 */
function orphan(field: (typeof REFERENCES)[number], message: string): SyncGuardResult {
  return { ok: false, code: SYNC_ERROR_CODES.FK_VIOLATION, field, message };
}

export type SupplierLinkIdentityVerdict =
  | { readonly ok: true }
  | {
      readonly ok: false;
      /** The business id of the live link between this SKU and this supplier. */
      readonly canonicalBusinessId: string;
      readonly conflictValue: string;
      readonly message: string;
    };

/** A SKU has one live link to a supplier. A link without a full identity is left to the other checks. */
export function evaluateProductSkuSupplierIdentityConflict(link: {
  readonly linkIsDeleted?: boolean | null | undefined;
  readonly skuBusinessId?: unknown;
  readonly supplierId?: unknown;
  readonly incomingBusinessId?: unknown;
  readonly canonicalHeadBusinessId?: unknown;
}): SupplierLinkIdentityVerdict {
  const skuBusinessId = textOf(link.skuBusinessId);
  const supplierId = textOf(link.supplierId);
  const incomingBusinessId = textOf(link.incomingBusinessId);
  const canonicalBusinessId = textOf(link.canonicalHeadBusinessId);
  const isIdentified = skuBusinessId !== '' && supplierId !== '' && incomingBusinessId !== '';
  // With head 'l1', an incoming 'l2' is a second link and conflicts, while an incoming 'l1' is the
  // same link written again. An empty head means that nothing holds the pair.
  const isTaken = canonicalBusinessId !== '' && canonicalBusinessId !== incomingBusinessId;
  if (link.linkIsDeleted === true || !isIdentified || !isTaken) return { ok: true };

  // Takes the trimmed ids, because the key builder doesn't trim: 's1 ' and 'v1' become 's1::v1'
  // here.
  const conflictValue = buildSkuSupplierIdentityKey(skuBusinessId, supplierId);
  return {
    ok: false,
    canonicalBusinessId,
    conflictValue,
    message: `SKU supplier link already exists for ${conflictValue}`,
  };
}
