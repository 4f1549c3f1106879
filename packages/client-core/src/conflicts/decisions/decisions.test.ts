/*
 * Checks which action, reason and clean-up rung decideIntent picks for the intents that
 * buildPendingIntents forms out of a list of conflicts. The table cases store local rows, build
 * the intents and reduce each decision to one line of text, so a case also shows which conflicts
 * were grouped together. The constants share one tenant and the number SO-A, which ties sales,
 * lines, money and allocations to one document. A last test covers an intent that has lost its
 * conflict keys.
 */
import type { SyncConflict } from '@marwinto/shared/sync';
import { describe, expect, it } from 'vitest';
import { openTestDatabase } from '../../database/testing/test-database.ts';
import { buildPendingIntents } from '../intents/index.ts';
import { type RowsByTable, storeWaiting, TENANT } from '../testing/rows.ts';
import { decideIntent } from './index.ts';

const ofTenant = { tenant_id: TENANT };
/**
 * Spread into a refusal, this names the order by its key. The refused lines and the refused sale
 * need it, because their localRecord carries no bill number.
 */
const bill = { entityType: 'order', entityKey: { field: 'bill_no', value: 'SO-A' } } as const;
const sale = { table: 'sales_orders', ...bill };
const head = { ...ofTenant, id: 'server', event_type: 'created' };
/**
 * Differs from head in event_type alone, so a case that uses it changes nothing but the server's
 * side of the void.
 */
const ended = { ...head, event_type: 'cancelled' };

/**
 * Gives a refused create unless told otherwise. The table name doubles as the record id, so
 * refusals in different tables have different ids. The changes come last and replace whole fields:
 * a case with its own localRecord loses the default one, id included.
 */
function refused(table: string, changes: Partial<Extract<SyncConflict, { type: 'rejected_mutation' }>> = {}) {
  const localRecord = { id: table, ...ofTenant };
  return {
    type: 'rejected_mutation',
    table,
    recordId: table,
    operation: 'create',
    code: 'PERMISSION_DENIED',
    localRecord,
    ...changes,
  } as const satisfies SyncConflict;
}

const initConflict = { type: 'init_conflict', ...sale, recordId: 'a1', serverHead: head } as const;
/**
 * Has no localRecord or localSequence. Cases about a new sale add a localRecord with sequence 1
 * and _status created; cases about a known sale set recordId to a2, the second version in
 * changedSale.
 */
const sequenceConflict = {
  type: 'sequence_conflict',
  ...sale,
  recordId: 'a1',
  serverMaxSequence: 1,
  serverLatestRecord: head,
} as const;
/**
 * Replaces the default PERMISSION_DENIED when spread into a refusal. In its case both the
 * allocation and the sale carry it, and they come out as one intent, ×2.
 */
const overpaid = { code: 'CAUSALITY_CONFLICT', field: 'paid_amount' } as const;

const created = { id: 'a1', bill_no: 'SO-A', event_type: 'created', sequence: 1, is_latest: true };
const newSale: RowsByTable = { sales_orders: [created] };
/** A sale that the server knows, with a change that it doesn't. */
const changedSale = (event_type: string, id = 'a2'): RowsByTable => ({
  sales_orders: [
    { ...created, id: 'a1', is_latest: false, _status: 'updated' },
    { id, bill_no: 'SO-A', event_type, sequence: 2, is_latest: true },
  ],
});
/**
 * Points at the sale by table and number, not by id. One case stores it as a waiting row, another
 * puts it into the localRecord of a refusal.
 */
const allocation = { order_table: 'sales_orders', order_bill_no: 'SO-A' };

describe('what is decided together, and how', () => {
  // A case is a title, the waiting rows, the conflicts and the expected decisions in order. The
  // number after × counts the conflict keys of an intent: the first case turns six conflicts into
  // ×5 and ×1, as the refused expense alone carries nothing of SO-A. Among the refused changes,
  // customers has a serverRecord and gets L2, while suppliers has none and gets L3.
  it.each<[string, RowsByTable, readonly SyncConflict[], readonly string[]]>([
    [
      'a new sale whose number is taken keeps its refused rows',
      newSale,
      [
        refused('stock_movements', { localRecord: { ...ofTenant, reference_no: 'SO-A' } }),
        refused('receipts', { localRecord: { ...ofTenant, bill_no: 'RCT-SO-A', reference_no: 'SO-A' } }),
        refused('settlement_allocations', { localRecord: { ...ofTenant, ...allocation } }),
        refused('sales_order_details', bill),
        refused('expenses'),
        initConflict,
      ],
      [
        'orderRenumber: preserve_offline_order_create_by_renumbering L3 ×5',
        'discardRejectedCreate: rejected_create_discard_local_mutation L2 ×1',
      ],
    ],
    [
      'a pulled sale with the number of a new one',
      newSale,
      [{ ...sequenceConflict, recordId: 'server', localRecord: { ...created, _status: 'created' } }],
      ['orderRenumber: preserve_offline_order_create_by_renumbering L3 ×1'],
    ],
    [
      'the same when the new one says too little',
      {},
      [{ ...sequenceConflict, localRecord: { id: 'gone', sequence: 1, _status: 'created' } }],
      ['orderRenumber: ambiguous_local_create_collision_try_renumber L2 ×1'],
    ],
    [
      'a sale that another till has changed too',
      changedSale('modified'),
      [{ ...sequenceConflict, recordId: 'a2' }],
      ['orderAcceptServer: stale_order_intent_server_wins L2 ×1'],
    ],
    [
      'a sale that another till has voided too',
      changedSale('cancelled'),
      [{ ...sequenceConflict, recordId: 'a2', serverLatestRecord: ended }],
      ['terminalCancelAccept: both_sides_reached_terminal_cancel_state L3 ×1'],
    ],
    [
      'a void and another change',
      changedSale('cancelled'),
      [
        { ...sequenceConflict, recordId: 'a2', serverLatestRecord: ended },
        {
          type: 'identity_conflict',
          ...sale,
          recordId: 'a1',
          conflictField: 'code',
          conflictValue: '',
          serverRecord: head,
        },
      ],
      ['compositeOrderResolution: multi_kind_order_aggregate_fixed_pipeline L3 ×2'],
    ],
    [
      'money that the source of a known sale no longer has',
      {
        ...changedSale('modified'),
        settlement_allocations: [{ id: 'settlement_allocations', ...allocation }],
      },
      [
        refused('settlement_allocations', overpaid),
        refused('sales_orders', {
          ...bill,
          ...overpaid,
          recordId: 'a2',
          localRecord: { ...ofTenant, id: 'a2' },
        }),
      ],
      ['linkedSettlementRebase: linked_settlement_rollback_then_ledger_rebase_on_pulled_head L3 ×2'],
    ],
    [
      'a refused change',
      {},
      [
        refused('customers', { operation: 'update', serverRecord: { id: 'customers' } }),
        refused('suppliers', { operation: 'update' }),
        refused('products', { operation: 'update', localRecord: { ...ofTenant, business_id: 'p' } }),
        refused('colors', { operation: 'delete' }),
      ],
      [
        'restoreRejectedUpdate: rejected_update_restore_server_snapshot L2 ×1',
        'restoreRejectedUpdate: rejected_update_restore_server_snapshot L3 ×1',
        'rollbackRejectedProductUpdate: rejected_product_update_rollback_only L2 ×1',
        'restoreRejectedDelete: rejected_delete_restore_tombstone L4 ×1',
      ],
    ],
    [
      'twins',
      {},
      [
        { type: 'unique_constraint_merge', table: 'customers', localId: 'c', serverRecord: { id: 's' } },
        {
          type: 'identity_conflict',
          table: 'products',
          entityType: 'product',
          entityKey: { field: 'business_id', value: 'p' },
          recordId: 'p1',
          conflictField: 'code',
          conflictValue: 'A100',
          serverRecord: { id: 's' },
        },
      ],
      [
        'lwwMerge: canonicalize_lww_duplicate L3 ×1',
        'productResolve: canonicalize_product_or_accept_server_chain L3 ×1',
      ],
    ],
  ])('%s', async (_, rows, conflicts, expected) => {
    const database = openTestDatabase();
    // The rows have to be stored before the intents are built, because grouping looks at the local
    // side as well as at the conflicts.
    await storeWaiting(database, rows);
    const intents = buildPendingIntents(database, conflicts);
    // The whole list is compared, so an extra intent, a missing one or another order fails the
    // case too.
    expect(
      intents.map((intent) => {
        const { action, reason, earliestCleanupRung } = decideIntent(intent);
        return `${action}: ${reason} ${earliestCleanupRung} ×${intent.conflictKeys.length}`;
      }),
    ).toEqual(expected);
  });

  it('work that no conflict names any more', () => {
    // With its keys, this refused delete gives restoreRejectedDelete, as in the table above. Once
    // they are emptied the same intent must go to the fatal clean-up, so missing keys outweigh the
    // refused operation.
    const [intent] = buildPendingIntents(openTestDatabase(), [refused('colors', { operation: 'delete' })]);
    expect(intent && decideIntent({ ...intent, conflictKeys: [] })).toMatchObject({
      action: 'cleanupFatalIntent',
      reason: 'missing_conflict_keys',
    });
  });
});
