import { RETURN_MARK } from './return-words.ts';

/** A pattern whose first match is taken out of a text, and what it is called in the reason. */
export type LabeledPattern = readonly [pattern: RegExp, label: string];

export interface CleanedText {
  readonly value: string;
  readonly corrected: boolean;
  readonly reason?: string | undefined;
  readonly original: string;
}

export const PURCHASE_OCR_SUSPECTED_RETURN_MARKER_WARNING = '款号含退货标记，请确认是否为退货行';

const STYLE_PREFIX_CLEANABLE_FIELDS: ReadonlySet<string> = new Set([
  '款号',
  '货号',
  '商品编号',
  '编号',
  '条码',
]);

const BRACKETED = String.raw`[[【(（](?:[^[\]【】()（）退]*退[^[\]【】()（）]*|${RETURN_MARK}|[-－—–])[\])】）]`;
export const RETURN_IN_BRACKETS = new RegExp(`^${BRACKETED}|${BRACKETED}$`);
/** The mark in "退 A123", "减：退货A123" and "-A123". */
export const RETURN_BEFORE_NUMBER = new RegExp(`^(?:${RETURN_MARK}[\\s:：]*|[-－—–−]\\s*)+(?=[A-Za-z0-9])`);
const RETURN_BEHIND_NUMBER = new RegExp(`(?<=[A-Za-z0-9])[\\s—–/*-]*${RETURN_MARK}\\*?$`);
const RETURN_BESIDE_NUMBER = new RegExp(`${RETURN_BEFORE_NUMBER.source}|^退$|${RETURN_BEHIND_NUMBER.source}`);

const STYLE_RETURN_MARKER_STRIP_PATTERNS: readonly LabeledPattern[] = [
  [new RegExp(`^${BRACKETED}\\s*`), '前缀括号退货标记'],
  [new RegExp(`\\s*${BRACKETED}$`), '后缀括号退货标记'],
  [RETURN_BEFORE_NUMBER, '前缀退货标记'],
  [new RegExp(`退货$|${RETURN_BEHIND_NUMBER.source}`), '后缀退货标记'],
];

const BRACKET_PREFIX_PATTERNS: readonly LabeledPattern[] = [
  [/^\[.*?\]/, '方括号标记'],
  [/^【.*?】/, '全角方括号标记'],
  [/^\(.*?\)/, '圆括号标记'],
  [/^（.*?）/, '全角圆括号标记'],
];

const STYLE_FIELD_PATTERNS: readonly LabeledPattern[] = [
  ...STYLE_RETURN_MARKER_STRIP_PATTERNS,
  [/^补(?=[A-Za-z0-9])/, '补货标记'],
  [/^新(?=[A-Za-z0-9])/, '新品标记'],
  ...BRACKET_PREFIX_PATTERNS,
];

export function isPurchaseOcrStyleIdentifierField(fieldName: string): boolean {
  return STYLE_PREFIX_CLEANABLE_FIELDS.has(fieldName);
}

export function detectSuspectedReturnMarkerInStyleField(value: string): boolean {
  return RETURN_IN_BRACKETS.test(value) || RETURN_BESIDE_NUMBER.test(value);
}

export function stripLabeledPatterns(
  value: string,
  patterns: readonly LabeledPattern[],
): { readonly value: string; readonly reasons: readonly string[] } {
  let text = value.trim();
  const reasons: string[] = [];
  for (const [pattern, label] of patterns) {
    const match = pattern.exec(text)?.[0];
    if (!match) continue;
    text = text.replace(pattern, '').trim();
    reasons.push(`移除${label}: "${match}"`);
  }
  return { value: text, reasons };
}

/** Removes marks of a line, which belong neither to the code nor to the name. */
export function cleanBusinessPrefixes(value: string, fieldName: string): CleanedText {
  const patterns = isPurchaseOcrStyleIdentifierField(fieldName)
    ? STYLE_FIELD_PATTERNS
    : BRACKET_PREFIX_PATTERNS;
  const { value: cleaned, reasons } = stripLabeledPatterns(value, patterns);
  return {
    value: cleaned,
    corrected: reasons.length > 0,
    reason: reasons.join('; ') || undefined,
    original: value,
  };
}
