import { type Database, date, eq, model, number, text } from '@marwinto/object-store';
import { isDocumentTerminalCancelled } from '@marwinto/shared/documents';
import { documentHeader, documentLine } from './columns.ts';
import {
  ordersRecreatedFrom,
  versionAt,
  versionsOfBill,
  versionsOfEvent,
  versionsOfLine,
} from './document-versions.ts';

export class SalesOrder extends model('sales_orders', {
  ...documentHeader,
  bill_date: date,
  customer_id: text,
  customer_name: text.optional,
  total_amount: number,
  /** The whole discount; what the redeemed points paid for is a part of it. */
  discount_amount: number,
  points_discount_amount: number.optional,
  final_amount: number,
  paid_amount: number,
  payment_type: text.optional,
  payment_method: text.optional,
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
    return versionsOfBill(this.collection.database, SalesOrder, this.tenantId, this.billNo);
  }

  getStateAt(time: Date | number) {
    return versionAt(SalesOrder, this, time);
  }

  getOriginalOrder() {
    return this.related(SalesOrder, this.originalOrderId);
  }

  getRecreatedOrders() {
    return ordersRecreatedFrom(SalesOrder, this);
  }

  static getOrdersByOperator(database: Database, tenantId: string, operatorId: string) {
    return versionsOfEvent(database, SalesOrder, tenantId, 'created')
      .with(eq('operated_by', operatorId))
      .rows();
  }

  static getCancelledOrdersByUser(database: Database, tenantId: string, userId: string) {
    return versionsOfEvent(database, SalesOrder, tenantId, 'cancelled')
      .with(eq('cancelled_by', userId))
      .rows();
  }
}

export class SalesOrderDetail extends model('sales_order_details', {
  ...documentLine,
  order_id: text,
  quantity: number,
  unit_price: number,
  amount: number,
  final_amount: number,
  unit_cost_snapshot: number,
  total_cost: number.optional,
}) {
  get order() {
    return this.related(SalesOrder, this.orderId);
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
    return versionsOfLine(SalesOrderDetail, this);
  }

  static listDetailEventsByBillNo(database: Database, tenantId: string, billNo: string) {
    return versionsOfBill(database, SalesOrderDetail, tenantId, billNo);
  }
}
