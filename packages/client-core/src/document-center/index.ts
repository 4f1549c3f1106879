export type { DocumentCardData } from './document-card.ts';
export { listDocumentTimelineAdmin } from './document-timeline.ts';
export { listOperationLogsAdmin, listOperatorNames } from './operation-logs.ts';
export { ensureStatementShareReady, ensureTicketShareReady } from './share-readiness.ts';
export * from './timeline.ts';
export {
  buildDocumentTimelineQuery,
  DOCUMENT_TABLES,
  type DocumentTimelineAnchor,
  type DocumentTimelineOptions,
  type DocumentTimelineQuery,
} from './timeline-sql.ts';
