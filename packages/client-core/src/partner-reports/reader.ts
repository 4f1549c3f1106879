import {
  and,
  type Condition,
  type Database,
  eq,
  gte,
  lt,
  lte,
  oneOf,
  or,
  type RowOf,
} from '@marwinto/object-store';
import {
  assertPartnerFlowSelection,
  calculateDocumentDebt,
  calculatePartnerPeriod,
  calculateRestatedPartnerBalance,
  type DocumentDebtRequest,
  type DocumentDebtSnapshot,
  OPENING_BALANCE_SOURCES,
  type PartnerFlowSelection,
  type PartnerPeriod,
  type PartnerPeriodWindow,
  selectPartnerFlowRows,
} from '@marwinto/shared/finance';
import type { PartnerType } from '@marwinto/shared/vocabulary';
import { PartnerArFlow } from '../database/index.ts';
import { createLogger } from '../diagnostics/index.ts';
import { readEffectiveRows } from '../reads/index.ts';

/** Whose account is read, and in which shops. */
export interface PartnerBusinessScope {
  readonly tenantId: string;
  readonly partnerId: string;
  readonly partnerType: PartnerType;
  readonly shops:
    | { readonly kind: 'shop'; readonly shopId: string }
    | { readonly kind: 'shops'; readonly shopIds: readonly string[] }
    | { readonly kind: 'tenant' };
}

/** A flow with its stored sign: positive amounts raise what a customer owes. */
export type PartnerFlowRecord = ReturnType<typeof recordOf>;

export interface PartnerStatementFlows {
  readonly period: PartnerPeriod;
  /** What moved in the period; opening balances are none of it. */
  readonly periodFlows: readonly PartnerFlowRecord[];
}

type FlowCondition = Condition<PartnerArFlow['raw']>;

const logger = createLogger('PartnerBusinessReader');

/** The flows that still count, in no order. */
export function loadPartnerFlows(
  database: Database,
  scope: PartnerBusinessScope,
  selection: PartnerFlowSelection,
): PartnerFlowRecord[] {
  const clauses = [...partnerConditions(scope), ...selectionConditions(selection)];
  return readEffectiveRows(database, { model: PartnerArFlow, tenantId: scope.tenantId, clauses }).map(recordOf);
}

export function partnerConditions({
  tenantId,
  partnerId,
  partnerType,
  shops,
}: PartnerBusinessScope): FlowCondition[] {
  if (!tenantId || !partnerId) throw new Error('Missing partner business scope');
  return [eq('partner_id', partnerId), eq('partner_type', partnerType), ...shopConditions(shops)];
}

export function readPartnerPeriod(
  database: Database,
  scope: PartnerBusinessScope,
  window: PartnerPeriodWindow,
): PartnerPeriod {
  return readPartnerStatement(database, scope, window).period;
}

/** What the customer owes the shop, or the shop the supplier, at that moment. */
export function readPartnerBalanceAt(database: Database, scope: PartnerBusinessScope, cutoff: Date): number {
  const flows = loadPartnerFlows(database, scope, { kind: 'balance', through: cutoff });
  return calculateRestatedPartnerBalance(flows, scope.partnerType, { through: cutoff });
}

export function readPartnerStatement(
  database: Database,
  scope: PartnerBusinessScope,
  window: PartnerPeriodWindow,
): PartnerStatementFlows {
  const selection = { kind: 'period', ...window } as const;
  assertPartnerFlowSelection(selection);
  const flows = loadPartnerFlows(database, scope, { kind: 'balance', through: window.end });
  return {
    period: calculatePartnerPeriod(flows, scope.partnerType, window),
    periodFlows: selectPartnerFlowRows(flows, selection),
  };
}

/** What a customer owed just before a document and after it. */
export function readDocumentDebt(
  database: Database,
  scope: PartnerBusinessScope,
  request: DocumentDebtRequest,
): DocumentDebtSnapshot {
  if (scope.partnerType !== 'customer') throw new Error('Document debt requires customer scope');
  const { kind, billNo } = request;
  return calculateDocumentDebt(loadPartnerFlows(database, scope, { kind: 'balance' }), request, {
    onDuplicate: (count) =>
      logger.warn('Duplicate AR anchor flows; using earliest anchor', { kind, billNo, count }),
    onMissing: () => logger.warn('Missing AR anchor flow; falling back to document date', { kind, billNo }),
  });
}

function shopConditions(shops: PartnerBusinessScope['shops']): FlowCondition[] {
  if (shops.kind === 'tenant') return [];
  if (shops.kind === 'shops') return [oneOf('shop_id', shops.shopIds)];
  if (!shops.shopId) throw new Error('Missing business shop');
  return [eq('shop_id', shops.shopId)];
}

/** `selectPartnerFlowRows` as conditions: an opening balance counts whatever its date, and is never a movement. */
function selectionConditions(selection: PartnerFlowSelection): FlowCondition[] {
  assertPartnerFlowSelection(selection);
  if (selection.kind === 'initial') return [isOpening()];
  const bounds: FlowCondition[] =
    selection.kind === 'period'
      ? [...bound(gte, selection.start), ...bound(lte, selection.end)]
      : [...bound(lt, selection.before), ...bound(lte, selection.through)];
  return bounds.length === 0 ? [] : [or(isOpening(), and(...bounds))];
}

function bound(compare: typeof gte, time: Date | undefined): FlowCondition[] {
  return time ? [compare('occurred_at', time.getTime())] : [];
}

function isOpening(): FlowCondition {
  return or(
    ...OPENING_BALANCE_SOURCES.map(({ referenceType, referenceNo }) =>
      and(
        eq('reference_type', referenceType),
        ...(referenceNo === undefined ? [] : [eq('reference_no', referenceNo)]),
      ),
    ),
  );
}

export function recordOf(row: RowOf<PartnerArFlow>) {
  return {
    id: row.id,
    tenantId: row.tenant_id,
    shopId: row.shop_id,
    partnerId: row.partner_id,
    partnerType: row.partner_type,
    flowType: row.flow_type,
    amount: row.amount,
    referenceType: row.reference_type,
    referenceNo: row.reference_no,
    occurredAt: new Date(row.occurred_at),
    createdAt: new Date(row.created_at),
    remark: row.remark,
    isDeleted: row.is_deleted,
  } as const;
}
