export * from './recorded-goods.tsx';
export * from './recorded-products.ts';
