import {
  InventoryCheck,
  InventoryCheckDetail,
  InventoryTransfer,
  InventoryTransferDetail,
} from '../database/index.ts';
import { DOCUMENT_FIELDS, DOCUMENT_LINE_FIELDS, defineEventFields } from '../documents/index.ts';

export const inventoryCheckEvents = defineEventFields(InventoryCheck, [
  ...DOCUMENT_FIELDS,
  'checkDate',
  'totalQuantity',
  'diffQuantity',
  'diffAmount',
  'completedAt',
  'completedBy',
]);

export const inventoryCheckDetailEvents = defineEventFields(InventoryCheckDetail, [
  ...DOCUMENT_LINE_FIELDS,
  'checkId',
  'bookQuantity',
  'actualQuantity',
  'costPrice',
  'remark',
]);

export const inventoryTransferEvents = defineEventFields(InventoryTransfer, [
  ...DOCUMENT_FIELDS,
  'billDate',
  'sourceShopId',
  'targetShopId',
  'totalQuantity',
  'totalLines',
]);

export const inventoryTransferDetailEvents = defineEventFields(InventoryTransferDetail, [
  ...DOCUMENT_LINE_FIELDS,
  'transferId',
  'quantity',
  'unitCostSnapshot',
  'totalCost',
  'remark',
]);
