import { expect, it } from 'vitest';
import {
  documentServerHeadSchema,
  documentSnapshotSchema,
  getAllowedDocumentDetailGroups,
  getDocumentLineSnapshotSchemaForDetailTable,
} from './snapshots.ts';
import { uuid } from './testing/records.ts';

const snapshot = {
  tenantId: 't1',
  shopId: null,
  billNo: 'SO-1',
  sequence: 1,
  eventType: 'created',
  isLatest: true,
  eventId: null,
  detailGroups: { return: [{ skuBusinessId: 's1' }] },
  remark: '加急',
};

it.each([
  [{}, []],
  [{ shopId: ' ' }, ['shopId']],
  [{ sequence: 1.5 }, ['sequence']],
  [{ detailGroups: { lines: [] } }, ['detailGroups']],
  [{ details: [], items: [], billNo: undefined }, ['billNo', 'details', 'items']],
  [
    { detailGroups: { return: [{}, { sku_id: 1, unit_cost: 2 }] } },
    ['detailGroups.return.1.skuBusinessId', 'detailGroups.return.1.unitCostSnapshot'],
  ],
])('finds in a document with %j the issues %j', (change, paths) => {
  const result = documentSnapshotSchema.safeParse({ ...snapshot, ...change });
  expect(result.error?.issues.map(({ path }) => path.join('.')) ?? []).toEqual(paths);
  if (result.success) expect(result.data).toEqual(snapshot);
});

it('names the key to use in place of an older one', () => {
  const messageOf = (
    schema: typeof documentSnapshotSchema | typeof documentServerHeadSchema,
    value: object,
  ) => schema.safeParse(value).error?.issues[0]?.message;
  expect(messageOf(documentSnapshotSchema, { ...snapshot, items: [] })).toBe(
    'Legacy key "items" is not supported. Use "detailGroups".',
  );
  expect(messageOf(documentServerHeadSchema, { detail_heads: {} })).toBe(
    'Legacy key "detail_heads" is not supported. Use "detailHeads".',
  );
});

it.each([
  [{ sequence: 2, eventId: uuid(1), detailHeads: { sales_order_details: [{ sortOrder: 1 }] } }, []],
  [{ eventId: null, event_id: 'x' }, ['eventId', 'eventId']],
  [
    { detailHeads: { sales_order_details: [{ sort_order: 1 }] } },
    ['detailHeads.sales_order_details.0.sortOrder'],
  ],
])("finds in the server's head %j the issues %j", (head, paths) => {
  const issues = documentServerHeadSchema.safeParse(head).error?.issues ?? [];
  expect(issues.map(({ path }) => path.join('.'))).toEqual(paths);
});

it('groups the lines of each document', () => {
  expect(['sales_exchanges', 'purchase_returns', 'receipts'].map(getAllowedDocumentDetailGroups)).toEqual([
    ['return', 'out'],
    ['primary'],
    [],
  ]);
  expect(getDocumentLineSnapshotSchemaForDetailTable('sales_orders')).toBeNull();
});
