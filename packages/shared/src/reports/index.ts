export * from './amount-allocation.ts';
export * from './metrics/index.ts';
