import type { Database, RowOf } from '@marwinto/object-store';
import {
  EFFECT_CANCEL_REFERENCE_TYPES_BY_TABLE,
  paymentBillNoAliases,
  receiptBillNoAliases,
} from '@marwinto/shared/documents';
import {
  assertPartnerFlowSelection,
  buildPartnerArBalanceCentsSql,
  businessOpeningSourceSql,
  isOpeningBalanceSource,
  partnerArBalanceFromCents,
} from '@marwinto/shared/finance';
import { safeSubtract, toCents } from '@marwinto/shared/money';
import { sqlStringLiteral } from '@marwinto/shared/text';
import { fetchByTenantAndFieldChunks, PartnerArFlow } from '../database/index.ts';
import { projectCurrentBusinessRows, queryPartnerAccountBalance, type SqlFragment } from '../reads/index.ts';
import type { PartnerReportScope } from './partner-scope.ts';

/** Positive: the customer owes the shop, or the shop the supplier. */
export interface PartnerBalances {
  readonly openingBalance: number;
  readonly closingBalance: number;
}

const TABLE = 'partner_ar_flows';
const IS_OPENING = businessOpeningSourceSql('f');
const CANCELLATIONS = [...(EFFECT_CANCEL_REFERENCE_TYPES_BY_TABLE.get(TABLE) ?? [])];
const IS_CANCELLATION = `f.reference_type in (${CANCELLATIONS.map(sqlStringLiteral).join(', ')})`;

/**
 * The balance before the period and at its end, without flows that were cancelled at any time. Counted back from
 * today's balance: a partner's whole history can be long, and most periods are recent.
 */
export function readPartnerBalances(database: Database, scope: PartnerReportScope): PartnerBalances {
  const { startDate: start, endDate: end } = scope;
  assertPartnerFlowSelection({ kind: 'period', start, end });
  return {
    openingBalance: start
      ? readPartnerBalanceBefore(database, scope, start.getTime())
      : partnerArBalanceFromCents(sumFlows(database, scope, IS_OPENING), scope.partnerType),
    closingBalance: end
      ? readPartnerBalanceBefore(database, scope, end.getTime() + 1)
      : queryPartnerAccountBalance(database, scope),
  };
}

export function readPartnerBalanceBefore(
  database: Database,
  scope: PartnerReportScope,
  time: number,
): number {
  const today = queryPartnerAccountBalance(database, scope);
  return safeSubtract(today, readChangeSince(database, scope, time));
}

/** The change of the balance since a time. An opening balance has been there at all times. */
function readChangeSince(database: Database, scope: PartnerReportScope, time: number): number {
  const moved = sumFlows(database, scope, `f.occurred_at >= ${time} and not ${IS_OPENING}`);
  return partnerArBalanceFromCents(moved + sumCancelledSince(database, scope, time), scope.partnerType);
}

function sumFlows({ storage }: Database, scope: PartnerReportScope, condition: string): number {
  const { sql, params } = flowsOfPartner(scope);
  const cents = buildPartnerArBalanceCentsSql('f.amount');
  const sum = storage.first<{ cents: number | null }>(
    `select ${cents} as cents from ${TABLE} f where ${sql} and ${condition}`,
    params,
  );
  return sum?.cents ?? 0;
}

/**
 * The flows before a time that were cancelled since, and so never counted. Those that were cancelled before it count
 * nothing either, together with their cancellations.
 */
function sumCancelledSince(database: Database, scope: PartnerReportScope, time: number): number {
  const { sql, params } = flowsOfPartner(scope);
  const cancellations = database.storage.all<{ referenceNo: string }>(
    `select distinct f.reference_no as referenceNo from ${TABLE} f
    where ${sql} and f.occurred_at >= ${time} and ${IS_CANCELLATION}`,
    params,
  );
  const billNos = cancellations.map(({ referenceNo }) => referenceNo);
  const flows = readFlowsOfDocuments(database, scope, billNos).filter((flow) => flow.occurred_at < time);
  return sumCents(flows) - sumCents(projectCurrentBusinessRows(database, scope.tenantId, TABLE, flows));
}

/** The flows on the account for some documents, cancelled or not. */
export function readFlowsOfDocuments(
  database: Database,
  scope: PartnerReportScope,
  billNos: readonly string[],
): RowOf<PartnerArFlow>[] {
  const references = billNos.flatMap((billNo) => [
    ...receiptBillNoAliases(billNo),
    ...paymentBillNoAliases(billNo),
  ]);
  // With the partner among the conditions, SQLite would look through the partner's whole history.
  return fetchByTenantAndFieldChunks(
    database,
    PartnerArFlow,
    scope.tenantId,
    'reference_no',
    references,
  ).filter((flow) => isMovementOf(scope, flow));
}

function isMovementOf(
  { partnerId, partnerType, shopId }: PartnerReportScope,
  flow: RowOf<PartnerArFlow>,
): boolean {
  const { reference_type: referenceType, reference_no: referenceNo } = flow;
  return (
    !flow.is_deleted &&
    flow.partner_id === partnerId &&
    flow.partner_type === partnerType &&
    (!shopId || flow.shop_id === shopId) &&
    !isOpeningBalanceSource({ referenceType, referenceNo })
  );
}

function sumCents(flows: readonly RowOf<PartnerArFlow>[]): number {
  return flows.reduce((sum, { amount }) => sum + toCents(amount), 0);
}

function flowsOfPartner({ tenantId, partnerId, partnerType, shopId }: PartnerReportScope): SqlFragment {
  return {
    sql: `f.tenant_id = ? and f.partner_id = ? and +f.partner_type = ? and +f.is_deleted = 0${
      shopId ? ' and +f.shop_id = ?' : ''
    }`,
    params: [tenantId, partnerId, partnerType, ...(shopId ? [shopId] : [])],
  };
}
