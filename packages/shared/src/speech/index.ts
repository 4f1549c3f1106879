export * from './asr-text.ts';
export * from './code-spans.ts';
export * from './matrix-plan.ts';
export * from './measured-decimals.ts';
export { extractAndConvertNumbers, readSpokenNumbers } from './number-readings.ts';
export {
  CHINESE_DIGIT_SEQUENCE_MAP,
  CHINESE_MAGNITUDE_UNIT_REGEX,
  CHINESE_ZERO_CHAR_REGEX,
  chineseToArabic,
  DECIMAL_MARKER_PATTERN,
  normalizeNumericText,
  normalizeSpokenDigitSequences,
} from './numbers.ts';
export * from './order-quantities.ts';
export * from './purpose-handlers.ts';
export * from './purposes.ts';
export * from './size-suffix.ts';
export * from './sku-attributes.ts';
export * from './spoken-sizes.ts';
export {
  isPureSpokenOrArabicDigitKeyword,
  isVoiceOrderCodeLike,
  normalizeProductCodeChars,
  normalizeProductSearchKeyword,
  PRODUCT_CODE_DIGIT_MAP,
  VOICE_ORDER_CODE_TOKEN_REGEX,
} from './voice-order.ts';
