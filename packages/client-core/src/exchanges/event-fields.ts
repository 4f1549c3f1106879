import { SalesExchange, SalesExchangeOutDetail, SalesExchangeReturnDetail } from '../database/index.ts';
import { DOCUMENT_FIELDS, DOCUMENT_LINE_FIELDS, defineEventFields } from '../documents/index.ts';

export const salesExchangeEvents = defineEventFields(SalesExchange, [
  ...DOCUMENT_FIELDS,
  'billDate',
  'customerId',
  'customerName',
  'returnTotalAmount',
  'outTotalAmount',
  'netAmount',
  'discountAmount',
  'totalQuantity',
  'paidAmount',
  'paymentMethod',
  'originalOrderId',
]);

const lineFields = [
  ...DOCUMENT_LINE_FIELDS,
  'exchangeId',
  'quantity',
  'unitPrice',
  'amount',
  'unitCostSnapshot',
  'totalCost',
] as const;

export const salesExchangeReturnDetailEvents = defineEventFields(SalesExchangeReturnDetail, [
  ...lineFields,
  'reason',
  'originalDetailId',
]);

export const salesExchangeOutDetailEvents = defineEventFields(SalesExchangeOutDetail, lineFields);
