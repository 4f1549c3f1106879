import { type AnyRow, type Database, eq, type RowOf } from '@marwinto/object-store';
import {
  OPENING_BALANCE_ADJUSTMENT,
  OPENING_BALANCE_RESOURCE,
  OPENING_BALANCE_STALE_MESSAGE,
  type OpeningBalanceAdjustmentChanges,
} from '@marwinto/shared/finance';
import {
  parseOpeningBalanceAdjustmentChanges,
  type SyncRecord,
  validateOpeningBalanceAdjustment,
} from '@marwinto/shared/sync';
import type { PartnerType } from '@marwinto/shared/vocabulary';
import { OperationLog, PartnerArFlow } from '../../database/index.ts';
import { readPendingRows } from '../helpers/index.ts';
import { type NewSyncNotice, noticeOfRow } from '../notices/index.ts';

/** An adjustment of an opening balance: the flow, and the log that says on which flows it was made. */

export function isAdjustmentFlow(row: SyncRecord): boolean {
  return row.reference_type === OPENING_BALANCE_ADJUSTMENT && !row.is_deleted;
}

export function isAdjustmentLog(row: SyncRecord): boolean {
  return row.resource_type === OPENING_BALANCE_RESOURCE && !row.is_deleted;
}

/** The adjustments that the server hasn't accepted yet. */
export function findPendingAdjustments(database: Database): RowOf<PartnerArFlow>[] {
  return readPendingRows(database, PartnerArFlow).filter(isAdjustmentFlow);
}

export function findAdjustmentLogs(
  database: Database,
  { tenant_id, id }: Pick<AnyRow, 'id' | 'tenant_id'>,
): RowOf<OperationLog>[] {
  return database
    .collection(OperationLog)
    .query(
      eq('tenant_id', String(tenant_id)),
      eq('resource_type', OPENING_BALANCE_RESOURCE),
      eq('resource_id', id),
      eq('is_deleted', false),
    )
    .rows();
}

/** The notice of an adjustment that was given up, named by the partner whose balance it is. */
export function noticeOfAdjustment(
  database: Database,
  flow: Readonly<AnyRow>,
  message = OPENING_BALANCE_STALE_MESSAGE,
): NewSyncNotice {
  const partners = flow.partner_type === 'customer' ? 'customers' : 'suppliers';
  const partner = database.collectionNamed(partners).findRow(String(flow.partner_id)) ?? flow;
  const row = { ...partner, shop_id: flow.shop_id ?? null };
  return { ...noticeOfRow(partners, row, message), id: flow.id };
}

/** The flows that an adjustment was made on, or nothing when it contradicts itself. */
export function readBasis(flow: SyncRecord, log: SyncRecord): readonly string[] | undefined {
  const changes = parseChanges(log.changes);
  const { partner_type: partnerType, reference_no: referenceNo, amount } = flow;
  if (!changes || !isPartnerType(partnerType) || referenceNo !== flow.id) return undefined;
  const basis = changes.openingFlowIds.before;
  const verdict = validateOpeningBalanceAdjustment(
    {
      tenantId: String(flow.tenant_id),
      shopId: String(flow.shop_id),
      partnerType,
      partnerId: String(flow.partner_id),
      openingBalance: changes.openingBalance.before,
      flowIds: basis,
    },
    { flowType: String(flow.flow_type), amount: Number(amount), referenceNo: String(referenceNo) },
    changes,
  );
  return verdict === 'accept' ? basis : undefined;
}

function parseChanges(changes: unknown): OpeningBalanceAdjustmentChanges | undefined {
  try {
    return parseOpeningBalanceAdjustmentChanges(changes);
  } catch {
    // Unreadable changes tell no basis.
    return undefined;
  }
}

export function isPartnerType(value: unknown): value is PartnerType {
  return value === 'customer' || value === 'supplier';
}
