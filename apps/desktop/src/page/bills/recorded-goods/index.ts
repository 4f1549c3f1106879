export * from './recorded-bill.tsx';
export * from './recorded-products.ts';
