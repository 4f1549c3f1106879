import { type Database, date, eq, model, number, text, textOf } from '@marwinto/object-store';
import { type DocumentEventType, isDocumentTerminalCancelled } from '@marwinto/shared/documents';
import { ProductSku } from './catalogue.ts';
import { documentHeader, documentLine } from './columns.ts';
import {
  ordersRecreatedFrom,
  versionAt,
  versionsOfBill,
  versionsOfEvent,
  versionsOfLine,
} from './document-versions.ts';
import { findLiveHead } from './product-heads.ts';

export class PurchaseOrder extends model('purchase_orders', {
  ...documentHeader,
  bill_date: date,
  supplier_id: text.indexed,
  supplier_name: text,
  total_amount: number,
  discount_amount: number,
  /** What the shop owes the supplier for the order. */
  final_amount: number,
  paid_amount: number,
  /** A version row of the order that this one was re-created from. */
  original_order_id: text.optional.indexed,
}) {
  get isLatestEvent() {
    return this.isLatest;
  }

  get isCreation() {
    return this.eventType === 'created';
  }

  get isCancellation() {
    return this.eventType === 'cancelled';
  }

  get isCancelled() {
    return isDocumentTerminalCancelled(this);
  }

  get canBeCancelled() {
    return this.status === 'confirmed' && !this.isCancelled;
  }

  getEventHistory() {
    return versionsOfBill(this.collection.database, PurchaseOrder, this.tenantId, this.billNo);
  }

  getStateAt(time: Date | number) {
    return versionAt(PurchaseOrder, this, time);
  }

  getOriginalOrder() {
    return this.related(PurchaseOrder, this.originalOrderId);
  }

  getRecreatedOrders() {
    return ordersRecreatedFrom(PurchaseOrder, this);
  }

  static getOrdersByOperator(database: Database, tenantId: string, operatorId: string) {
    return versionsOfEvent(database, PurchaseOrder, tenantId, 'created')
      .with(eq('operated_by', operatorId))
      .rows();
  }

  static getCancelledOrdersByUser(database: Database, tenantId: string, userId: string) {
    return versionsOfEvent(database, PurchaseOrder, tenantId, 'cancelled')
      .with(eq('cancelled_by', userId))
      .rows();
  }
}

export class PurchaseOrderDetail extends model('purchase_order_details', {
  ...documentLine,
  order_id: text,
  quantity: number,
  unit_price: number,
  /** Also what the goods cost when they enter the stock. */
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
    return findLiveHead(this.collection.database, ProductSku, this.tenantId, this.skuBusinessId);
  }

  get isCreation() {
    return this.eventType === 'created';
  }

  get isCancellation() {
    return this.eventType === 'cancelled';
  }

  get isModification() {
    return this.eventType === 'modified';
  }

  getEventHistory() {
    return versionsOfLine(PurchaseOrderDetail, this);
  }

  static listDetailEventsByBillNo(database: Database, tenantId: string, billNo: string) {
    return versionsOfBill(database, PurchaseOrderDetail, tenantId, billNo);
  }
}

export class PurchaseReturn extends model('purchase_returns', {
  ...documentHeader,
  /** No version of this client says 'approved', but those of others may. */
  event_type: textOf<DocumentEventType | 'approved'>(),
  bill_date: date,
  supplier_id: text.indexed,
  supplier_name: text,
  total_amount: number,
  /** The row of the purchase order that the goods came with, if one was named. */
  original_order_id: text.optional,
}) {
  get isLatestEvent() {
    return this.isLatest;
  }

  get isCreation() {
    return this.eventType === 'created';
  }

  get isCancellation() {
    return this.eventType === 'cancelled';
  }

  get isApproval() {
    return this.eventType === 'approved';
  }

  get isCancelled() {
    return isDocumentTerminalCancelled(this);
  }

  get canBeCancelled() {
    return !this.isCancelled;
  }

  getEventHistory() {
    return versionsOfBill(this.collection.database, PurchaseReturn, this.tenantId, this.billNo);
  }

  getStateAt(time: Date | number) {
    return versionAt(PurchaseReturn, this, time);
  }

  static getReturnsByOperator(database: Database, tenantId: string, operatorId: string) {
    return versionsOfEvent(database, PurchaseReturn, tenantId, 'created')
      .with(eq('operated_by', operatorId))
      .rows();
  }
}

export class PurchaseReturnDetail extends model('purchase_return_details', {
  ...documentLine,
  return_id: text,
  sku_business_id: text.optional.indexed,
  quantity: number,
  unit_price: number,
  /** What the supplier credits for the line. */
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

  get isCreation() {
    return this.eventType === 'created';
  }

  get isCancellation() {
    return this.eventType === 'cancelled';
  }

  get isModification() {
    return this.eventType === 'modified';
  }

  getEventHistory() {
    return versionsOfLine(PurchaseReturnDetail, this);
  }

  static listDetailEventsByBillNo(database: Database, tenantId: string, billNo: string) {
    return versionsOfBill(database, PurchaseReturnDetail, tenantId, billNo);
  }
}
