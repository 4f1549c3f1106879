export type { PurchaseOrderParams } from './create-order.ts';
export * from './desk/index.ts';
export * from './event-fields.ts';
export * from './order-service.ts';
export type { PurchaseLine, PurchaseNewProductDraft } from './purchase-line.ts';
export * from './return-service.ts';
