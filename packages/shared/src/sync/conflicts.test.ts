import { describe, expect, it } from 'vitest';
import {
  buildRejectedMutationConflict,
  conflictSchema,
  detectSequenceConflict,
  detectUniqueConstraintConflict,
  getUniqueFieldsForTable,
  type MutationRefusal,
  parseConflicts,
  resolveRejectedMutationIntentScope,
  resolveRejectedUpdateRecoveryStrategy,
  safeParseConflicts,
} from './conflicts.ts';
import {
  collectIncomingSkuCodeUpdates,
  detectProductCodeIdentityPullConflict,
  detectProductSkuIdentityPullConflict,
  detectProductSkuSupplierIdentityPullConflict,
  ensureIncomingProductAggregateIndexes,
  indexRecordsByTrimmedField,
  listActiveIncomingProductAggregateRows,
} from './identity-conflicts.ts';

const refusal: MutationRefusal = {
  table: 'products',
  recordId: 'r1',
  operation: 'update',
  code: 'UNIQUE_VIOLATION',
};

describe('a refused row', () => {
  it.each([
    ['products', ' b1 ', { entityType: 'product', entityKey: { field: 'business_id', value: 'b1' } }],
    ['sales_orders', 'SO-1', { entityType: 'order', entityKey: { field: 'bill_no', value: 'SO-1' } }],
    ['receipts', 'RC-1', { entityKey: { field: 'bill_no', value: 'RC-1' } }],
    ['products', ' ', {}],
  ])('of %s with the key "%s" names its entity', (table, entityKeyValue, entity) => {
    const conflict = buildRejectedMutationConflict({ ...refusal, table, entityKeyValue });
    expect(conflict).toEqual({
      ...refusal,
      type: 'rejected_mutation',
      table,
      localRecord: { id: 'r1' },
      ...entity,
    });
    expect(conflictSchema.parse(conflict)).toEqual(conflict);
  });

  it.each([
    ['products', 'productRollbackOnly'],
    ['customers', 'lwwSnapshotRestore'],
    ['sales_orders', undefined],
    ['receipts', undefined],
  ])('of %s recovers by %s', (table, kind) => {
    expect(resolveRejectedUpdateRecoveryStrategy({ ...refusal, table })?.kind).toBe(kind);
    expect(resolveRejectedUpdateRecoveryStrategy({ ...refusal, table, operation: 'create' })).toBeUndefined();
  });

  it('is decided with its product or document', () => {
    const scopeOf = (table: string, entityKeyValue?: string, localRecord?: object) =>
      resolveRejectedMutationIntentScope(
        buildRejectedMutationConflict({ ...refusal, table, entityKeyValue, localRecord: { ...localRecord } }),
      );
    const product = { kind: 'product', entityKey: { field: 'business_id', value: 'b1' } };
    expect(scopeOf('product_skus', 'b1')).toEqual(product);
    expect(scopeOf('product_skus', undefined, { product_business_id: 'b1' })).toEqual(product);
    expect(scopeOf('product_skus')).toEqual({ kind: 'lww' });
    expect(scopeOf('sales_order_details', 'SO-1')).toMatchObject({ kind: 'order' });
    expect(scopeOf('receipts', 'RC-1')).toEqual({ kind: 'lww' });
    expect(() => scopeOf('drafts')).toThrow('drafts');
  });
});

it('reads the conflicts that are valid', () => {
  const good = buildRejectedMutationConflict(refusal);
  const result = safeParseConflicts([good, { type: 'x' }, good]);
  expect(result).toMatchObject({ success: false, data: [good, good], errors: [{}] });
  expect(safeParseConflicts([good])).toEqual({ success: true, data: [good] });
  expect(() => parseConflicts([good, {}])).toThrow();
});

it.each([
  [{ id: 'b', sequence: 2, _status: 'created' }, true],
  [{ id: 'b', sequence: 2, _status: 'synced' }, false],
  [{ id: 'a', sequence: 2, _status: 'created' }, false],
  [{ id: 'b', sequence: 3, _status: 'created' }, false],
])('a pulled version clashes with %j: %s', (local, clashes) => {
  const conflict = detectSequenceConflict({
    table: 'sales_order_details',
    entityKey: { field: 'bill_no', value: 'SO-1' },
    localRecords: [local],
    incomingRecord: { id: 'a', sequence: 2 },
    serverMaxSequence: 2,
    serverLatestRecord: null,
  });
  expect(conflict && conflictSchema.parse(conflict)).toEqual(
    clashes ? expect.objectContaining({ entityType: 'order', recordId: 'a', localRecord: local }) : undefined,
  );
});

it.each([
  ['customers', { phone: '138' }, { phone: '138' }, 'phone'],
  ['customers', { phone: null }, { phone: null }, undefined],
  ['suppliers', { name: '甲' }, { name: '甲 ' }, undefined],
  ['product_unit_conversions', { productBusinessId: 'p' }, { product_business_id: 'p' }, 'productBusinessId'],
  [
    'product_unit_conversions',
    { productBusinessId: 'p' },
    { product_business_id: 'p', is_deleted: true },
    undefined,
  ],
  ['customers', { phone: '138' }, { phone: '138', is_deleted: true }, 'phone'],
])('a pulled row of %s with %j clashes with %j in %s', (table, incoming, local, conflictField) => {
  const conflict = detectUniqueConstraintConflict({
    table,
    localRecords: [{ ...local, id: 'b', _status: 'updated' }],
    incomingRecord: { ...incoming, id: 'a' },
    uniqueFields: getUniqueFieldsForTable(table),
  });
  expect(conflict?.conflictField).toBe(conflictField);
});

describe('a pulled product row', () => {
  const incoming = {
    id: 'a',
    business_id: 'server',
    product_business_id: 'p',
    code: 'A1 ',
    sku: 'A1__红',
    color_id: 'c',
    size_id: 's',
    sku_business_id: 'k',
    supplier_id: 'v',
  };
  const local = { ...incoming, id: 'b', business_id: 'local', _status: 'created' };

  it.each([
    [{}, {}, true],
    [{}, { _status: 'synced' }, false],
    [{}, { _status: undefined }, false],
    [{}, { id: 'a' }, false],
    [{}, { business_id: 'server' }, false],
    [{ is_deleted: true }, {}, false],
    [{ isLatest: false }, {}, false],
    [{}, { sku: 'other' }, true],
    [{}, { color_id: '' }, true],
    [{}, { sku: 'other', color_id: '' }, false],
    [{}, { product_business_id: 'other' }, false],
  ])('with %j claims the SKU with %j: %s', (incomingChange, localChange, clashes) => {
    const conflict = detectProductSkuIdentityPullConflict({
      incomingRecord: { ...incoming, ...incomingChange },
      localSkus: [{ ...local, ...localChange }],
    });
    expect(conflict !== undefined).toBe(clashes);
  });

  it('is reported with both business ids and the entity that it concerns', () => {
    const ids = { localBusinessId: 'local', canonicalBusinessId: 'server', recordId: 'b' };
    const conflicts = [
      detectProductCodeIdentityPullConflict({
        incomingRecord: incoming,
        localProducts: [{ ...local, code: 'a1' }, local],
      }),
      detectProductSkuIdentityPullConflict({ incomingRecord: incoming, localSkus: [local] }),
      detectProductSkuSupplierIdentityPullConflict({ incomingRecord: incoming, localLinks: [local] }),
    ];
    expect(conflicts.map((conflict) => conflictSchema.parse(conflict))).toMatchObject([
      { ...ids, conflictValue: 'A1', entityKey: { value: 'server' } },
      { ...ids, conflictValue: 'A1__红', entityKey: { value: 'p' } },
      { ...ids, conflictValue: 'k::v', entityKey: { value: 'local' } },
    ]);
  });

  it('finds its children in the same pull', () => {
    const sku = { business_id: 'k1', productBusinessId: 'p', sku: 'A' };
    const changes = {
      products: { created: [incoming] },
      product_skus: { created: [sku, { ...sku, is_deleted: true }], updated: [{ ...sku, sku: 'B' }] },
    };
    expect(ensureIncomingProductAggregateIndexes(changes)).toEqual({ tables: 1, rows: 2 });
    listActiveIncomingProductAggregateRows(changes, 'product_skus', 'p').pop();
    expect(listActiveIncomingProductAggregateRows(changes, 'product_skus', ' p ')).toHaveLength(2);
    expect(collectIncomingSkuCodeUpdates(changes, 'p')).toEqual(new Map([['k1', 'B']]));
    expect(ensureIncomingProductAggregateIndexes(undefined)).toEqual({ tables: 0, rows: 0 });
  });
});

it('finds records by a field in either form', () => {
  const [a, b] = [{ billNo: ' SO-1' }, { bill_no: 'SO-1' }];
  expect(indexRecordsByTrimmedField([a, { billNo: 5 }, b], 'billNo')).toEqual(new Map([['SO-1', [a, b]]]));
});
