export * from './recorded-shop.ts';
