export * from './dot-matrix-tables.ts';
export { buildSalesTotalsRows, type LineItemTotals } from './layout.ts';
export * from './rows.ts';
export { resolveEffectiveSalesBarcodeDisplay, type SalesTableMode } from './sales-layout.ts';
export { appendSalesLineItemTable, appendStandardLineItemTable } from './tables.ts';
