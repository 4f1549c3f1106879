import type { SyncConflict } from '@marwinto/shared/sync';
import { describe, expect, it } from 'vitest';
import { dedupeConflicts, findRequestRecord, isConvergenceErrorCode, readStringField } from './helpers.ts';

describe('a refused record', () => {
  it('is found again by its id, and named by the first field that says something', () => {
    const records = [{ id: 'a', billNo: ' SO-1 ', bill_no: '  ', business_id: 3 }, { id: 'a' }];
    const record = findRequestRecord(records, 'a');
    expect(record).toBe(records[0]);
    expect(findRequestRecord(undefined, 'a')).toBeNull();
    expect(readStringField(record, 'bill_no', 'business_id', 'billNo')).toBe('SO-1');
    expect(readStringField(null, 'bill_no')).toBeUndefined();
  });

  it('is settled here only for reasons that are known', () => {
    expect(['FK_VIOLATION', 'SHOP_MISMATCH', 'CONFLICT', 'FK_MISSING'].map(isConvergenceErrorCode)).toEqual([
      true,
      true,
      false,
      false,
    ]);
  });

  it('counts once, however often it is reported', () => {
    const refused: SyncConflict = {
      type: 'rejected_mutation',
      table: 'customers',
      recordId: 'c',
      operation: 'create',
      code: 'UNIQUE_VIOLATION',
    };
    const merged: SyncConflict = {
      type: 'unique_constraint_merge',
      table: 'customers',
      localId: 'c',
      serverRecord: { id: 's' },
    };
    const others: SyncConflict[] = [
      merged,
      { ...refused, table: 'suppliers' },
      { ...refused, recordId: 'd' },
    ];
    const repeated = { ...refused, message: 'again' };
    expect(dedupeConflicts([refused, ...others, repeated, { ...merged, serverId: 's' }])).toEqual([
      refused,
      ...others,
    ]);
  });
});
