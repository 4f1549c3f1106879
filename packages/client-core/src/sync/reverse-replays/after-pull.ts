import type { Database, Model } from '@marwinto/object-store';
import {
  FINANCIAL_REVERSE_HEADER_TABLES,
  FINANCIAL_REVERSE_SIDE_EFFECT_REFERENCE_TYPES_BY_TABLE,
  isAllowedFinancialReverseSideEffectReferenceType,
  isDeterministicReverseBillNo,
  readFinancialReverseSideEffectBusinessKey,
} from '@marwinto/shared/documents';
import type { SyncRecord } from '@marwinto/shared/sync';
import { createLogger } from '../../diagnostics/index.ts';
import { type PulledChanges, readStringField } from '../helpers/index.ts';
import type { DidPullContext } from '../manager/engine.ts';
import { queryHeaderDuplicates, querySideEffectDuplicates } from './duplicates.ts';
import { retireDuplicates } from './retirement.ts';

const log = createLogger('FinancialReverseDedup');

export const FinancialReverseDedup = {
  /** Two devices have reversed the same receipt or payment: the pulled row stays, and the one of this device goes. */
  async reconcileFromPull(
    database: Database,
    { changes, isInitialPull }: Pick<DidPullContext, 'changes' | 'isInitialPull'>,
  ): Promise<{ readonly deduped: number }> {
    if (!changes || isInitialPull) return { deduped: 0 };
    const duplicates = new Set<Model>();
    for (const { table, id, find } of [...pulledHeaders(changes), ...pulledFlows(changes)]) {
      const kept = database.collectionNamed(table).findOptional(id);
      // A pulled row that isn't stored, or is removed itself, can't replace its duplicates.
      if (!kept || kept.raw.is_deleted === true || duplicates.has(kept)) continue;
      for (const row of find(database)) duplicates.add(row);
    }
    const deduped = await retireDuplicates(database, [...duplicates]);
    if (deduped > 0) log.info('[DEDUP] Removed orphan financial reverse rows after pull', { deduped });
    return { deduped };
  },
};

/** A reversal that has come, and how to find the others of the same receipt or payment. */
interface PulledReversal {
  readonly table: string;
  readonly id: string;
  readonly find: (database: Database) => readonly Model[];
}

function pulledHeaders(changes: PulledChanges): PulledReversal[] {
  return [...FINANCIAL_REVERSE_HEADER_TABLES].flatMap((table) =>
    pulledRows(changes, table).flatMap((row) => {
      const id = readStringField(row, 'id');
      const tenantId = readStringField(row, 'tenant_id');
      const billNo = readStringField(row, 'bill_no');
      if (!id || !tenantId || !billNo || !isDeterministicReverseBillNo(billNo)) return [];
      return {
        table,
        id,
        find: (database) => queryHeaderDuplicates(database, table, { tenantId, billNo }, id),
      };
    }),
  );
}

function pulledFlows(changes: PulledChanges): PulledReversal[] {
  return [...FINANCIAL_REVERSE_SIDE_EFFECT_REFERENCE_TYPES_BY_TABLE.keys()].flatMap((table) =>
    pulledRows(changes, table).flatMap((row) => {
      const id = readStringField(row, 'id');
      const key = readFinancialReverseSideEffectBusinessKey(row);
      if (!id || !key || !isAllowedFinancialReverseSideEffectReferenceType(table, key.referenceType))
        return [];
      return { table, id, find: (database) => querySideEffectDuplicates(database, table, key, id) };
    }),
  );
}

function pulledRows(changes: PulledChanges, table: string): SyncRecord[] {
  const { created = [], updated = [] } = changes[table] ?? {};
  return [...created, ...updated];
}
