import { SalesOrder, SalesOrderDetail } from '../database/index.ts';
import { DOCUMENT_FIELDS, DOCUMENT_LINE_FIELDS, defineEventFields } from '../documents/index.ts';

export const salesOrderEvents = defineEventFields(SalesOrder, [
  ...DOCUMENT_FIELDS,
  'billDate',
  'totalAmount',
  'totalQuantity',
  'discountAmount',
  'pointsDiscountAmount',
  'finalAmount',
  'paidAmount',
  'paymentType',
  'paymentMethod',
  'customerId',
  'customerName',
  'originalOrderId',
]);

export const salesOrderDetailEvents = defineEventFields(SalesOrderDetail, [
  ...DOCUMENT_LINE_FIELDS,
  'orderId',
  'quantity',
  'unitPrice',
  'amount',
  'finalAmount',
  'unitCostSnapshot',
  'totalCost',
]);
