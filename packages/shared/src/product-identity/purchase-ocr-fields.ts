/** One labelled value that was read on a purchase document or a hang-tag. */
export interface IdentifierField {
  readonly name: string;
  readonly value?: string | null | undefined;
}

export const PURCHASE_OCR_CANONICAL_STYLE = '款号';
export const PURCHASE_OCR_CANONICAL_DESCRIPTOR = '名称';
export const PURCHASE_OCR_CANONICAL_PRODUCT = '商品';

/** Header words of the style number, misread ones included, in Chinese collation order. */
export const PURCHASE_OCR_STYLE_FIELD_NAMES: readonly string[] = [
  ...['货号', '货号/品名', '货名', '款号', '款号/货号', '软号'],
];

export const PURCHASE_OCR_DESCRIPTOR_FIELD_NAMES: readonly string[] = [
  ...['古称', '会际', '吉称', '名标', '名称', '名除', '品名', '商品名', '商品名称', '台称'],
  ...['音标', '音称', '音你', '育标', '育称'],
];

/** The style number's words together with those of the product column. */
export const PURCHASE_OCR_TAG_LINE_FIELD_NAMES: readonly string[] = [
  ...['高品', '货号', '货号/品名', '货名', '局品', '款号', '款号/货号', '面品', '软号', '商品'],
];

/** Only the first field with one of the names counts, also when it is blank. */
export function readPurchaseOcrFieldValue(
  fields: readonly IdentifierField[],
  names: readonly string[],
): string {
  return fields.find(({ name }) => names.includes(name.trim()))?.value?.trim() ?? '';
}
