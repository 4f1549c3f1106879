import type { Model } from '@marwinto/object-store';
import type { DbMutationPlanDraft } from '../mutation-plan/index.ts';

/** The role of a version in its chain, as far as this device and the server know it. */
export type DesRole = 'historicalSynced' | 'updatedLatestAnomaly' | 'demotedPredecessor' | 'rejectedTail';

/** The columns that tie the versions of one product, or of one line of a document, together. */
export const DES_CHAIN_KEY_CAMEL = {
  business_id: 'businessId',
  line_business_id: 'lineBusinessId',
} as const;
export type DesChainKeyField = keyof typeof DES_CHAIN_KEY_CAMEL;

export function classifyDesRow(row: Model): DesRole {
  const status = readRawSyncStatus(row);
  switch (status) {
    case 'synced':
      return 'historicalSynced';
    case 'updated':
      return readRawIsLatest(row) ? 'updatedLatestAnomaly' : 'demotedPredecessor';
    case 'created':
      return readRawIsLatest(row) ? 'rejectedTail' : 'demotedPredecessor';
    case 'deleted':
      throw new Error(`[DesEventChainRollback] unexpected deleted sync status in ${row.id}`);
    default:
      throw new Error(`[DesEventChainRollback] unknown sync status "${status}" in ${row.id}`);
  }
}

/** Whether a newer version has replaced this one here, which the server doesn't know yet. */
export function isDemotedPredecessor(row: Model): boolean {
  const status = readRawSyncStatus(row);
  return !readRawIsLatest(row) && (status === 'created' || status === 'updated');
}

export function readRawSyncStatus({ raw }: Model): string {
  return raw._status;
}

export function readRawIsLatest({ raw }: Model): boolean {
  return raw.is_latest === true;
}

export function recordSequence({ raw }: Model): number {
  return Number(raw.sequence ?? 0);
}

export function readDesChainKey({ raw }: Model, field: DesChainKeyField): string {
  return String(raw[field] ?? '');
}

export function pushSyncStatusRestore(plan: DbMutationPlanDraft, record: Model, isLatest?: boolean): void {
  plan.syncStatusRestores ??= [];
  plan.syncStatusRestores.push({ record, isLatest });
}
