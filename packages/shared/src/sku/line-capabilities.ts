import { hasAllPermissions, PURCHASE_PRICE_PERMISSION } from '../access/permissions.ts';

/** A product made inside a sales order also gets its purchase price there. */
export const SALES_PRODUCT_DRAFT_REQUIRED_PERMISSIONS = [
  'goods.product.create',
  PURCHASE_PRICE_PERMISSION,
] as const;

export type MatrixCatalogCapability =
  { readonly allowed: true } | { readonly allowed: false; readonly reason: 'catalog_entry_locked' };

export type UnresolvedSpecDefault = 'book' | 'zero';

/** The quantity that a spec added to a line takes until one is given: the book quantity, or zero. */
export const UNRESOLVED_SPEC_ADD: Readonly<Partial<Record<string, UnresolvedSpecDefault>>> = {
  inventoryCheck: 'book',
  purchaseReturn: 'zero',
  salesExchangeReturn: 'zero',
  salesExchangeOut: 'zero',
  inventoryTransfer: 'zero',
};

/** Set in a line's custom fields when a single-spec product counts its quantity through a matrix. */
export const SKU_QUANTITY_MODE_LOCKED_FIELD = 'skuQuantityModeLocked';

export type LineCustomFields = Readonly<Record<string, unknown>>;

export function canCreateSalesProductDraft(permissions: readonly string[] | null | undefined): boolean {
  return hasAllPermissions(permissions ?? [], SALES_PRODUCT_DRAFT_REQUIRED_PERMISSIONS);
}

export function getMatrixCatalogCapability(
  lockedIds: readonly string[] | null | undefined,
  entryId: string,
): MatrixCatalogCapability {
  return lockedIds?.includes(entryId)
    ? { allowed: false, reason: 'catalog_entry_locked' }
    : { allowed: true };
}

export function canMutateMatrixCatalogEntry(
  lockedIds: readonly string[] | null | undefined,
  entryId: string,
): boolean {
  return getMatrixCatalogCapability(lockedIds, entryId).allowed;
}

export function resolveUnresolvedSpecDefault(scene: string): UnresolvedSpecDefault | undefined {
  return UNRESOLVED_SPEC_ADD[scene];
}

export function isSkuQuantityModeLocked(customFields: LineCustomFields | null | undefined): boolean {
  return customFields?.[SKU_QUANTITY_MODE_LOCKED_FIELD] === true;
}

export function withSkuQuantityModeLocked(
  customFields: LineCustomFields | null | undefined,
): LineCustomFields {
  return { ...customFields, [SKU_QUANTITY_MODE_LOCKED_FIELD]: true };
}

export function withoutSkuQuantityModeLocked(
  customFields: LineCustomFields | null | undefined,
): LineCustomFields | undefined {
  const { [SKU_QUANTITY_MODE_LOCKED_FIELD]: _lock, ...others } = customFields ?? {};
  return Object.keys(others).length > 0 ? others : undefined;
}
