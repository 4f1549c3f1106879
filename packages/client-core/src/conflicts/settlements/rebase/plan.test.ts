/*
 * Checks how allocations are repeated on a newer version of their document: the amounts, the paid
 * totals and statuses, the number of dropped rows and the links between the new versions. The
 * cases vary the settlement state around one fixed head.
 */
import { expect, it } from 'vitest';
import type { AllocationRow } from '../linked/index.ts';
import { planRebaseOnHead, type SettlementState } from './plan.ts';

/**
 * By default the document owes 10 more (100 less 90) and the source has 30, so an allocation of 50
 * is cut to 10.
 */
const state = (values: Partial<SettlementState> = {}): SettlementState => ({
  total: 100,
  settled: 90,
  paid: 90,
  contributions: new Map(),
  capacities: new Map([['RC-1', 30]]),
  cancelledSources: new Set(),
  ...values,
});
/**
 * Only the fields that these cases need are set, hence the cast.
 */
const row = (amount: number, source_bill_no = 'RC-1') => ({ amount, source_bill_no }) as AllocationRow;
/**
 * The source gave 35 of the 90 paid. Taking back leaves 55, whether the row says -20 or is a
 * positive one from a void source.
 */
const contributions = new Map([['RC-1', 35]]);
const cancelledSources = new Set(['RC-1']);

/** Each version as [what is put on the document, what is paid then, its status]. */
it.each([
  ['no more than the document owes', [50], state(), [[10, 100, 'completed']], 0],
  ['no more than the source has', [50], state({ settled: 0, paid: 0 }), [[30, 30, 'partial']], 0],
  ['what money without a version has left', [50], state({ settled: 95, paid: 0 }), [[5, 5, 'partial']], 0],
  [
    'one after the other',
    [3, 4, 5],
    state(),
    [
      [3, 93, 'partial'],
      [4, 97, 'partial'],
      [3, 100, 'completed'],
    ],
    0,
  ],
  ['nothing from an empty source', [50], state({ capacities: new Map() }), [], 1],
  ['all back that the source has given', [-20], state({ contributions }), [[-35, 55, 'partial']], 0],
  ['nothing back from a source that has given nothing', [-20], state(), [], 1],
  [
    'all back when the source is void',
    [5],
    state({ contributions, cancelledSources }),
    [[-35, 55, 'partial']],
    0,
  ],
  ['nothing from a void source that has given nothing', [5], state({ cancelledSources }), [], 1],
])(
  'an allocation that has lost its version puts %s on the document',
  (_, amounts, settlement, versions, drops) => {
    const head = { sequence: 4, eventId: 'e4', createdBy: 'u', paidAmount: 0, status: '' };
    const { rebased, dropped } = planRebaseOnHead(
      head,
      amounts.map((amount) => row(amount)),
      settlement,
    );
    expect(rebased.map(({ amount, version }) => [amount, version.paidAmount, version.status])).toEqual(
      versions,
    );
    expect(dropped).toHaveLength(drops);
    // The new versions must form a chain: the first follows the head, 4 to 5, and the second names
    // the first as its predecessor, not the head.
    const [first, second] = rebased.map(({ version }) => version);
    if (first) expect(first).toMatchObject({ sequence: 5, prevEventId: 'e4', eventType: 'modified' });
    if (second) expect(second).toMatchObject({ sequence: 6, prevEventId: first?.eventId });
  },
);
