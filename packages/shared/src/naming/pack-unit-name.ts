import { pinyinKeyOf } from './pinyin.ts';

/** The form in which pack unit names are compared. */
export function normalizePackUnitName(value: unknown): string {
  return typeof value === 'string' ? value.replace(/\s+/g, '').toLowerCase() : '';
}

export function packUnitPinyinKey(value: unknown): string {
  return pinyinKeyOf(normalizePackUnitName(value));
}

/** Heard and recognised names often hold another character of the same reading. */
export function isSamePackUnitName(spokenUnit: unknown, catalogPackUnitName: unknown): boolean {
  const spoken = normalizePackUnitName(spokenUnit);
  const catalog = normalizePackUnitName(catalogPackUnitName);
  if (spoken === '' || catalog === '') return false;
  return spoken === catalog || pinyinKeyOf(spoken) === pinyinKeyOf(catalog);
}
