import { SalesExchange, SalesExchangeOutDetail, SalesExchangeReturnDetail } from '../database/index.ts';
import { defineEventFields } from '../documents/index.ts';

export const salesExchangeEvents = defineEventFields(SalesExchange, [
  'tenantId',
  'shopId',
  'billNo',
  'sequence',
  'eventType',
  'isLatest',
  'eventId',
  'prevEventId',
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
  'status',
  'remark',
  'operatedBy',
  'createdBy',
  'isDeleted',
  'cancelledAt',
  'cancelledBy',
  'cancelledReason',
]);

const lineFields = [
  'tenantId',
  'shopId',
  'exchangeId',
  'billNo',
  'lineBusinessId',
  'sequence',
  'eventType',
  'isLatest',
  'eventId',
  'prevEventId',
  'skuBusinessId',
  'productBusinessId',
  'productCode',
  'sku',
  'colorName',
  'sizeName',
  'quantity',
  'unitPrice',
  'amount',
  'unitCostSnapshot',
  'totalCost',
  'isPackPrice',
  'packRatio',
  'packUnitName',
  'sortOrder',
  'isDeleted',
] as const;

export const salesExchangeReturnDetailEvents = defineEventFields(SalesExchangeReturnDetail, [
  ...lineFields,
  'reason',
  'originalDetailId',
]);

export const salesExchangeOutDetailEvents = defineEventFields(SalesExchangeOutDetail, lineFields);
