export { isBlockingCardAction, isDecisionCardAction } from '../screen-agent/cards.ts';
export * from './card-builders.ts';
export * from './card-checks.ts';
export * from './card-coercion.ts';
export * from './card-payloads.ts';
export * from './chat-messages.ts';
export * from './chat-state.ts';
export {
  ANALYTICS_COLUMN_LABELS,
  remapAnalyticsAxisDisplayLabel,
  resolveAnalyticsDisplayLabel,
} from './column-labels.ts';
export {
  isRenderableListRowsPayload,
  isRenderableTableCardPayload,
  normalizeListRowsPayload,
  normalizeTableCardPayload,
  resolveSqlDisplayColumns,
} from './table-card.ts';
