export * from './permissions.ts';
export * from './refusals.ts';
export * from './sensitive-values.ts';
