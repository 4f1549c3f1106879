export type { SaleAttemptRecord } from './attempt-store.ts';
export * from './attempts.ts';
export * from './commit.ts';
export * from './payload.ts';
export * from './same-sale.ts';
