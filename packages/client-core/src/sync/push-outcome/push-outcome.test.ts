import type { SyncErrorDetail } from '@marwinto/shared/sync';
import { describe, expect, it, vi } from 'vitest';
import { openTestDatabase } from '../../database/testing/test-database.ts';
import type { ConflictResolver } from '../manager/conflict-resolver.ts';
import { buildPushHardFailureError, normalizePushOutcome } from './outcome.ts';
import { convergeIdempotentReplays } from './replays.ts';

const detail = (code: string, fields: Partial<SyncErrorDetail> = {}): SyncErrorDetail => ({
  code,
  message: '不行',
  retryable: false,
  ...fields,
});
const sale = { id: 'a', tenantId: 't', billNo: 'SO-1' };
const pushed = { sales_orders: { created: [], updated: [sale], deleted: ['b'] } };

describe('the answer to a push', () => {
  it('says what can be settled, with the row as it was pushed', () => {
    const { conflicts, ...others } = normalizePushOutcome(
      { errorDetails: { sales_orders: detail('SHOP_MISMATCH', { recordId: ' a ' }) } },
      pushed,
    );
    expect(others).toEqual({ hardFailures: [], unmappedRejections: [] });
    expect(conflicts).toMatchObject([
      {
        type: 'rejected_mutation',
        recordId: 'a',
        operation: 'update',
        localRecord: sale,
        entityKey: { field: 'bill_no', value: 'SO-1' },
      },
    ]);
    const [conflict] = conflicts;
    if (!conflict) throw new Error('There is no conflict');
    const repeated = normalizePushOutcome(
      { conflicts: [conflict], errorDetails: { sales_orders: detail('SHOP_MISMATCH', { recordId: 'a' }) } },
      pushed,
    );
    expect(repeated.conflicts).toEqual([conflict]);
  });

  it.each([
    ['a passing trouble', detail('CONFLICT', { recordId: 'a' }), 'hardFailures', 'Server push failed: '],
    [
      'no row',
      detail('SHOP_MISMATCH', { recordId: ' ' }),
      'unmappedRejections',
      'Server push contract violation: ',
    ],
    [
      'a strange code',
      detail('WHIM', { recordId: 'a' }),
      'unmappedRejections',
      'Server push contract violation: ',
    ],
  ] as const)('fails the push for %s', (_, refusal, list, message) => {
    const outcome = normalizePushOutcome({ errorDetails: { sales_orders: refusal } }, pushed);
    expect(outcome).toMatchObject({ conflicts: [], [list]: [refusal] });
    const error = buildPushHardFailureError(outcome);
    expect(error).toMatchObject({ code: refusal.code, message: message + JSON.stringify([refusal]) });
  });

  it('has skipped rows settled by their reason, but not a void that is there already', async () => {
    const converge = vi.fn(() => ({ sales_orders: ['x'] }));
    const resolver = {
      convergeDuplicateTerminalCancelReplays: converge,
      convergeUnanchoredSettlementAllocationReplays: () => ({ settlement_allocations: ['y', 'y'] }),
    } as unknown as ConflictResolver;
    const replay = (reason: string, canonicalRecordId: string, skippedRecordId: string) => ({
      reason,
      table: 'sales_orders',
      entityKey: { field: 'bill_no', value: 'SO-1' },
      canonicalRecordId,
      skippedRecordId,
    });
    const replays = [
      replay('duplicate_terminal_cancel', 'a', ' a'),
      replay('duplicate_terminal_cancel', 'a', 'b'),
      replay('missing_settlement_anchor', '', 'y'),
      replay('unheard_of', 'a', 'b'),
    ];
    const database = openTestDatabase();
    expect(await convergeIdempotentReplays(database, replays, {}, resolver)).toEqual({
      sales_orders: ['x'],
      settlement_allocations: ['y'],
    });
    expect(converge.mock.calls).toEqual([[database, [replays[1]], {}]]);
    await expect(convergeIdempotentReplays(database, replays, {})).rejects.toThrow(
      'Nobody is there to settle',
    );
  });
});
