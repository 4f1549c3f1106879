import {
  extractItemNoRecallFragments,
  extractItemNoTokens,
  extractProductChineseName,
} from '../naming/item-number.ts';
import { MAX_PINYIN_LENGTH, pinyinLettersOf, readingsOf } from '../naming/pinyin.ts';
import { canonicalizeProductCodeIdentityKey, type OptionalText } from '../naming/product-code.ts';

/** A product as a person says, types or has it recognised: an item number, a name, or both. */
export interface SpokenProductIdentity {
  readonly raw: string;
  readonly codeKey: string;
  readonly itemNos: readonly string[];
  readonly itemNoKeys: readonly string[];
  readonly itemNoRecallKeys: readonly string[];
  readonly chineseName: string;
  readonly namePinyin: string | undefined;
  readonly namePinyinSyllables: readonly string[];
}

export function deriveProductNamePinyinSyllables(text: OptionalText): readonly string[] {
  return syllablesOf(extractProductChineseName(text));
}

/** The value of a product's `pinyin` field. */
export function deriveProductNamePinyin(text: OptionalText): string | undefined {
  return joinSyllables(deriveProductNamePinyinSyllables(text));
}

export function parseSpokenProductIdentity(text: OptionalText): SpokenProductIdentity {
  const raw = text?.trim() ?? '';
  const codeKey = canonicalizeProductCodeIdentityKey(raw);
  const itemNos = extractItemNoTokens(codeKey);
  const chineseName = extractProductChineseName(raw);
  const namePinyinSyllables = syllablesOf(chineseName);
  return {
    raw,
    codeKey,
    itemNos,
    itemNoKeys: itemNos,
    itemNoRecallKeys: extractItemNoRecallFragments(codeKey),
    chineseName,
    namePinyin: joinSyllables(namePinyinSyllables),
    namePinyinSyllables,
  };
}

function syllablesOf(chineseName: string): readonly string[] {
  if (chineseName === '') return [];
  return readingsOf(chineseName)
    .map(pinyinLettersOf)
    .filter((syllable) => syllable !== '');
}

function joinSyllables(syllables: readonly string[]): string | undefined {
  return syllables.join('').slice(0, MAX_PINYIN_LENGTH) || undefined;
}
