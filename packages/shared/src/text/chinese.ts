const CHINESE_CHARACTER = /[\u4e00-\u9fff]/;

export function hasChineseCharacter(text: string): boolean {
  return CHINESE_CHARACTER.test(text);
}
