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
  /** Two devices have reversed the same receipt or payment: the row that has just come stays, ours goes. */
  async reconcileFromPull(
    database: Database,
    { changes, isInitialPull }: Pick<DidPullContext, 'changes' | 'isInitialPull'>,
  ): Promise<{ readonly deduped: number }> {
    if (!changes || isInitialPull) return { deduped: 0 };
    const duplicates = [...findHeaderDuplicates(database, changes), ...findFlowDuplicates(database, changes)];
    const deduped = await retireDuplicates(database, duplicates);
    if (deduped > 0) log.info('[DEDUP] Removed orphan financial reverse rows after pull', { deduped });
    return { deduped };
  },
};

function findHeaderDuplicates(database: Database, changes: PulledChanges): Model[] {
  return [...FINANCIAL_REVERSE_HEADER_TABLES].flatMap((table) =>
    pulledRows(changes, table).flatMap((row) => {
      const id = readStringField(row, 'id');
      const tenantId = readStringField(row, 'tenant_id');
      const billNo = readStringField(row, 'bill_no');
      if (!id || !tenantId || !billNo || !isDeterministicReverseBillNo(billNo)) return [];
      return queryHeaderDuplicates(database, table, { tenantId, billNo }, id);
    }),
  );
}

function findFlowDuplicates(database: Database, changes: PulledChanges): Model[] {
  return [...FINANCIAL_REVERSE_SIDE_EFFECT_REFERENCE_TYPES_BY_TABLE.keys()].flatMap((table) =>
    pulledRows(changes, table).flatMap((row) => {
      const id = readStringField(row, 'id');
      const key = readFinancialReverseSideEffectBusinessKey(row);
      if (!id || !key || !isAllowedFinancialReverseSideEffectReferenceType(table, key.referenceType))
        return [];
      return querySideEffectDuplicates(database, table, key, id);
    }),
  );
}

function pulledRows(changes: PulledChanges, table: string): SyncRecord[] {
  const { created = [], updated = [] } = changes[table] ?? {};
  return [...created, ...updated];
}
