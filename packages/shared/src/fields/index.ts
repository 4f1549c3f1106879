export * from './decimals.ts';
export * from './fields.ts';
