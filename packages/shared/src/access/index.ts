export * from './permissions.ts';
export * from './sensitive-values.ts';
