export * from './amount-allocation.ts';
export * from './customer-goods/index.ts';
export * from './metrics/index.ts';
