export * from './barcode-scan.ts';
export * from './catalogue-plan.ts';
export * from './colour-name.ts';
export * from './intent-match.ts';
export {
  codeContainsItemNo,
  extractItemNoRecallFragments,
  extractItemNoTokens,
  extractProductChineseName,
  hasItemNo,
  ITEM_NO_EXCLUDED_TOKENS,
  ITEM_NO_MIN_LENGTH,
  ITEM_NO_YEAR_TOKENS,
  type ItemNoCandidates,
  type ItemNoCounts,
  type ItemNoDecision,
  type ItemNoMatchMode,
  type ItemNoResolution,
  isItemNoExcludedToken,
  isItemNoSizeFragment,
  isItemNoTieBreakNoise,
  resolveItemNoCandidates,
  selectItemNo,
} from './item-number.ts';
export * from './loose-pinyin.ts';
export * from './name-suggestions.ts';
export * from './pack-unit-name.ts';
export * from './partner-loose-pinyin.ts';
export {
  deriveFullPinyin,
  derivePinyinFirstLetters,
  derivePinyinInitials,
  MAX_PINYIN_LENGTH,
} from './pinyin.ts';
export * from './product-code.ts';
export * from './purchase-ocr-fields.ts';
export * from './purchase-ocr-identity.ts';
export * from './recall-plan.ts';
export * from './refinement-hints.ts';
export * from './sales-match.ts';
export * from './scan-confirmation.ts';
export type { ProductSearchRankingSignals, ProductSearchScene } from './scene-tier.ts';
export {
  buildProductSearchIntent,
  type ProductSearchIntent,
  type ProductSearchNTerm,
  resolveProductSearchIntentByItemNoRecall,
  withResolvedHProbe,
} from './search-intent.ts';
export * from './search-ranking.ts';
export * from './shop-activity.ts';
export * from './size-terms.ts';
export * from './spoken-identity.ts';
export * from './spu-code.ts';
export * from './voice-match.ts';
export * from './voice-order.ts';
