/*
 * Checks the renaming between column names and wire names, for whole change sets and for single
 * records. A stored change set goes to the wire and back, and must return without the store's own
 * fields and with its missing lists filled in.
 */
import { expect, it } from 'vitest';
import {
  convertPayloadToSyncChanges,
  convertSyncChangesToPayload,
  keysToCamelPlain,
  keysToSnakePlain,
} from './payload.ts';

it('takes rows to the wire and back', () => {
  const rows = {
    sales_orders: {
      created: [{ bill_no: 'SO-1', axis1_label: 'x', price1: 2, created_at: 5, images: [{ asset_id: 'a' }] }],
      updated: [],
      deleted: ['bill_no'],
    },
    drafts: { created: [], updated: [], deleted: [] },
  };
  const [row] = rows.sales_orders.created;
  // The updated list is left out here and must come back empty. The deleted entry looks like a
  // column name but is an id, so it must not be renamed.
  const stored = {
    ...rows,
    sales_orders: { created: [{ ...row, _status: 'created', _changed: '' }], deleted: ['bill_no'] },
  };
  const before = structuredClone(stored);
  const wire = convertSyncChangesToPayload(stored);
  expect(wire).toEqual({
    ...rows,
    sales_orders: {
      created: [{ billNo: 'SO-1', axis1Label: 'x', price1: 2, createdAt: 5, images: [{ assetId: 'a' }] }],
      updated: [],
      deleted: ['bill_no'],
    },
  });
  expect(convertPayloadToSyncChanges(wire)).toEqual(rows);
  expect(stored).toEqual(before);
  expect([convertSyncChangesToPayload(undefined), convertPayloadToSyncChanges(null)]).toEqual([{}, {}]);
});

it('lets the later of two names for one column win', () => {
  expect(keysToSnakePlain({ unitCost: 1, unit_cost: 2 })).toEqual({ unit_cost: 2 });
  expect(keysToSnakePlain({ unit_cost: 2, unitCost: 1 })).toEqual({ unit_cost: 1 });
  // Unlike the change set conversion, this one keeps _status, merely renamed.
  expect(keysToCamelPlain({ _status: 'synced', a: null })).toEqual({ Status: 'synced', a: null });
});
