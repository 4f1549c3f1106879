export { exchangeRows } from './exchanges.ts';
export * from './rows.ts';
export { saleRows } from './sales.ts';
export { cancelVersions } from './voids.ts';
