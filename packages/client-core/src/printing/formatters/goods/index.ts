export * from './inventory.ts';
export {
  PurchaseOrderFormatter,
  type PurchaseOrderPrintOptions,
  PurchaseReturnFormatter,
  type PurchaseReturnPrintOptions,
} from './purchase.ts';
export * from './sales-exchange.ts';
