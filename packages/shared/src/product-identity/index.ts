export * from './barcode-scan.ts';
export * from './catalogue-plan.ts';
export * from './intent-match.ts';
export * from './loose-pinyin.ts';
export * from './name-suggestion-limits.ts';
export * from './name-suggestions.ts';
export * from './recall-plan.ts';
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
export * from './spoken-identity.ts';
export * from './spu-code.ts';
export * from './typed-words.ts';
