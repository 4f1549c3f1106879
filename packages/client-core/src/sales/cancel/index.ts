export * from './linked-receipts.ts';
export * from './void-cascade.ts';
export * from './voided-money.ts';
