export * from './base.ts';
export * from './deposits.ts';
export * from './linked-allocations.ts';
export * from './manual.ts';
export type { MoneyFlowParams } from './params.ts';
export * from './purchases.ts';
export * from './sales.ts';
