import type { Database, RowOf } from '@marwinto/object-store';
import { type Refusal, refuse } from '@marwinto/shared/errors';
import { safeAdd, safeSubtract } from '@marwinto/shared/money';
import { type ReturnedSaleAccount, type ReturnRefund, settleReturn } from '@marwinto/shared/returns';
import { isDefaultCustomerByRecord } from '@marwinto/shared/tenant';
import { Customer, findOptionalById, type SalesOrder } from '../database/index.ts';
import {
  loadDocumentSettlementFacts,
  loadDocumentSettlementFactsBatch,
  queryPartnerAccountBalance,
} from '../reads/index.ts';
import type { ExchangeRow, RetailReturnSource } from '../return-sources/index.ts';
import { findConfirmedRetailSettlement } from '../tenant-settings/index.ts';

/** `netAmount` is the value that goes out less the value that comes back: negative when the shop owes the difference. */
export type SettleReturn = (netAmount: number) => ReturnRefund | Refusal;

/** Prepares the settlement of a customer's returned goods by his current balance. */
export function prepareReturnSettlement(
  database: Database,
  { tenantId, shopId }: { readonly tenantId: string; readonly shopId: string },
  customerId: string,
  sale?: ReturnedSaleAccount,
): SettleReturn {
  const retail = findConfirmedRetailSettlement(tenantId);
  if (!retail) return () => refuse('经营模式待确认，请联网同步后再试');
  const account = { tenantId, shopId, partnerType: 'customer', partnerId: customerId } as const;
  const goods = {
    retailEnabled: retail.enabled,
    retailEverEnabled: retail.everEnabled,
    walkIn: isDefaultCustomerByRecord(findOptionalById(database.collection(Customer), customerId)),
    owed: queryPartnerAccountBalance(database, account),
    sale,
  };
  return (netAmount) => settleReturn({ ...goods, netAmount });
}

/** `linked` are the exchanges that took goods of the sale back before. */
export function readReturnedSaleAccount(
  database: Database,
  order: RowOf<SalesOrder>,
  { method }: RetailReturnSource,
  linked: readonly ExchangeRow[],
): ReturnedSaleAccount {
  const scope = { database, tenantId: order.tenant_id, includeEmbeddedCash: false };
  const sale = loadDocumentSettlementFacts({ ...scope, table: 'sales_orders', header: order });
  const exchanges = loadDocumentSettlementFactsBatch({ ...scope, table: 'sales_exchanges', headers: linked });
  const open = [sale, ...exchanges.values()].map(({ unpaid }) => Math.max(0, unpaid));
  const refunded = linked.map((exchange) => Math.max(0, -exchange.paid_amount));
  return {
    method,
    unpaid: safeAdd(...open),
    received: safeSubtract(sale.settled, safeAdd(sale.linkedReturnCredit, ...refunded)),
  };
}
