import { fnv1a32 } from '../text/digest.ts';

/*
 * A deleted partner's row stays, but what tells partners apart is free for a new one. The values that take its place
 * follow from the row's id alone, so every device writes the same.
 */

const HASH_STARTS = [0x811c9dc5, 0x9e3779b9];
const HASH_DIGITS = 7;
/** The longest phone that is synchronised. */
const MAX_PHONE_LENGTH = 20;

export const DELETED_SUPPLIER_PREFIX = '__deleted_supplier__';

/** Stands before the supplier's name in the log entry about the deletion. */
export const SUPPLIER_DELETION = '删除供应商: ';

export const DELETED_PARTNER_SUFFIX = '(已删除)';

export function formatPartnerDisplayName(name: string, deleted: boolean): string {
  return deleted ? `${name} ${DELETED_PARTNER_SUFFIX}` : name;
}

export function buildDeletedSupplierName(recordId: string): string {
  return `${DELETED_SUPPLIER_PREFIX}${tombstoneSuffix(recordId)}`;
}

/** The text that replaces a deleted customer's phone and mobile number. */
export function buildDeletedCustomerPhone(recordId: string): string {
  return `__del_${tombstoneSuffix(recordId)}`.slice(0, MAX_PHONE_LENGTH);
}

export function buildDeletedCustomerMemberNo(recordId: string): string {
  return `__deleted_customer__${tombstoneSuffix(recordId)}`;
}

function tombstoneSuffix(recordId: string): string {
  const id = recordId.trim();
  if (id === '') throw new Error('recordId is required to build partner tombstone values');
  return HASH_STARTS.map((start) => fnv1a32(id, start).toString(36).padStart(HASH_DIGITS, '0')).join('');
}

/** Documents keep the name that a supplier had when they were written; its present name goes before. */
export function resolveSupplierDisplayName(headerSnapshotName: string, masterName?: string): string {
  return masterName?.trim() || headerSnapshotName.trim() || '未知供应商';
}

export function applySupplierMasterNamesToRanking<
  Row extends { readonly supplierId: string; readonly supplierName: string },
>(rows: readonly Row[], masterNameById: ReadonlyMap<string, string>): Row[] {
  return rows.map((row) => ({
    ...row,
    supplierName: resolveSupplierDisplayName(row.supplierName, masterNameById.get(row.supplierId)),
  }));
}
