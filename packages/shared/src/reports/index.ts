export * from './amount-allocation.ts';
