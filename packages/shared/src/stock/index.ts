export * from './book-drift.ts';
export * from './check-integrity.ts';
export * from './delete-zeroing.ts';
export * from './movement-sign.ts';
export * from './transfer-shops.ts';
