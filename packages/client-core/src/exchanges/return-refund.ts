import type { Database, RowOf } from '@marwinto/object-store';
import { type Refusal, refuse } from '@marwinto/shared/errors';
import { DEFAULT_PAYMENT_METHOD } from '@marwinto/shared/finance';
import { safeAdd, safeSubtract } from '@marwinto/shared/money';
import { STORED_VALUE_METHOD } from '@marwinto/shared/retail';
import { shouldEnforceRetailReturnRefundPolicy } from '@marwinto/shared/returns';
import { isDefaultCustomerByRecord } from '@marwinto/shared/tenant';
import { Customer, findOptionalById, type SalesOrder } from '../database/index.ts';
import { loadDocumentSettlementFacts, loadDocumentSettlementFactsBatch } from '../reads/index.ts';
import type { ExchangeRow, RetailReturnSource } from '../return-sources/index.ts';
import { findConfirmedRetailSettlement } from '../tenant-settings/index.ts';

export interface ReturnRefund {
  readonly ok: true;
  /** Negative: the shop pays out. What isn't paid out settles what the customer owes. */
  readonly paidAmount: number;
  readonly paymentMethod: string;
}

/** The money that goes out for returned goods, and how. */
export function refundOfReturn(
  database: Database,
  order: RowOf<SalesOrder>,
  returned: {
    readonly source: RetailReturnSource;
    /** The exchanges that took goods of the sale back before. */
    readonly linked: readonly ExchangeRow[];
    readonly amount: number;
  },
): ReturnRefund | Refusal {
  const { source, amount } = returned;
  // Goods that were given away need no way back for their money.
  if (amount === 0) return { ok: true, paidAmount: 0, paymentMethod: DEFAULT_PAYMENT_METHOD };

  const retail = findConfirmedRetailSettlement(order.tenant_id);
  if (!retail) return refuse('经营模式待确认，请联网同步后再试');
  const customer = findOptionalById(database.collection(Customer), order.customer_id);
  const isWalkIn = isDefaultCustomerByRecord(customer);
  const { owed, received } = readAccountOfSale(database, order, returned.linked);
  const isPrescribed = shouldEnforceRetailReturnRefundPolicy({
    retailEnabled: retail.enabled,
    retailEverEnabled: retail.everEnabled,
    originalOrderMethod: source.method,
    netAmount: -amount,
  });
  if (isPrescribed) {
    if (!source.method && isWalkIn) return refuse('散户退款需要可核实的原单');
    // Stored value buys goods, so nobody gets it for what he still owes.
    if (!source.method && owed > 0) return refuse('原单尚未付清，零售模式下不能退款，请作废原单后重新开单');
    return { ok: true, paidAmount: -amount, paymentMethod: source.method ?? STORED_VALUE_METHOD };
  }
  const cash = Math.max(0, Math.min(safeSubtract(amount, owed), received));
  // Nobody could be found later to settle the rest with.
  if (isWalkIn && cash < amount) return refuse('散户的原单尚未付清，不能退货，请作废原单');
  return { ok: true, paidAmount: safeSubtract(0, cash), paymentMethod: DEFAULT_PAYMENT_METHOD };
}

/** What the customer still owes for goods of the sale or for what he got in their place, and the money he has left in it. */
function readAccountOfSale(
  database: Database,
  order: RowOf<SalesOrder>,
  linked: readonly ExchangeRow[],
): { readonly owed: number; readonly received: number } {
  const scope = { database, tenantId: order.tenant_id, includeEmbeddedCash: false };
  const sale = loadDocumentSettlementFacts({ ...scope, table: 'sales_orders', header: order });
  const exchanges = loadDocumentSettlementFactsBatch({ ...scope, table: 'sales_exchanges', headers: linked });
  const open = [sale, ...exchanges.values()].map(({ unpaid }) => Math.max(0, unpaid));
  const refunded = linked.map((exchange) => Math.max(0, -exchange.paid_amount));
  return {
    owed: safeAdd(...open),
    received: safeSubtract(sale.settled, safeAdd(sale.linkedReturnCredit, ...refunded)),
  };
}
