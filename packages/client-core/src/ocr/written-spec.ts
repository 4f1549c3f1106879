import { PRODUCT_CODE_SIZE_TERMS } from '@marwinto/shared/naming';
import { isPurchaseOcrSizeMatrixHeader } from '@marwinto/shared/ocr';

export interface WrittenSpec {
  readonly colorName?: string | undefined;
  readonly sizeName?: string | undefined;
}

const FORMS = [
  /^(?<color>.*\p{Script=Han})[\s/／,，;；、(（-]+(?<size>[A-Z0-9.]+(?:[(（/][A-Z0-9]+)?[码米]?|均码)[)）]?$/iu,
  /^(?<color>.*\p{Script=Han})(?<size>\d+码|\d{2,3}|\d{2}[A-H]|\d*[SMLXF]+码?|均码)$/iu,
  /^(?<size>[A-Z0-9]+码?|均码)[\s/／,，、-]+(?<color>\p{Script=Han}.*)$/iu,
  /^(?<size>\d*[SMLXF]+码?|\d+码|均码)$/iu,
];

/** Parts a colour and a size that share a cell: "黑色/41". Goods in 黑/白 keep their colour, and "L" is a size. */
export function separateSpec(spec: WrittenSpec): WrittenSpec {
  const { colorName, sizeName } = spec;
  if (colorName && sizeName) return spec;
  const text = colorName ?? sizeName ?? '';
  const { color, size = '' } = FORMS.map((form) => form.exec(text)?.groups).find(Boolean) ?? {};
  const isSize =
    PRODUCT_CODE_SIZE_TERMS.has(size.replace(/码$/, '').toUpperCase()) || isPurchaseOcrSizeMatrixHeader(size);
  return isSize ? { colorName: color, sizeName: size } : spec;
}
