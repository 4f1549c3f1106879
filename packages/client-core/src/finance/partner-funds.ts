/*
 * Reads partners' money positions from the local store and writes nothing. Wallet balances are
 * summed here from wallet flows, while settlement totals are computed by the shared calculators
 * from account flows. The customer and supplier queries build one scope object and use it for both
 * the flows and the projected balance, so the two figures concern the same partner and shop.
 */
import { type Database, eq } from '@marwinto/object-store';
import {
  type CustomerSettlementTotals,
  calculateCustomerSettlementFromArFlows,
  calculateSupplierSettlementFromArFlows,
  type SupplierSettlementTotals,
} from '@marwinto/shared/finance';
import { safeAdd } from '@marwinto/shared/money';
import type { PartnerType } from '@marwinto/shared/vocabulary';
import { fetchByTenantAndFieldChunks, PartnerArFlow, PartnerWalletFlow } from '../database/index.ts';
import {
  buildPartnerAccountScopeClauses,
  fetchPartnerAccountProjectionReadiness,
  queryPartnerAccountBalance,
} from '../reads/index.ts';

/** The wallet balances of the partners, over all shops. Every partner has an entry. */
export function queryWalletBalances(
  database: Database,
  tenantId: string,
  partnerIds: readonly string[],
  partnerType: PartnerType,
): Map<string, number> {
  // The map is seeded before the query for two reasons: its keys are the ids without duplicates,
  // and a partner without flows keeps 0. An empty id is dropped and gets no entry.
  const balances = new Map(partnerIds.filter((id) => id !== '').map((id) => [id, 0]));
  const flows = fetchByTenantAndFieldChunks(
    database,
    PartnerWalletFlow,
    tenantId,
    'partner_id',
    [...balances.keys()],
    [eq('partner_type', partnerType), eq('is_deleted', false)],
  );
  // Flows are signed, so 50 followed by -20 takes a partner from 0 to 50 to 30.
  for (const { partner_id: id, amount } of flows) balances.set(id, safeAdd(balances.get(id) ?? 0, amount));
  return balances;
}

export function queryCustomerSettlement(
  database: Database,
  tenantId: string,
  customerId: string,
  shopId?: string,
): CustomerSettlementTotals {
  const scope = { tenantId, partnerType: 'customer', partnerId: customerId, shopId } as const;
  const totals = calculateCustomerSettlementFromArFlows(readArFlows(database, scope));
  // The balance must come after the spread to replace the calculated one. A projected balance of 0
  // is kept, because `??` falls back only when there is no projection.
  return { ...totals, balance: projectedBalance(database, scope) ?? totals.balance };
}

export function querySupplierSettlement(
  database: Database,
  tenantId: string,
  supplierId: string,
  shopId?: string,
): SupplierSettlementTotals {
  const scope = { tenantId, partnerType: 'supplier', partnerId: supplierId, shopId } as const;
  const totals = calculateSupplierSettlementFromArFlows(readArFlows(database, scope));
  return { ...totals, balance: projectedBalance(database, scope) ?? totals.balance };
}

type PartnerScope = Parameters<typeof queryPartnerAccountBalance>[1];

function readArFlows(database: Database, scope: PartnerScope) {
  return database
    .collection(PartnerArFlow)
    .query(...buildPartnerAccountScopeClauses(scope), eq('is_deleted', false))
    .rows();
}

function projectedBalance(database: Database, scope: PartnerScope): number | undefined {
  // Readiness is decided for the whole tenant, not for one partner. Undefined means that the
  // projection can't be used, which callers must keep apart from a balance of 0.
  const { useProjectionTable } = fetchPartnerAccountProjectionReadiness(database, scope.tenantId);
  return useProjectionTable ? queryPartnerAccountBalance(database, scope) : undefined;
}
