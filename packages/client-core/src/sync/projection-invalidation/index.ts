export type { ProjectionDeleteContext } from './delete-context.ts';
export * from './stage-invalidation.ts';
