import { PURCHASE_OCR_COLUMN_MAPPINGS } from './header-vocabulary.ts';

/** One labelled value that was read on a purchase document or a hang-tag. */
export interface IdentifierField {
  readonly name: string;
  readonly value?: string | null | undefined;
}

export const PURCHASE_OCR_CANONICAL_STYLE = '款号';
export const PURCHASE_OCR_CANONICAL_DESCRIPTOR = '名称';
export const PURCHASE_OCR_CANONICAL_PRODUCT = '商品';
/** The columns that name the goods. */
export const PURCHASE_OCR_GOODS_HEADERS: readonly string[] = [
  PURCHASE_OCR_CANONICAL_STYLE,
  PURCHASE_OCR_CANONICAL_DESCRIPTOR,
  PURCHASE_OCR_CANONICAL_PRODUCT,
];
/** The columns that name the goods, their colour and their size. */
export const PURCHASE_OCR_SKU_HEADERS: readonly string[] = [...PURCHASE_OCR_GOODS_HEADERS, '颜色', '尺码'];
export const PURCHASE_OCR_AMOUNT_HEADERS: readonly string[] = ['金额', '小计', '合计'];
export const PURCHASE_OCR_FIGURE_HEADERS: readonly string[] = [
  '数量',
  '单价',
  ...PURCHASE_OCR_AMOUNT_HEADERS,
];

export function sortFieldNames(names: Iterable<string>): readonly string[] {
  return [...new Set(names)].sort((a, b) => a.localeCompare(b, 'zh'));
}

function headerWordsOf(canonical: string): readonly string[] {
  const words = [...PURCHASE_OCR_COLUMN_MAPPINGS].filter(([, meaning]) => meaning === canonical);
  return sortFieldNames(words.map(([word]) => word));
}

export const PURCHASE_OCR_STYLE_FIELD_NAMES = headerWordsOf(PURCHASE_OCR_CANONICAL_STYLE);
export const PURCHASE_OCR_PRODUCT_FIELD_NAMES = headerWordsOf(PURCHASE_OCR_CANONICAL_PRODUCT);
export const PURCHASE_OCR_DESCRIPTOR_FIELD_NAMES = headerWordsOf(PURCHASE_OCR_CANONICAL_DESCRIPTOR);
export const PURCHASE_OCR_TAG_LINE_FIELD_NAMES = sortFieldNames([
  ...PURCHASE_OCR_STYLE_FIELD_NAMES,
  ...PURCHASE_OCR_PRODUCT_FIELD_NAMES,
]);

export const PURCHASE_OCR_STYLE_FIELD_NAME_SET: ReadonlySet<string> = new Set(
  PURCHASE_OCR_TAG_LINE_FIELD_NAMES,
);
export const PURCHASE_OCR_DESCRIPTOR_FIELD_NAME_SET: ReadonlySet<string> = new Set(
  PURCHASE_OCR_DESCRIPTOR_FIELD_NAMES,
);

export function normalizePurchaseOcrFieldName(name: string): string {
  return name.trim();
}

export function isPurchaseOcrStyleFieldName(name: string): boolean {
  return PURCHASE_OCR_STYLE_FIELD_NAME_SET.has(normalizePurchaseOcrFieldName(name));
}

export function isPurchaseOcrDescriptorFieldName(name: string): boolean {
  return PURCHASE_OCR_DESCRIPTOR_FIELD_NAME_SET.has(normalizePurchaseOcrFieldName(name));
}

/** Only the first field with one of the names counts, also when it is blank. */
export function readPurchaseOcrFieldValue(
  fields: readonly IdentifierField[],
  names: readonly string[],
): string {
  return fields.find(({ name }) => names.includes(normalizePurchaseOcrFieldName(name)))?.value?.trim() ?? '';
}
