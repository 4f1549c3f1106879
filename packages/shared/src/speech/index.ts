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
export {
  isPureSpokenOrArabicDigitKeyword,
  isVoiceOrderCodeLike,
  normalizeProductCodeChars,
  normalizeProductSearchKeyword,
  PRODUCT_CODE_DIGIT_MAP,
  VOICE_ORDER_CODE_TOKEN_REGEX,
} from './voice-order.ts';
