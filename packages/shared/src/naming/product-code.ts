import { CODE_SEPARATOR } from '../sku/sku-code.ts';

export type OptionalText = string | null | undefined;

export const PRODUCT_CODE_CANONICAL_NORMALIZATION_VERSION = 2;
/** Counted in code points of the canonical form. */
export const STORED_PRODUCT_CODE_MAX_LENGTH = 50;
export const SKU_CODE_SEPARATOR = CODE_SEPARATOR;

/** Most codes are stored canonically, and a ranking canonicalises thousands of them. */
const ALREADY_CANONICAL = /^[!-`{-~\u4e00-\u9fff]+(?: [!-`{-~\u4e00-\u9fff]+)*$/;
const DASHES = /[\u2010-\u2015\u2212\ufe58\ufe63\uff0d]/g;
const INVISIBLE_CHARACTERS = /[\u00ad\u061c\u180e\u200b-\u200f\u202a-\u202e\u2060-\u206f\ufeff]/g;
const CONTROLS = /(?![\t\n\r])\p{Cc}/gu;
const ASCII_LOWER_CASE = /[a-z]+/g;
const WHITE_SPACE = /\s+/g;

export type ProductCodeNormalizationErrorCode =
  'EMPTY_PRODUCT_CODE' | 'PRODUCT_CODE_TOO_LONG' | 'INVALID_SKU_PREFIX';

export class ProductCodeNormalizationError extends Error {
  override readonly name = 'ProductCodeNormalizationError';
  readonly code: ProductCodeNormalizationErrorCode;

  constructor(code: ProductCodeNormalizationErrorCode, message: string) {
    super(message);
    this.code = code;
  }
}

/** Other letters stay: ß would become two. */
export function upperCaseAscii(text: string): string {
  return text.replace(ASCII_LOWER_CASE, (letters) => letters.toUpperCase());
}

/** The form by which a product code is known: two codes are the same product when their forms are equal. */
export function canonicalizeProductCodeIdentity(code: OptionalText): string {
  if (!code) return '';
  if (ALREADY_CANONICAL.test(code)) return code;
  const visible = code.normalize('NFKC').replace(INVISIBLE_CHARACTERS, '').replace(CONTROLS, '');
  return upperCaseAscii(visible.replace(DASHES, '-')).replace(WHITE_SPACE, ' ').trim();
}

export const canonicalizeProductCodeIdentityKey = canonicalizeProductCodeIdentity;

export function normalizeStoredProductCode(code: OptionalText): string {
  const canonical = canonicalizeProductCodeIdentity(code);
  if (canonical === '') throw new ProductCodeNormalizationError('EMPTY_PRODUCT_CODE', '商品款号不能为空');
  if (Array.from(canonical).length > STORED_PRODUCT_CODE_MAX_LENGTH) {
    throw new ProductCodeNormalizationError(
      'PRODUCT_CODE_TOO_LONG',
      `商品款号不能超过 ${STORED_PRODUCT_CODE_MAX_LENGTH} 个字符`,
    );
  }
  return canonical;
}

export function isSameStoredProductCode(a: OptionalText, b: OptionalText): boolean {
  return canonicalizeProductCodeIdentityKey(a) === canonicalizeProductCodeIdentityKey(b);
}

export function isWholeProductCodeExactMatch(keyword: OptionalText, productCode: OptionalText): boolean {
  const key = canonicalizeProductCodeIdentityKey(keyword);
  return key !== '' && key === canonicalizeProductCodeIdentityKey(productCode);
}

/** The texts under which an equality query finds the code, also where an older record kept another case. */
export function productCodeEqualityProbeValues(code: OptionalText): readonly string[] {
  const typed = code?.trim() ?? '';
  const canonical = canonicalizeProductCodeIdentity(typed);
  const probes = new Set([canonical, canonical.toLowerCase(), typed]);
  probes.delete('');
  return [...probes];
}

export function replaceProductCodePrefixInSku(skuCode: string, oldCode: string, newCode: string): string {
  const oldPrefix = oldCode + SKU_CODE_SEPARATOR;
  if (oldCode === '' || !skuCode.startsWith(oldPrefix) || skuCode.length === oldPrefix.length) {
    throw new ProductCodeNormalizationError('INVALID_SKU_PREFIX', `SKU 前缀与商品款号不一致: ${skuCode}`);
  }
  return normalizeStoredProductCode(newCode) + SKU_CODE_SEPARATOR + skuCode.slice(oldPrefix.length);
}

/** Invisible characters and controls stay: a barcode is compared as the scanner reads it. */
export function canonicalizeProductBarcodeIdentity(barcode: OptionalText): string {
  if (!barcode) return '';
  const spaced = barcode.normalize('NFKC').replace(DASHES, '-').replace(WHITE_SPACE, ' ').trim();
  return upperCaseAscii(spaced);
}

export function canonicalizeProductBarcodeIdentityKey(barcode: OptionalText): string {
  return canonicalizeProductBarcodeIdentity(barcode).toLowerCase();
}

export function normalizeStoredProductBarcode(barcode: OptionalText): string | undefined {
  return canonicalizeProductBarcodeIdentity(barcode) || undefined;
}

export function canonicalBarcodeIdentitiesForLookup(barcodes: Iterable<OptionalText>): readonly string[] {
  const identities = new Set<string>();
  for (const barcode of barcodes) {
    const identity = normalizeStoredProductBarcode(barcode);
    if (identity) identities.add(identity);
  }
  return [...identities];
}

export function isExactProductBarcodeIdentityMatch(probe: OptionalText, barcode: OptionalText): boolean {
  const probeKey = canonicalizeProductBarcodeIdentityKey(probe);
  return probeKey !== '' && probeKey === canonicalizeProductBarcodeIdentityKey(barcode);
}
