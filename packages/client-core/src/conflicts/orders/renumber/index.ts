export * from './money.ts';
export * from './plan.ts';
export * from './renumber.ts';
