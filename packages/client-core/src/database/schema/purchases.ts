import { type Database, date, eq, number, text, textOf } from '@marwinto/object-store';
import type { DocumentEventType } from '@marwinto/shared/documents';
import { ProductSku } from './catalogue.ts';
import { documentLineModel, documentModel, listEvents, orderModel } from './document-models.ts';
import { findLatestByBusinessId, listHistoryByBillNo } from './versions.ts';

export class PurchaseOrder extends orderModel('purchase_orders', {
  bill_date: date,
  supplier_id: text.indexed,
  supplier_name: text,
  total_amount: number,
  discount_amount: number,
  /** The amount that the shop owes the supplier for the order. */
  final_amount: number,
  paid_amount: number,
}) {
  static getOrdersByOperator(database: Database, tenantId: string, operatorId: string) {
    return listEvents(database, PurchaseOrder, tenantId, 'created', eq('operated_by', operatorId));
  }

  static getCancelledOrdersByUser(database: Database, tenantId: string, userId: string) {
    return listEvents(database, PurchaseOrder, tenantId, 'cancelled', eq('cancelled_by', userId));
  }
}

export class PurchaseOrderDetail extends documentLineModel('purchase_order_details', {
  order_id: text,
  quantity: number,
  unit_price: number,
  /** The total of the line, and the cost of the goods when they enter the stock. */
  amount: number,
  barcode: text.optional,
  remark: text.optional,
}) {
  get order() {
    return this.related(PurchaseOrder, this.orderId);
  }

  /** The SKU as it is now; the line itself keeps the names of its day. */
  get productSku() {
    if (!this.skuBusinessId) return null;
    return findLatestByBusinessId(this.collection.database, ProductSku, this.tenantId, this.skuBusinessId);
  }

  static listDetailEventsByBillNo(database: Database, tenantId: string, billNo: string) {
    return listHistoryByBillNo(database, PurchaseOrderDetail, { tenantId, billNo });
  }
}

export class PurchaseReturn extends documentModel('purchase_returns', {
  /** No version of this client says 'approved', but those of others may. */
  event_type: textOf<DocumentEventType | 'approved'>(),
  bill_date: date,
  supplier_id: text.indexed,
  supplier_name: text,
  total_amount: number,
  /** The row of the purchase order that the goods came with, if one was named. */
  original_order_id: text.optional,
}) {
  get isApproval() {
    return this.eventType === 'approved';
  }

  get canBeCancelled() {
    return !this.isCancelled;
  }

  static getReturnsByOperator(database: Database, tenantId: string, operatorId: string) {
    return listEvents(database, PurchaseReturn, tenantId, 'created', eq('operated_by', operatorId));
  }
}

export class PurchaseReturnDetail extends documentLineModel('purchase_return_details', {
  return_id: text,
  sku_business_id: text.optional.indexed,
  quantity: number,
  unit_price: number,
  /** The amount that the supplier credits for the line. */
  amount: number,
  /** The cost of the goods that leave the stock. */
  unit_cost_snapshot: number.optional,
  total_cost: number.optional,
  reason: text.optional,
  original_detail_id: text.optional,
}) {
  get purchaseReturn() {
    return this.related(PurchaseReturn, this.returnId);
  }

  static listDetailEventsByBillNo(database: Database, tenantId: string, billNo: string) {
    return listHistoryByBillNo(database, PurchaseReturnDetail, { tenantId, billNo });
  }
}
