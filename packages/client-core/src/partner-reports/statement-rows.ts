import {
  type AnyRow,
  type Condition,
  type Database,
  eq,
  type Model,
  type ModelClass,
  oneOf,
  or,
  type RowOf,
} from '@marwinto/object-store';
import type {
  PurchaseOrderVersion,
  PurchaseReturnVersion,
  SalesExchangeVersion,
  SalesOrderVersion,
  StatementDocumentVersion,
  StatementFlowRow,
  StatementMoneyRow,
  StatementPayment,
  StatementReceipt,
} from '@marwinto/shared/statements';
import { REFERENCE_TYPES } from '@marwinto/shared/vocabulary';
import {
  fetchByTenantAndFieldChunks,
  PartnerArFlow,
  PartnerWalletFlow,
  Payment,
  PurchaseOrder,
  PurchaseReturn,
  Receipt,
  SalesExchange,
  SalesOrder,
} from '../database/index.ts';
import { readEffectiveRows } from '../reads/index.ts';
import { type PartnerReportScope, periodConditions } from './partner-scope.ts';

/* The rows of a statement, as the shared rules take them. Cancelled ones are left out. */

type Header = SalesOrder | SalesExchange | PurchaseOrder | PurchaseReturn;
/** A flow whose time is always known. */
export type FlowRow = StatementFlowRow & { readonly occurredAt: number };

type VersionRow = AnyRow & {
  tenant_id: string;
  is_deleted: boolean;
  bill_no: string;
  event_type: string;
};
type Flow = PartnerArFlow | PartnerWalletFlow;

export function readSalesOrders(database: Database, scope: PartnerReportScope): SalesOrderVersion[] {
  const clauses = [eq('customer_id', scope.partnerId), ...periodConditions('bill_date', scope)];
  const latest = readEffectiveRows(database, { model: SalesOrder, tenantId: scope.tenantId, clauses });
  return withFirstVersions(database, SalesOrder, scope.tenantId, latest).map((row) => ({
    ...toVersion(row),
    totalQuantity: row.total_quantity,
    finalAmount: row.final_amount,
    paidAmount: row.paid_amount,
    paymentMethod: row.payment_method,
    customerName: row.customer_name,
  }));
}

export function readSalesExchanges(database: Database, scope: PartnerReportScope): SalesExchangeVersion[] {
  const clauses = [eq('customer_id', scope.partnerId), ...periodConditions('bill_date', scope)];
  const latest = readEffectiveRows(database, { model: SalesExchange, tenantId: scope.tenantId, clauses });
  return withFirstVersions(database, SalesExchange, scope.tenantId, latest).map((row) => ({
    ...toVersion(row),
    netAmount: row.net_amount,
    returnTotalAmount: row.return_total_amount,
    outTotalAmount: row.out_total_amount,
    paidAmount: row.paid_amount,
    paymentMethod: row.payment_method,
    customerName: row.customer_name,
  }));
}

export function readPurchaseOrders(database: Database, scope: PartnerReportScope): PurchaseOrderVersion[] {
  const clauses = [eq('supplier_id', scope.partnerId), ...periodConditions('bill_date', scope)];
  const latest = readEffectiveRows(database, { model: PurchaseOrder, tenantId: scope.tenantId, clauses });
  return withFirstVersions(database, PurchaseOrder, scope.tenantId, latest).map((row) => ({
    ...toVersion(row),
    totalQuantity: row.total_quantity,
    finalAmount: row.final_amount,
    paidAmount: row.paid_amount,
    supplierName: row.supplier_name,
  }));
}

export function readPurchaseReturns(database: Database, scope: PartnerReportScope): PurchaseReturnVersion[] {
  const clauses = [eq('supplier_id', scope.partnerId), ...periodConditions('bill_date', scope)];
  const latest = readEffectiveRows(database, { model: PurchaseReturn, tenantId: scope.tenantId, clauses });
  return withFirstVersions(database, PurchaseReturn, scope.tenantId, latest).map((row) => ({
    ...toVersion(row),
    totalQuantity: row.total_quantity,
    totalAmount: row.total_amount,
    supplierName: row.supplier_name,
  }));
}

export function readReceipts(database: Database, scope: PartnerReportScope): StatementReceipt[] {
  const clauses = [eq('customer_id', scope.partnerId), ...periodConditions('receipt_date', scope)];
  const rows = readEffectiveRows(database, { model: Receipt, tenantId: scope.tenantId, clauses });
  return rows.map((row) => ({
    ...toMoney(row),
    receiptDate: new Date(row.receipt_date),
    receiptKind: row.receipt_kind,
  }));
}

export function readPayments(database: Database, scope: PartnerReportScope): StatementPayment[] {
  const clauses = [eq('supplier_id', scope.partnerId), ...periodConditions('payment_date', scope)];
  const rows = readEffectiveRows(database, { model: Payment, tenantId: scope.tenantId, clauses });
  return rows.map((row) => ({ ...toMoney(row), paymentDate: new Date(row.payment_date) }));
}

export function readWalletFlows(database: Database, scope: PartnerReportScope): FlowRow[] {
  return readFlows(database, PartnerWalletFlow, scope);
}

export function readArFlows(database: Database, scope: PartnerReportScope): FlowRow[] {
  return readFlows(database, PartnerArFlow, scope);
}

/** The few flows of the account that neither a document nor money stands for. */
export function readArAdjustments(database: Database, scope: PartnerReportScope): FlowRow[] {
  const { ADJUSTMENT, BALANCE_ADJUST } = REFERENCE_TYPES;
  const isAdjustment = or(oneOf('reference_type', [ADJUSTMENT, BALANCE_ADJUST]), eq('flow_type', 'adjust'));
  return readFlows(database, PartnerArFlow, scope, [isAdjustment]);
}

function readFlows(
  database: Database,
  model: ModelClass<Flow>,
  scope: PartnerReportScope,
  conditions: readonly Condition<Flow['raw']>[] = [],
): FlowRow[] {
  const { tenantId, partnerId, partnerType } = scope;
  const clauses = [
    eq('partner_id', partnerId),
    eq('partner_type', partnerType),
    ...periodConditions('occurred_at', scope),
    ...conditions,
  ];
  return readEffectiveRows<Flow>(database, { model, tenantId, clauses }).map((row) => ({
    id: row.id,
    flowType: row.flow_type,
    amount: row.amount,
    referenceType: row.reference_type,
    referenceNo: row.reference_no,
    remark: row.remark,
    occurredAt: row.occurred_at,
    createdAt: row.created_at,
  }));
}

/** A document that was changed is shown as it was made. */
function withFirstVersions<M extends Model<VersionRow>>(
  database: Database,
  model: ModelClass<M>,
  tenantId: string,
  latest: readonly RowOf<M>[],
): RowOf<M>[] {
  const changed = latest.filter(({ event_type }) => event_type !== 'created').map(({ bill_no }) => bill_no);
  const first = fetchByTenantAndFieldChunks<M>(database, model, tenantId, 'bill_no', changed, [
    eq('event_type', 'created'),
    eq('is_deleted', false),
  ]);
  return [...latest, ...first];
}

function toVersion(row: RowOf<Header>): StatementDocumentVersion {
  return {
    billNo: row.bill_no,
    eventType: row.event_type,
    sequence: row.sequence,
    isLatest: row.is_latest,
    status: row.status,
    cancelledAt: row.cancelled_at,
    billDate: new Date(row.bill_date),
    remark: row.remark,
  };
}

function toMoney(row: RowOf<Receipt> | RowOf<Payment>): StatementMoneyRow {
  return {
    id: row.id,
    billNo: row.bill_no,
    amount: row.amount,
    referenceType: row.reference_type,
    referenceNo: row.reference_no,
    remark: row.remark,
  };
}
