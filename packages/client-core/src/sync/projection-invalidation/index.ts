export { buildProjectionDeleteContext, type ProjectionDeleteContext } from './delete-context.ts';
export type { PulledRow } from './pulled-rows.ts';
export * from './stage-invalidation.ts';
