import type { AnyRow, Model } from '@marwinto/object-store';
import { afterAll, describe, expect, it } from 'vitest';
import { SalesOrder, StockMovement } from '../../database/index.ts';
import { openTemporaryDatabase } from '../../database/testing/shop.ts';
import type { DbMutationPlan } from '../mutation-plan/index.ts';
import {
  type DesConvergenceStrategy,
  mergePartialIntentRollbackPartitions,
  partitionPartialIntentRows,
  planAppendOnlyOrphanConvergence,
  planDesEventChainConvergence,
  planDestroyCreatedRows,
  planServerWinsDiscardRows,
  planServerWinsDiscardRowsByDesChainKey,
} from './index.ts';

const { database, close } = openTemporaryDatabase();
afterAll(close);

/** `updated*` is a version that was changed here and is the latest. The versions are numbered in their order. */
function chain(...versions: readonly string[]): Model[] {
  return versions.map((version, index) =>
    database.collection(SalesOrder).prepareCreateFromRaw({
      id: String(index + 1),
      sequence: index + 1,
      is_latest: version.endsWith('*'),
      _status: version.replace('*', '') as AnyRow['_status'],
    }),
  );
}

/** The fate of each row, by its id. */
function fatesOf(plan: DbMutationPlan): Readonly<Record<string, string>> {
  return Object.fromEntries([
    ...plan.destroyRecords.map(({ id }) => [id, 'destroyed']),
    ...(plan.fieldUpdates ?? []).map(({ record, assignments }) => [record.id, JSON.stringify(assignments)]),
    ...(plan.syncStatusRestores ?? []).map(({ record, isLatest }) => [
      record.id,
      isLatest ? 'latest' : 'historical',
    ]),
  ]);
}

const PROMOTED = '{"isLatest":true}';

describe('a chain of versions', () => {
  it.each<[string, readonly string[], Readonly<Record<string, string>>]>([
    ['gives the last known version its place back', ['updated', 'created*'], { 1: 'latest', 2: 'destroyed' }],
    ['goes when the server never had it', ['created', 'created*'], { 1: 'destroyed', 2: 'destroyed' }],
    ['keeps a latest version that the server has', ['synced', 'updated*'], { 2: 'latest' }],
    ['leaves what is synchronised', ['synced', 'synced*'], {}],
    [
      'has one latest version',
      ['updated', 'updated', 'created*'],
      { 1: 'historical', 2: 'latest', 3: 'destroyed' },
    ],
  ])('%s when the server wins', (_, versions, fates) => {
    expect(fatesOf(planServerWinsDiscardRows(chain(...versions), 'SO-1', '[Test]'))).toEqual(fates);
  });

  it.each<[DesConvergenceStrategy, Readonly<Record<string, string>>]>([
    ['promoteHead', { 1: 'historical', 2: PROMOTED, 3: 'destroyed' }],
    ['restoreHistorical', { 1: 'historical', 2: 'destroyed', 3: 'destroyed' }],
    ['serverWinsDiscard', { 1: 'latest', 2: 'destroyed', 3: 'destroyed' }],
  ])('loses its refused tail by "%s"', (strategy, fates) => {
    const rows = chain('updated', 'created', 'created*');
    const split = partitionPartialIntentRows(rows, ({ id }) => id === '3');
    expect(fatesOf(planDesEventChainConvergence(split, 'SO-1', '[Test]', strategy))).toEqual(fates);
  });

  it('prefers the larger id among versions of the same number', () => {
    const rows = chain('updated', 'updated');
    for (const { raw } of rows) raw.sequence = 1;
    expect(fatesOf(mergePartialIntentRollbackPartitions([], rows, 'SO-1', '[Test]'))).toEqual({
      1: 'historical',
      2: 'latest',
    });
  });

  it('is decided apart from others', () => {
    const rows = chain('updated', 'created*', 'updated', 'created*');
    rows.forEach(({ raw }, index) => {
      Object.assign(raw, { line_business_id: index < 2 ? 'a' : 'b' });
    });
    expect(fatesOf(planServerWinsDiscardRowsByDesChainKey(rows, 'line_business_id', 'SO-1'))).toEqual({
      1: 'latest',
      2: 'destroyed',
      3: 'latest',
      4: 'destroyed',
    });
  });

  it.each<[string, () => unknown, string]>([
    [
      'a deleted version',
      () => planServerWinsDiscardRows(chain('deleted'), 'SO-1', '[Test]'),
      '[DesEventChainRollback] unexpected deleted sync status in 1',
    ],
    [
      'a refused version that the server knows as the latest',
      () => mergePartialIntentRollbackPartitions(chain('updated*'), [], 'SO-1', '[Test]'),
      '[Test] unexpected updated latest row in SO-1:tail/1',
    ],
    [
      'a latest version among those that were replaced',
      () => mergePartialIntentRollbackPartitions([], chain('created*'), 'SO-1', '[Test]'),
      '[Test] unhandled role "rejectedTail" in SO-1:demoted-predecessor/1',
    ],
  ])('refuses %s', (_, plan, message) => {
    expect(plan).toThrow(message);
  });
});

describe('the ledger rows of a refused document', () => {
  const movements = (...statuses: readonly AnyRow['_status'][]) =>
    statuses.map((_status, index) =>
      database.collection(StockMovement).prepareCreateFromRaw({ id: String(index + 1), _status }),
    );

  it('go when they were made here', () => {
    expect(fatesOf(planDestroyCreatedRows(movements('created', 'synced'), 'SO-1'))).toEqual({
      1: 'destroyed',
    });
    expect(() => planDestroyCreatedRows(movements('updated'), 'SO-1')).toThrow(
      '[SyncStatusRollback] unexpected updated side-effect row in SO-1/1',
    );
  });

  it('are hidden here when their cause is gone, and stay on the server', () => {
    const plan = planAppendOnlyOrphanConvergence(movements('created', 'synced'), 'SO-1');
    expect(plan.fieldUpdates).toMatchObject([{ assignments: { isDeleted: true } }]);
    expect(fatesOf(plan)).toEqual({ 1: 'destroyed', 2: 'historical' });
    expect(() => planAppendOnlyOrphanConvergence(movements('updated'), 'SO-1')).toThrow(
      '[AppendOnlyOrphanConvergence] unexpected updated append-only orphan in SO-1/1',
    );
  });
});
