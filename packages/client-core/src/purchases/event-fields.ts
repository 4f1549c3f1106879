import {
  PurchaseOrder,
  PurchaseOrderDetail,
  PurchaseReturn,
  PurchaseReturnDetail,
} from '../database/index.ts';
import { DOCUMENT_FIELDS, DOCUMENT_LINE_FIELDS, defineEventFields } from '../documents/index.ts';

export const purchaseOrderEvents = defineEventFields(PurchaseOrder, [
  ...DOCUMENT_FIELDS,
  'supplierId',
  'supplierName',
  'billDate',
  'totalQuantity',
  'totalAmount',
  'discountAmount',
  'finalAmount',
  'paidAmount',
  'originalOrderId',
]);

export const purchaseOrderDetailEvents = defineEventFields(PurchaseOrderDetail, [
  ...DOCUMENT_LINE_FIELDS,
  'orderId',
  'quantity',
  'unitPrice',
  'amount',
  'barcode',
  'remark',
]);

export const purchaseReturnEvents = defineEventFields(PurchaseReturn, [
  ...DOCUMENT_FIELDS,
  'supplierId',
  'supplierName',
  'billDate',
  'totalQuantity',
  'totalAmount',
  'originalOrderId',
]);

export const purchaseReturnDetailEvents = defineEventFields(PurchaseReturnDetail, [
  ...DOCUMENT_LINE_FIELDS,
  'returnId',
  'quantity',
  'unitPrice',
  'unitCostSnapshot',
  'totalCost',
  'amount',
  'originalDetailId',
  'reason',
]);
