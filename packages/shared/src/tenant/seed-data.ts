/*
 * Recognises a tenant's preset colours, sizes, category and stock product, and refuses changes to
 * the first three. The name checks end in holdsName, which trims the input and looks it up in
 * short lists, partly built from the shared SKU constants; the product code is compared directly.
 * The assert functions return quietly for a name that is not preset and otherwise throw an Error
 * with a Chinese message.
 */
import { DEFAULT_SKU_IDENTIFIERS } from '../sku/sku-code.ts';
import { SKIP_SKU_ATTRIBUTE_NAMES } from '../sku/spec-axis-labels.ts';

export const UNCATEGORIZED_CATEGORY_NAME = '未分类';
/** The code of the preset product that sells stock as such. */
export const INVENTORY_SALE_PRODUCT_CODE = '库存';
export const SYSTEM_SEED_PROTECTED_ERROR_CODE = 'SYSTEM_SEED_PROTECTED';

export const SYSTEM_SEED_COLOR_NAMES: readonly string[] = [
  DEFAULT_SKU_IDENTIFIERS.COLOR_NAME,
  SKIP_SKU_ATTRIBUTE_NAMES.COLOR,
];
export const SYSTEM_SEED_SIZE_NAMES: readonly string[] = [
  DEFAULT_SKU_IDENTIFIERS.SIZE_NAME,
  SKIP_SKU_ATTRIBUTE_NAMES.SIZE,
];
export const SYSTEM_SEED_CATEGORY_NAMES: readonly string[] = [UNCATEGORIZED_CATEGORY_NAME];

type Name = string | null | undefined;

export function isSystemSeedColorName(name: Name): boolean {
  return holdsName(SYSTEM_SEED_COLOR_NAMES, name);
}

export function isSystemSeedSizeName(name: Name): boolean {
  return holdsName(SYSTEM_SEED_SIZE_NAMES, name);
}

export function isSystemSeedCategoryName(name: Name): boolean {
  return holdsName(SYSTEM_SEED_CATEGORY_NAMES, name);
}

/** Every attribute that is no colour is a size. */
export function isSystemSeedAttributeName(type: string, name: Name): boolean {
  return type === 'color' ? isSystemSeedColorName(name) : isSystemSeedSizeName(name);
}

/** Master data of other types, such as customer tags, has no seed rows. */
export function isSystemSeedMasterDataName(type: string, name: Name): boolean {
  if (type === 'category') return isSystemSeedCategoryName(name);
  // The type must be tested first: isSystemSeedAttributeName takes whatever is not 'color' for a
  // size, so without the test a customer tag called '均码' would count as seed data.
  return (type === 'color' || type === 'size') && isSystemSeedAttributeName(type, name);
}

export function isInventorySaleProductCode(code: Name): boolean {
  // A null or undefined code gives undefined here, which does not equal the constant, so the
  // answer is false.
  return code?.trim() === INVENTORY_SALE_PRODUCT_CODE;
}

export function systemSeedProductProtectedMessage(code: string): string {
  return `「${code.trim()}」是系统预置商品，不可修改或删除`;
}

export function assertSystemSeedAttributeMutable(type: string, name: Name, action: string): void {
  if (!isSystemSeedAttributeName(type, name)) return;
  // The name is trimmed as it was for the match, so ' 不分色 ' is quoted as 「不分色」.
  throw new Error(`不允许${action === 'create' ? '创建' : '删除'}系统预留的「${name?.trim()}」`);
}

export function assertSystemSeedMasterDataMutable(type: string, name: Name, action: string): void {
  if (!isSystemSeedMasterDataName(type, name)) return;
  throw new Error(action === 'update' ? '系统预置数据不可修改' : '系统预置数据不可删除');
}

function holdsName(names: readonly string[], name: Name): boolean {
  // Null, undefined and the empty string are turned away before trim is called. The whole trimmed
  // name must match, so '均色1' is not found by way of '均色'.
  return !!name && names.includes(name.trim());
}
