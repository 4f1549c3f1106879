export * from './create-input.ts';
export type { SaleCapture, SaleTerms } from './create-local.ts';
export * from './event-fields.ts';
export type { AcceptedSale } from './online-sale.ts';
export * from './sales-order-service.ts';
