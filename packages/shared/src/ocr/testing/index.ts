export * from './goods.ts';
export * from './purchase-notes.ts';
export * from './sales-orders.ts';
export * from './table-text.ts';
