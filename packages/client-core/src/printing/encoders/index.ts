export * from './escp2-page.ts';
export { drawQrCode } from './qr-raster.ts';
export * from './select.ts';
export { allocateTableColumnWidths } from './table-columns.ts';
