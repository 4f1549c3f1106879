import type { Database } from '@marwinto/object-store';
import { sameOpeningBalanceBasis } from '@marwinto/shared/finance';
import type { SyncRecord } from '@marwinto/shared/sync';
import { ensureTableChanges, type PulledChanges, pushDeleted } from '../helpers/index.ts';
import { addSyncNotices } from '../notices/index.ts';
import {
  findAdjustmentLogs,
  findPendingAdjustments,
  isAdjustmentFlow,
  isAdjustmentLog,
  noticeOfAdjustment,
  readBasis,
} from './adjustments.ts';

/**
 * Drops adjustments that wait here when the pull brings another one of the same balance that was made on the same
 * basis: the server would refuse them. They are dropped in the write that stores the other, and their user is told as
 * of a refusal.
 */
export function reconcileOpeningBalancePull(database: Database, changes: PulledChanges): void {
  const incomingFlows = incomingRows(changes, 'partner_ar_flows').filter(isAdjustmentFlow);
  const incomingLogs = incomingRows(changes, 'operation_logs').filter(isAdjustmentLog);
  if (incomingFlows.length === 0 || incomingLogs.length === 0) return;

  for (const flow of findPendingAdjustments(database)) {
    if (incomingFlows.some(({ id }) => id === flow.id)) continue;
    const [log, ...others] = findAdjustmentLogs(database, flow);
    if (!log || others.length > 0 || log._status === 'synced') continue;
    const basis = readBasis(flow, log);
    const isBeaten = basis && incomingFlows.some((rival) => beats(rival, flow, basis, incomingLogs));
    if (!isBeaten) continue;
    pushDeleted(ensureTableChanges(changes, 'partner_ar_flows'), [flow.id]);
    pushDeleted(ensureTableChanges(changes, 'operation_logs'), [log.id]);
    addSyncNotices(database, [noticeOfAdjustment(database, flow)]);
  }
}

function incomingRows(changes: PulledChanges, table: string): SyncRecord[] {
  const { created = [], updated = [] } = changes[table] ?? {};
  return [...created, ...updated];
}

const SCOPE = ['tenant_id', 'shop_id', 'partner_type', 'partner_id'] as const;

function beats(
  rival: SyncRecord,
  flow: SyncRecord,
  basis: readonly string[],
  incomingLogs: readonly SyncRecord[],
): boolean {
  if (SCOPE.some((column) => rival[column] !== flow[column])) return false;
  const [log, ...others] = incomingLogs.filter(
    ({ tenant_id, resource_id }) => tenant_id === rival.tenant_id && resource_id === rival.id,
  );
  const rivalBasis = log && others.length === 0 ? readBasis(rival, log) : undefined;
  return rivalBasis !== undefined && sameOpeningBalanceBasis(rivalBasis, basis);
}
