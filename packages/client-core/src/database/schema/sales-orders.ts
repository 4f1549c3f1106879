import { type Database, date, eq, number, text } from '@marwinto/object-store';
import { documentLineModel, listEvents, orderModel } from './document-models.ts';
import { listHistoryByBillNo } from './versions.ts';

export class SalesOrder extends orderModel('sales_orders', {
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
}) {
  static getOrdersByOperator(database: Database, tenantId: string, operatorId: string) {
    return listEvents(database, SalesOrder, tenantId, 'created', eq('operated_by', operatorId));
  }

  static getCancelledOrdersByUser(database: Database, tenantId: string, userId: string) {
    return listEvents(database, SalesOrder, tenantId, 'cancelled', eq('cancelled_by', userId));
  }
}

export class SalesOrderDetail extends documentLineModel('sales_order_details', {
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

  static listDetailEventsByBillNo(database: Database, tenantId: string, billNo: string) {
    return listHistoryByBillNo(database, SalesOrderDetail, { tenantId, billNo });
  }
}
