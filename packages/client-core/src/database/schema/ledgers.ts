import { date, model, number, text, textOf } from '@marwinto/object-store';
import type { SettlementAllocationAction } from '@marwinto/shared/finance';
import type { SettlementDirection } from '@marwinto/shared/tables';
import type { PartnerType, StockMovementType } from '@marwinto/shared/vocabulary';
import { packForm, synchronised } from './columns.ts';

/** Rows of a ledger are only added: a correction is a further row with the opposite sign. */

export class StockMovement extends model('stock_movements', {
  ...synchronised,
  ...packForm,
  shop_id: text,
  sku_business_id: text,
  sku: text,
  /** The quantity in base units: positive for goods that come in, negative for goods that leave. */
  quantity: number,
  type: textOf<StockMovementType>(),
  operated_by: text,
  occurred_at: date.indexed,
  operated_at: date,
  reference_type: text,
  reference_no: text,
  unit_cost: number.optional,
  total_cost: number.optional,
  unit_price: number.optional,
  remark: text.optional,
}) {}

export class Receipt extends model('receipts', {
  ...synchronised,
  receipt_kind: text.optional,
  shop_id: text,
  bill_no: text.indexed,
  receipt_date: date,
  amount: number,
  payment_method: text,
  customer_id: text,
  customer_name: text,
  reference_type: text,
  reference_no: text.indexed,
  remark: text,
  created_by: text,
}) {}

export class Payment extends model('payments', {
  ...synchronised,
  shop_id: text,
  bill_no: text.indexed,
  payment_date: date,
  amount: number,
  payment_method: text,
  supplier_id: text.optional.indexed,
  supplier_name: text,
  reference_type: text,
  reference_no: text.indexed,
  remark: text,
  created_by: text,
}) {}

export class Expense extends model('expenses', {
  ...synchronised,
  shop_id: text,
  bill_no: text.indexed,
  expense_date: date,
  expense_type: text,
  amount: number,
  payment_method: text,
  payee: text,
  description: text,
}) {}

const flow = {
  ...synchronised,
  shop_id: text,
  flow_type: text,
  reference_type: text,
  reference_no: text,
  remark: text,
  operated_by: text,
  occurred_at: date,
  operated_at: date,
};

const partnerFlow = {
  ...flow,
  partner_type: textOf<PartnerType>(),
  partner_id: text,
  amount: number,
  reference_no: text.indexed,
};

/**
 * What a customer owes grows with positive amounts; what the shop owes a supplier grows with negative ones.
 */
export class PartnerArFlow extends model('partner_ar_flows', partnerFlow) {}

export class PartnerWalletFlow extends model('partner_wallet_flows', {
  ...partnerFlow,
  /** The part of a deposit that was paid in money, and the part that was credited without payment. */
  deposit_amount: number,
  credit_amount: number,
}) {}

/** Stored value in yuan, points in whole numbers. */
export class CustomerAssetFlow extends model('customer_asset_flows', {
  ...flow,
  customer_id: text,
  asset_type: text,
  delta: number,
}) {}

/** An amount of an order that a receipt, a payment or a return credit has settled. */
export class SettlementAllocation extends model('settlement_allocations', {
  ...synchronised,
  shop_id: text,
  direction: textOf<SettlementDirection>(),
  source_type: text,
  source_bill_no: text.indexed,
  order_table: text,
  order_bill_no: text.indexed,
  /** The order's version that the row is tied to, if it is tied to one. */
  order_sequence: number.optional,
  order_event_id: text.optional,
  allocation_key: text,
  action: textOf<SettlementAllocationAction>(),
  amount: number,
  origin: text,
  operated_by: text.optional,
  occurred_at: date,
}) {}
