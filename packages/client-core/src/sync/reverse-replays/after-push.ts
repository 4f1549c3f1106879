import { type Database, eq, type Model } from '@marwinto/object-store';
import {
  FINANCIAL_REVERSE_HEADER_TABLES,
  FINANCIAL_REVERSE_SIDE_EFFECT_REFERENCE_TYPES_BY_TABLE,
  readFinancialReverseSideEffectBusinessKey,
} from '@marwinto/shared/documents';
import type { IdempotentReplay, SyncChangeSet, SyncRecord } from '@marwinto/shared/sync';
import { createLogger } from '../../diagnostics/index.ts';
import { findRequestRecord, mergeRejectedIds, type RejectedIds, readStringField } from '../helpers/index.ts';
import { queryHeaderDuplicates, querySideEffectDuplicates } from './duplicates.ts';
import { retireDuplicates } from './retirement.ts';

const log = createLogger('FinancialReverseDedup');

/** The server had the reversals already, from another device: its rows stay, and those of this device go. */
export async function convergeDuplicateFinancialReverseReplays(
  database: Database,
  replays: readonly IdempotentReplay[],
  requestChanges: SyncChangeSet = {},
): Promise<RejectedIds> {
  const found = replays
    .filter(({ reason }) => reason === 'duplicate_financial_reverse')
    .map((replay) => findDuplicates(database, replay, requestChanges));
  const deduped = await retireDuplicates(
    database,
    found.flatMap(({ rows }) => rows),
  );
  if (deduped > 0) log.info('[DEDUP] Removed orphan financial reverse rows after push replay', { deduped });
  return mergeRejectedIds(...found.map(({ rejectedIds }) => rejectedIds));
}

interface Duplicates {
  readonly rows: readonly Model[];
  readonly rejectedIds: RejectedIds;
}

function findDuplicates(
  database: Database,
  replay: IdempotentReplay,
  requestChanges: SyncChangeSet,
): Duplicates {
  const { table } = replay;
  const keptId = replay.canonicalRecordId?.trim();
  const skippedId = replay.skippedRecordId?.trim() ?? '';
  const duplicates = keptId && findSameReversals(database, { ...replay, keptId, skippedId }, requestChanges);
  if (!duplicates) return { rows: [], rejectedIds: {} };
  const isSkipped = skippedId !== '' && skippedId !== keptId;
  const skipped = isSkipped ? database.collectionNamed(table).findOptional(skippedId) : null;
  return {
    rows: [...duplicates, ...(skipped ? [skipped] : [])],
    rejectedIds: { [table]: [...duplicates.map(({ id }) => id), ...(isSkipped ? [skippedId] : [])] },
  };
}

type Replay = Pick<IdempotentReplay, 'table' | 'entityKey'> & {
  readonly keptId: string;
  readonly skippedId: string;
};

/** Undefined when the replay doesn't say which reversal it means. */
function findSameReversals(
  database: Database,
  { table, entityKey, keptId, skippedId }: Replay,
  requestChanges: SyncChangeSet,
): Model[] | undefined {
  if (entityKey.field === 'bill_no' && FINANCIAL_REVERSE_HEADER_TABLES.has(table)) {
    const billNo = entityKey.value;
    const tenantId = findTenantOfBill(database, table, billNo, requestChanges);
    return tenantId ? queryHeaderDuplicates(database, table, { tenantId, billNo }, keptId) : undefined;
  }
  const isFlow = FINANCIAL_REVERSE_SIDE_EFFECT_REFERENCE_TYPES_BY_TABLE.has(table);
  if (entityKey.field !== 'financial_reverse_key' || !isFlow) return undefined;
  const pushed = pushedRows(requestChanges, table);
  const skipped = findRequestRecord(pushed, skippedId) ?? database.collectionNamed(table).findRow(skippedId);
  const key = skipped && readFinancialReverseSideEffectBusinessKey(skipped);
  return key ? querySideEffectDuplicates(database, table, key, keptId) : undefined;
}

function findTenantOfBill(
  database: Database,
  table: string,
  billNo: string,
  requestChanges: SyncChangeSet,
): string | undefined {
  const pushed = pushedRows(requestChanges, table).find((row) => row.billNo === billNo && row.tenantId);
  const known = pushed ?? database.collectionNamed(table).query(eq('bill_no', billNo)).firstRow();
  return readStringField(known, 'tenantId', 'tenant_id');
}

function pushedRows(requestChanges: SyncChangeSet, table: string): readonly SyncRecord[] {
  const { created = [], updated = [] } = requestChanges[table] ?? {};
  return [...created, ...updated];
}
