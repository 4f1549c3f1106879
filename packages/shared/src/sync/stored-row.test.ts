import { describe, expect, it } from 'vitest';
import { convertPayloadToSyncChanges } from './payload.ts';
import { type ColumnKind, toStoredRow } from './stored-row.ts';

const KINDS: ReadonlyMap<string, ColumnKind> = new Map<string, ColumnKind>([
  ['images', 'text'],
  ['is_deleted', 'boolean'],
  ['sort_order', 'number'],
  ['created_at', 'date'],
]);

function pulled(record: object) {
  const { rows } = convertPayloadToSyncChanges({ rows: { created: [{ ...record }] } });
  return toStoredRow(rows?.created[0] ?? {}, KINDS);
}

describe('a pulled row', () => {
  it.each([
    [{ images: [{ mediaAssetId: 'm1' }] }, { images: '[{"mediaAssetId":"m1"}]' }],
    [{ images: ['熟客', '批发'] }, { images: '["熟客","批发"]' }],
    [{ images: '[]' }, { images: '[]' }],
    [{ images: 7 }, { images: '7' }],
    [{ createdAt: '2026-01-02T03:04:05.000Z' }, { created_at: Date.UTC(2026, 0, 2, 3, 4, 5) }],
    [{ createdAt: '1700000000000' }, { created_at: 1_700_000_000_000 }],
    [{ isDeleted: 1 }, { is_deleted: true }],
    [
      { isDeleted: 'false', sortOrder: '2.5' },
      { is_deleted: false, sort_order: 2.5 },
    ],
    [
      { createdAt: null, other: {} },
      { created_at: null, other: {} },
    ],
    [{ createdAt: '', sortOrder: '' }, {}],
  ])('%j is stored as %j', (record, row) => {
    expect(pulled(record)).toEqual({ row, unreadable: [] });
  });

  it('tells the columns whose value means nothing there', () => {
    const record = { createdAt: 'yesterday', isDeleted: {}, sortOrder: [1], images: '[]' };
    const unreadable = ['is_deleted', 'sort_order', 'created_at'];
    expect(pulled(record)).toEqual({ row: { images: '[]' }, unreadable });
  });
});
