export * from './preorders.ts';
export * from './sale-copies.ts';
