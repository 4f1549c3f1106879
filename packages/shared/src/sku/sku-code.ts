/*
 * Builds the text code of a SKU from a product code and two optional attribute names, and decides
 * which names are real ones. Composing compares with the default names exactly, whereas the checks
 * for registered names trim first and also turn down skip names. The functions keep no state and
 * share only the constants here.
 */
import { isSkipSkuAttributeName, type SkuSpecNames } from './spec-axis-labels.ts';

/**
 * sku-state.ts joins the two ids of a cell key with this as well, so a new value changes both SKU
 * codes and cell keys.
 */
export const CODE_SEPARATOR = '__';

export const CODE_CONFIG = {
  SEPARATOR: CODE_SEPARATOR,
  SUPPLIER_PREFIX: 'SUP',
  DEFAULT_SKU_SUFFIX: '默认',
  CLEAN_RULES: {
    removePrefix: ['补', '新', '特价'],
    removeSuffix: [/#.*$/, /（.*）$/, /\(.*\)$/],
    replaceChars: [
      [CODE_SEPARATOR, '_'],
      ['  ', ' '],
    ],
    trim: true,
  },
} as const;

export const DEFAULT_SKU_IDENTIFIERS = {
  COLOR_CODE: 'ONE_COLOR',
  SIZE_CODE: 'ONE_SIZE',
  COLOR_NAME: '均色',
  SIZE_NAME: '均码',
  SKU_SUFFIX: CODE_CONFIG.DEFAULT_SKU_SUFFIX,
} as const;

export function cleanAttributeName(name: string): string {
  return name.replaceAll(CODE_SEPARATOR, '_').trim();
}

/**
 * Runs each rule once, in order: the first matching prefix, the suffix patterns, then the
 * replacements. Cutting one suffix can expose another: 'A01（a）(b)' becomes 'A01（a）' here, and
 * cleanCode's next pass gives 'A01'.
 */
function cleanCodeOnce(code: string): string {
  const { removePrefix, removeSuffix, replaceChars } = CODE_CONFIG.CLEAN_RULES;
  const prefix = removePrefix.find((candidate) => code.startsWith(candidate)) ?? '';
  let cleaned = code.slice(prefix.length);
  for (const suffix of removeSuffix) cleaned = cleaned.replace(suffix, '');
  for (const [from, to] of replaceChars) cleaned = cleaned.replaceAll(from, to);
  return cleaned.trim();
}

/**
 * Cleans one segment of a product code. The rules run until nothing more matches: a segment that still held
 * the separator would split into other segments when the code is read back.
 */
export function cleanCode(code: string): string {
  let cleaned = code.trim();
  // The loop ends because a pass that changes the text also shortens it. '补新A01' loses one prefix
  // in each of two passes, and a third finds nothing to do.
  for (;;) {
    const next = cleanCodeOnce(cleaned);
    if (next === cleaned) return cleaned;
    cleaned = next;
  }
}

/** The default names are left out only when given exactly; skip names are ordinary names here. */
export function composeSkuCode(
  productCode: string,
  colorName?: string | null,
  sizeName?: string | null,
): string {
  const color = colorName ?? DEFAULT_SKU_IDENTIFIERS.COLOR_NAME;
  const size = sizeName ?? DEFAULT_SKU_IDENTIFIERS.SIZE_NAME;
  const segments = [productCode];
  if (color !== DEFAULT_SKU_IDENTIFIERS.COLOR_NAME) segments.push(cleanAttributeName(color));
  if (size !== DEFAULT_SKU_IDENTIFIERS.SIZE_NAME) segments.push(cleanAttributeName(size));
  // With both names left out, the suffix keeps the result from being the bare product code.
  if (segments.length === 1) segments.push(DEFAULT_SKU_IDENTIFIERS.SKU_SUFFIX);
  return segments.join(CODE_SEPARATOR);
}

export function generateDefaultSkuCode(productCode: string): string {
  return composeSkuCode(productCode);
}

export function isDefaultSkuByFields(sku: SkuSpecNames): boolean {
  return (
    sku.colorName === DEFAULT_SKU_IDENTIFIERS.COLOR_NAME && sku.sizeName === DEFAULT_SKU_IDENTIFIERS.SIZE_NAME
  );
}

/**
 * Compares only with the default of the name's own axis; null, undefined and blank names are not
 * registered.
 */
function isRegisteredName(name: string | null | undefined, defaultName: string): boolean {
  const trimmed = name?.trim() ?? '';
  return trimmed !== '' && trimmed !== defaultName && !isSkipSkuAttributeName(trimmed);
}

export function hasRegisteredSkuAttributes(sku: SkuSpecNames): boolean {
  return (
    isRegisteredName(sku.colorName, DEFAULT_SKU_IDENTIFIERS.COLOR_NAME) ||
    isRegisteredName(sku.sizeName, DEFAULT_SKU_IDENTIFIERS.SIZE_NAME)
  );
}

function registeredNameOrDefault(name: string | null | undefined, defaultName: string): string {
  return name && isRegisteredName(name, defaultName) ? cleanAttributeName(name) : defaultName;
}

export function normalizeRegisteredSkuAttributes(sku: SkuSpecNames): { colorName: string; sizeName: string } {
  return {
    colorName: registeredNameOrDefault(sku.colorName, DEFAULT_SKU_IDENTIFIERS.COLOR_NAME),
    sizeName: registeredNameOrDefault(sku.sizeName, DEFAULT_SKU_IDENTIFIERS.SIZE_NAME),
  };
}

/**
 * Checks against both defaults whatever the axis, so '均色' is reserved as a size name too.
 */
export function isReservedSkuAttributeName(name: string): boolean {
  const cleaned = cleanAttributeName(name.trim());
  return cleaned === DEFAULT_SKU_IDENTIFIERS.COLOR_NAME || cleaned === DEFAULT_SKU_IDENTIFIERS.SIZE_NAME;
}

/**
 * Both names must be skip names; '不分色' beside 'L' gives false.
 */
export function isPurchaseOcrSkuAbsentRow(colorName: unknown, sizeName: unknown): boolean {
  return isSkipSkuAttributeName(colorName) && isSkipSkuAttributeName(sizeName);
}
