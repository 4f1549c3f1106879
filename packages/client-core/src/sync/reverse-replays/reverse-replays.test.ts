/*
 * Checks both ways in which duplicate reversals disappear: after a pull, by comparing the rows
 * that came with those in the store, and after a push, by the replays that the server reports. The
 * rows are inserted raw into a fresh test database, so each case decides ids, flags and `_status`
 * itself. The results are read with plain SQL, as the ids that are still live.
 */
import { describe, expect, it } from 'vitest';
import { openTestDatabase } from '../../database/testing/test-database.ts';
import type { PulledChanges } from '../helpers/index.ts';
import { FinancialReverseDedup } from './after-pull.ts';
import { convergeDuplicateFinancialReverseReplays } from './after-push.ts';

const reversal = { tenant_id: 't', bill_no: 'RCT-CAN-1', is_deleted: false };
const flow = {
  tenant_id: 't',
  partner_id: 'p',
  partner_type: 'customer',
  flow_type: 'receipt',
  reference_no: 'RC-1',
  reference_type: 'manual_receipt_cancellation',
  is_deleted: false,
};

/**
 * Copies each record before the insert, so the shared `reversal` and `flow` stay as they are for
 * the next test.
 */
async function openWith(rows: Readonly<Record<string, readonly object[]>>) {
  const database = openTestDatabase();
  await database.write(() =>
    database.batch(
      Object.entries(rows).flatMap(([table, records]) =>
        records.map((row) => database.collectionNamed(table).prepareCreateFromRaw({ ...row })),
      ),
    ),
  );
  const live = (table: string) =>
    database.storage
      .all<{ id: string }>(`select id from ${table} where is_deleted = 0 order by id`)
      .map(({ id }) => id);
  return { database, live };
}

const updated = (table: string, ...rows: readonly { readonly id: string }[]): PulledChanges => ({
  [table]: { created: [], updated: [...rows], deleted: [] },
});

describe('a receipt that two devices have reversed', () => {
  it('is reversed once after a pull, by the row that has come', async () => {
    const pulled = { ...reversal, id: 'server' };
    // The pulled flow has the automatic type and 'ours' the manual one. They must still count as
    // one reversal.
    const pulledFlow = { ...flow, id: 'server', reference_type: 'auto_receipt_cancellation' };
    const { database, live } = await openWith({
      receipts: [
        { ...pulled, _status: 'synced' },
        { ...reversal, id: 'new', _status: 'created' },
        { ...reversal, id: 'known', _status: 'synced' },
        { ...reversal, id: 'other', tenant_id: 'x', _status: 'created' },
        { ...reversal, id: 'plain', bill_no: 'RCT-1', _status: 'synced' },
      ],
      partner_ar_flows: [
        { ...pulledFlow, _status: 'synced' },
        { ...flow, id: 'ours', _status: 'created' },
        { ...flow, id: 'sale', reference_type: 'sales', _status: 'created' },
      ],
    });
    // The row 'x' carries the ordinary number RCT-1. It must not cause the stored row 'plain' to
    // be taken for a duplicate.
    const changes = {
      ...updated('receipts', pulled, { ...reversal, bill_no: 'RCT-1', id: 'x' } as never),
      ...updated('partner_ar_flows', pulledFlow),
    };
    const reconcile = (isInitialPull: boolean) =>
      FinancialReverseDedup.reconcileFromPull(database, { changes, isInitialPull });
    // The same changes go in twice: as an initial pull they retire nothing, so the rows are all
    // there for the second call.
    expect(await reconcile(true)).toEqual({ deduped: 0 });
    // The three are the receipts 'new' and 'known' and the flow 'ours'. The receipt 'other' stays
    // because its tenant differs, and the flow 'sale' because its type is no cancellation.
    expect(await reconcile(false)).toEqual({ deduped: 3 });
    expect(live('receipts')).toEqual(['other', 'plain', 'server']);
    expect(live('partner_ar_flows')).toEqual(['sale', 'server']);
    // 'known' is hidden here but keeps the status synced, so the deletion doesn't wait to be
    // pushed.
    expect(database.storage.all(`select _status from receipts where id = 'known'`)).toEqual([
      { _status: 'synced' },
    ]);
  });

  // Each case gives the rows that come and the ids that must stay live. With 'a' and 'b' both
  // pulled one remains; where 'a' is deleted or 'x' is absent from the store, 'b' is the last one
  // and must stay.
  it.each([
    ['the server has two of them', [{ id: 'a' }, { id: 'b' }], ['a']],
    ['the server has deleted the other', [{ id: 'a', is_deleted: true }], ['b']],
    ['the other could not be stored', [{ id: 'x' }], ['b']],
  ])('never loses its last reversal: %s', async (_, came, expected) => {
    const pulled = came.map((row) => ({ ...reversal, ...row }));
    const pulledFlows = came.map((row) => ({ ...flow, ...row }));
    // Adds 'b' as an older row of this device unless the pull brings it, as in the first case.
    const stored = pulled.some(({ id }) => id === 'b') ? [] : [{ id: 'b' }];
    // Leaves 'x' out of the store although the changes name it, which stands for a row that came
    // but was not saved.
    const rows = (kind: object, those: readonly { readonly id: string }[]) =>
      [...those.filter(({ id }) => id !== 'x'), ...stored].map((row) => ({
        ...kind,
        ...row,
        _status: 'synced',
      }));
    const { database, live } = await openWith({
      receipts: rows(reversal, pulled),
      partner_ar_flows: rows(flow, pulledFlows),
    });
    const changes = { ...updated('receipts', ...pulled), ...updated('partner_ar_flows', ...pulledFlows) };
    await FinancialReverseDedup.reconcileFromPull(database, { changes, isInitialPull: false });
    expect([live('receipts'), live('partner_ar_flows')]).toEqual([expected, expected]);
  });

  it('loses our rows when the server has skipped them', async () => {
    const { database, live } = await openWith({
      receipts: [{ ...reversal, id: 'ours', _status: 'created' }],
      partner_ar_flows: [{ ...flow, id: 'ours', _status: 'created' }],
    });
    const replay = (table: string, field: string, value = '', canonicalRecordId = 'server') => ({
      reason: 'duplicate_financial_reverse',
      table,
      entityKey: { field, value },
      canonicalRecordId,
      skippedRecordId: 'ours',
    });
    // Each of these departs from a valid replay in one point: a blank canonical id, an unknown
    // field, or a table without reversals. None may cost the device its row.
    const untouched = [
      replay('receipts', 'bill_no', 'RCT-CAN-1', ' '),
      replay('receipts', 'colour', 'RCT-CAN-1'),
      replay('sales_orders', 'bill_no', 'RCT-CAN-1'),
    ];
    expect(await convergeDuplicateFinancialReverseReplays(database, untouched)).toEqual({});
    expect(live('receipts')).toEqual(['ours']);
    const skipped = [
      replay('receipts', 'bill_no', 'RCT-CAN-1'),
      replay('partner_ar_flows', 'financial_reverse_key'),
    ];
    // The result lists the retired ids by table, and a table where nothing was retired has no
    // entry, as the empty object above shows.
    expect(await convergeDuplicateFinancialReverseReplays(database, skipped)).toEqual({
      receipts: ['ours'],
      partner_ar_flows: ['ours'],
    });
    expect([live('receipts'), live('partner_ar_flows')]).toEqual([[], []]);
  });
});
