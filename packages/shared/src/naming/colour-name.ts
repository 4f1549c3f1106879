import { cleanAttributeName } from '../sku/sku-code.ts';
import { hasChineseCharacter } from '../text/chinese.ts';
import { pinyinKeyOf } from './pinyin.ts';

const COLOR_SUFFIX = '色';

export function stripColorSuffix(name: string): string {
  const cleaned = cleanAttributeName(name);
  if (cleaned.length <= 1 || !cleaned.endsWith(COLOR_SUFFIX)) return cleaned;
  return cleaned.slice(0, -COLOR_SUFFIX.length).trim();
}

export function specValuePinyinKey(
  name: string,
  options?: { readonly stripColorSuffix?: boolean | undefined },
): string {
  const base = options?.stripColorSuffix ? stripColorSuffix(name) : cleanAttributeName(name);
  return hasChineseCharacter(base) ? pinyinKeyOf(base) : base.toLowerCase();
}

export function colorNamePinyinKey(name: string): string {
  return specValuePinyinKey(name, { stripColorSuffix: true });
}

/** Names that sound alike are one colour: 兰 is how 蓝 is often written by hand. */
export function isSameColorName(a: string, b: string): boolean {
  if (cleanAttributeName(a) === cleanAttributeName(b)) return true;
  const strippedA = stripColorSuffix(a);
  const strippedB = stripColorSuffix(b);
  if (strippedA === strippedB) return true;
  const key = colorNamePinyinKey(strippedA);
  return key !== '' && key === colorNamePinyinKey(strippedB);
}

/** Each looser test runs only when the stricter one found nothing in the whole list. */
export function findColorAttributeByName<Entry extends { readonly name: string }>(
  name: string,
  available: readonly Entry[],
): Entry | undefined {
  const cleaned = cleanAttributeName(name);
  if (cleaned === '') return undefined;
  const stripped = stripColorSuffix(cleaned);
  const key = colorNamePinyinKey(stripped);
  return (
    available.find((entry) => cleanAttributeName(entry.name) === cleaned) ??
    available.find((entry) => stripColorSuffix(entry.name) === stripped) ??
    (key === '' ? undefined : available.find((entry) => colorNamePinyinKey(entry.name) === key))
  );
}
