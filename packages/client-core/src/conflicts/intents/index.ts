export * from './build.ts';
export {
  buildOrderBillAggregateKey,
  buildSingleConflictIntent,
  tenantOfConflict,
} from './identities.ts';
export { isOrderIntentKind } from './merging.ts';
export { enrichRejectedMutation } from './rejections.ts';
export type * from './types.ts';
