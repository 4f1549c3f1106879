export * from './batch-products.tsx';
export * from './product-batch.ts';
