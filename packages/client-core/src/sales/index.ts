export * from './cancel/index.ts';
export type { SalesOrderCancelParams } from './cancel/cancel-local.ts';
export type {
  ChainedReceiptAllocationItem,
  ReceiptAllocationCandidate,
  ReceiptAllocationRequest,
} from './cancel/receipt-allocation.ts';
export * from './cash-sale/index.ts';
export * from './cash-sale-input.ts';
export * from './create-input.ts';
export type { SaleCapture, SaleTerms } from './create-local.ts';
export * from './event-fields.ts';
export * from './line-builder/index.ts';
export type { AcceptedSale, CancelledSale } from './online-sale.ts';
export * from './return-sources/index.ts';
export * from './sales-order-service.ts';
export * from './submit-checks.ts';
