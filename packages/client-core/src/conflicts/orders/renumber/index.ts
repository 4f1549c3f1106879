export * from './plan.ts';
export * from './renumber.ts';
