export * from './product-index.ts';
