export { noticeOfAdjustment } from './adjustments.ts';
export * from './pull.ts';
export * from './rejection.ts';
