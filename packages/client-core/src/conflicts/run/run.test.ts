/*
 * Runs the conflict resolution against a test database and checks which rows are left, what state
 * they are in and what the user is told. Rows are stored as waiting, then refusals and other
 * conflicts are made by hand and resolved. The archive that keeps copies of given-up work can be
 * made to fail, which forces the purge to do what the ordinary resolution would have done. The
 * last tests reach the purge through conflicts that nothing else settles, and by calling it for
 * everything.
 */
import type { Database } from '@marwinto/object-store';
import type { SyncConflict } from '@marwinto/shared/sync';
import { beforeEach, describe, expect, it } from 'vitest';
import { openTestDatabase } from '../../database/testing/test-database.ts';
import { bindConflictArchiveSender } from '../../sync/conflict-archive/index.ts';
import { readUnseenSyncNotices } from '../../sync/notices/index.ts';
import { purgeUnsyncedLocalChanges } from '../purge/index.ts';
import { columnOf, idsIn, type RowsByTable, storeWaiting, TENANT } from '../testing/rows.ts';
import { resolveSyncConflicts } from './index.ts';

/**
 * Not a constant, because the table of refused rows swaps in a second, empty database halfway
 * through a test. The helpers read the variable when they are called.
 */
let database: Database;
beforeEach(() => {
  database = openTestDatabase();
});

/**
 * Makes the refusal of a new row unless told otherwise. The changes replace whole fields: a
 * localRecord given there loses the id and tenant of this one.
 */
const refused = (table: string, recordId: string, changes: object = {}) =>
  ({
    type: 'rejected_mutation',
    table,
    recordId,
    operation: 'create',
    code: 'PERMISSION_DENIED',
    message: '没有权限',
    localRecord: { id: recordId, tenant_id: TENANT },
    ...changes,
  }) as SyncConflict;

/**
 * The only version of a sale, waiting to be pushed. Cases spread it and override the status, id or
 * sequence.
 */
const sale = { id: 'a', bill_no: 'SO-A', event_type: 'created', sequence: 1, is_latest: true };
/** A receipt that was voided before it could be pushed. */
const voidedReceipt: RowsByTable = {
  receipts: [
    { id: 'r', bill_no: 'RCT-RC-1', reference_type: 'manual_receipt' },
    { id: 'void', bill_no: 'RCT-CAN-RC-1', reference_type: 'manual_receipt_cancellation' },
  ],
  partner_ar_flows: [
    { id: 'f', reference_no: 'RC-1', reference_type: 'manual_receipt' },
    { id: 'fv', reference_no: 'RC-1', reference_type: 'manual_receipt_cancellation' },
  ],
  settlement_allocations: [
    { id: 'al', source_bill_no: 'RC-1', order_bill_no: 'SO-A', action: 'allocate' },
    { id: 'alv', source_bill_no: 'RC-1', order_bill_no: 'SO-A', action: 'cancel' },
  ],
};
/**
 * Compares labels alone, so these tests don't notice a change in the rest of a notice.
 */
const told = () =>
  readUnseenSyncNotices(database, { tenantId: TENANT, shopId: '' }).map(({ label }) => label);

/** Resolves a conflict while the server fails that many times to keep a copy of what is given up. */
async function resolveAfterFailures(failures: number, conflict: SyncConflict) {
  let uploads = 0;
  bindConflictArchiveSender(async (request) => {
    // The counter rises with each upload. With 1 failure the first upload throws and the second is
    // answered; with 3 the fourth is the first to be answered.
    if (uploads++ < failures) throw new Error('offline');
    return { completedDigest: 'digest' in request ? request.digest : null } as never;
  });
  try {
    // The await matters: without it the finally block would unbind the sender while the resolution
    // still needs it.
    return await resolveSyncConflicts(database, [conflict], 'push');
  } finally {
    // The sender isn't bound to one database, so it would outlast this call and answer for later
    // tests.
    bindConflictArchiveSender(undefined);
  }
}

// What goes along with a refused row depends on its reference_type as well as its numbers. In the
// first two cases receipt r names SO-A. As a manual_receipt it leaves the sale and takes
// allocation al, whose source RC-1 is found in RCT-RC-1; as a receipt of type sales it takes the
// new sale with its stock movement. A void hangs on its receipt and not the other way round:
// refusing r removes both, refusing the void leaves r, f and al.
describe('a refused row', () => {
  // A case holds its name, the stored rows, the refusal, the ids that must be left in each table,
  // and the labels that the user must be told.
  it.each<
    [string, RowsByTable, SyncConflict, Readonly<Record<string, readonly string[]>>, readonly string[]]
  >([
    [
      'that was entered by itself goes alone, with what it paid',
      {
        sales_orders: [sale],
        receipts: [{ id: 'r', bill_no: 'RCT-RC-1', reference_no: 'SO-A', reference_type: 'manual_receipt' }],
        settlement_allocations: [{ id: 'al', source_bill_no: 'RC-1', order_bill_no: 'SO-A' }],
      },
      refused('receipts', 'r'),
      { sales_orders: ['a'] },
      ['收款单 RCT-RC-1'],
    ],
    [
      'of money that a new sale has brought takes the sale along',
      {
        sales_orders: [sale],
        stock_movements: [{ id: 'm', reference_no: 'SO-A' }],
        receipts: [{ id: 'r', bill_no: 'RCT-SO-A', reference_no: 'SO-A', reference_type: 'sales' }],
      },
      refused('receipts', 'r'),
      {},
      ['销售单 SO-A'],
    ],
    [
      'of an opening balance is told by its partner',
      {
        customers: [{ id: 'c', name: '王芳', _status: 'synced' }],
        partner_ar_flows: [
          {
            id: 'f',
            reference_no: 'OPEN',
            reference_type: 'adjustment',
            partner_type: 'customer',
            partner_id: 'c',
          },
        ],
      },
      refused('partner_ar_flows', 'f'),
      { customers: ['c'] },
      ['王芳'],
    ],
    [
      'that names a sale of the server goes alone',
      {
        sales_orders: [{ ...sale, _status: 'synced' }],
        payments: [{ id: 'p', bill_no: 'PMT-X', reference_no: 'SO-A', reference_type: 'other' }],
      },
      refused('payments', 'p'),
      { sales_orders: ['a'] },
      ['付款单 PMT-X'],
    ],
    [
      'of the debt that a void brings back takes the void along',
      {
        receipts: [
          { id: 'r', bill_no: 'RCT-RC-1', reference_type: 'manual_receipt', _status: 'synced' },
          { id: 'void', bill_no: 'RCT-CAN-RC-1', reference_type: 'manual_receipt_cancellation' },
        ],
        partner_ar_flows: [{ id: 'f', reference_no: 'RC-1', reference_type: 'manual_receipt_cancellation' }],
        settlement_allocations: [
          { id: 'al', source_bill_no: 'RC-1', order_bill_no: 'SO-A', action: 'cancel' },
        ],
      },
      refused('partner_ar_flows', 'f'),
      { receipts: ['r'] },
      ['收款单 RCT-CAN-RC-1'],
    ],
    [
      'of a receipt takes its void along',
      voidedReceipt,
      refused('receipts', 'r'),
      {},
      ['收款单 RCT-RC-1', '收款单 RCT-CAN-RC-1'],
    ],
    [
      'of the void of a receipt leaves the receipt',
      voidedReceipt,
      refused('receipts', 'void'),
      { receipts: ['r'], partner_ar_flows: ['f'], settlement_allocations: ['al'] },
      ['收款单 RCT-CAN-RC-1'],
    ],
    [
      'of the debt that comes back with it leaves it too',
      voidedReceipt,
      refused('partner_ar_flows', 'fv'),
      { receipts: ['r'], partner_ar_flows: ['f'], settlement_allocations: ['al'] },
      ['收款单 RCT-CAN-RC-1'],
    ],
    [
      'of no bill goes alone, or with what takes it back',
      { expenses: ['EXP-1', 'REV-EXP-1', 'EXP-2'].map((bill_no) => ({ id: bill_no, bill_no })) },
      refused('expenses', 'EXP-1'),
      { expenses: ['EXP-2'] },
      ['费用单 EXP-1', '费用单 REV-EXP-1'],
    ],
    [
      'of a customer takes along what he owed before the books',
      {
        customers: [{ id: 'c', name: '王芳' }],
        partner_ar_flows: [
          { id: 'open', partner_id: 'c', reference_no: 'OPEN' },
          { id: 'sale', partner_id: 'c', reference_no: 'SO-A' },
        ],
      },
      refused('customers', 'c'),
      { partner_ar_flows: ['sale'] },
      ['王芳'],
    ],
    ['that is gone already needs nothing', {}, refused('expenses', 'e'), {}, []],
    [
      'that the server has by now stays',
      { expenses: [{ id: 'e', bill_no: 'EXP-1', _status: 'synced' }] },
      refused('expenses', 'e'),
      { expenses: ['e'] },
      [],
    ],
  ])('%s', async (_, rows, conflict, left, notices) => {
    await storeWaiting(database, rows);
    const result = await resolveSyncConflicts(database, [conflict], 'push');
    // This holds for the cases without anything to remove too: a row that is gone or already
    // synced still settles its conflict.
    expect(result).toMatchObject({
      resolved: 1,
      errors: [],
      remainingConflicts: [],
      dataLoss: { intentCleanupCount: 1 },
    });
    // Tables without rows don't show up in idsIn, so a table that the case doesn't list must be
    // empty.
    expect(idsIn(database)).toEqual(left);
    expect(told()).toEqual(notices);

    // The purge as the last resort removes the same rows.
    database = openTestDatabase();
    await storeWaiting(database, rows);
    // Three failed uploads outlast the ordinary attempts, whereas a single one would be made good
    // by the second attempt.
    await resolveAfterFailures(3, conflict);
    expect(idsIn(database)).toEqual(left);
    expect(told()).toEqual(notices);
  });

  // The amounts are netted. An allocation of 11 and an undo of -11 cancel out and both rows go;
  // with an undo of -31 the refused 11 is taken out of it, and -31 + 11 leaves -20.
  it.each([
    ['all of it', -11, {}],
    ['more', -31, { undo: -20 }],
  ])('that a later one takes back, %s, leaves nothing to take back', async (_, amount, left) => {
    // Source and order are the same in both rows, which is what makes the second one take back the
    // first.
    const allocation = { source_bill_no: 'RC-1', order_bill_no: 'SO-A', order_table: 'sales_orders' };
    await storeWaiting(database, {
      sales_orders: [{ ...sale, _status: 'synced' }],
      settlement_allocations: [
        { id: 'al', action: 'allocate', amount: 11, ...allocation },
        { id: 'undo', action: 'cancel', amount, ...allocation },
      ],
    });
    await resolveSyncConflicts(database, [refused('settlement_allocations', 'al')], 'push');
    expect(columnOf(database, 'settlement_allocations', 'amount')).toEqual(left);
  });

  // Both orders are tried because the refusals arrive one at a time: either the middle version of
  // the sale goes first or the latest one does.
  it.each([
    ['r2', 'r3'],
    ['r3', 'r2'],
  ])(
    'of older programs (%s, %s) takes its version of the sale along, and leaves the one that the server knows',
    async (...ids) => {
      const version = (sequence: number, changes: object) => ({
        ...sale,
        id: `a${sequence}`,
        sequence,
        is_latest: false,
        event_type: 'modified',
        event_id: `e${sequence}`,
        ...changes,
      });
      // Sequence and event id tie an allocation to one version of the sale: al2 belongs to a2
      // through sequence 2 and event e2, al3 to a3.
      const allocation = (sequence: number) => ({
        id: `al${sequence}`,
        source_bill_no: `RC-${sequence}`,
        order_bill_no: 'SO-A',
        order_table: 'sales_orders',
        order_sequence: sequence,
        order_event_id: `e${sequence}`,
        action: 'allocate',
      });
      const money = { reference_type: 'manual_receipt' };
      // Version a1 is on the server and has only lost its is_latest mark here, while a2 and a3 are
      // new.
      await storeWaiting(database, {
        sales_orders: [
          version(1, { event_type: 'created', _status: 'updated', _changed: 'is_latest' }),
          version(2, {}),
          version(3, { is_latest: true }),
        ],
        receipts: [2, 3].map((number) => ({ id: `r${number}`, bill_no: `RCT-RC-${number}`, ...money })),
        settlement_allocations: [allocation(2), allocation(3)],
      });
      // Resolved one after the other, so the second refusal meets the rows that the first has
      // left.
      for (const id of ids) await resolveSyncConflicts(database, [refused('receipts', id)], 'push');
      expect(idsIn(database)).toEqual({ sales_orders: ['a1'] });
      // With a2 and a3 gone, a1 has to be the latest version again, or the sale would have none.
      expect(columnOf(database, 'sales_orders', 'is_latest')).toEqual({ a1: true });
    },
  );

  it('stays when nobody knows what the server has', async () => {
    await storeWaiting(database, { customers: [{ id: 'c', name: '王芳', _status: 'updated' }] });
    // The refusal of an update brings no serverRecord, so there is nothing to put in place of the
    // local change.
    const conflict = refused('customers', 'c', { operation: 'update' });
    const { outcomes, ...result } = await resolveSyncConflicts(database, [conflict], 'pull');
    // The first attempt could be repeated, and both clean-ups after it fail for want of the
    // server's version.
    expect(outcomes.map(({ status }) => status)).toEqual([
      'retryableFailure',
      'cleanupFailed',
      'cleanupFailed',
    ]);
    // The phase is a pull, so the next step is done even though the purge failed. The conflict is
    // handed back as still open.
    expect(result).toMatchObject({
      remainingConflicts: [conflict],
      nextStep: { kind: 'done' },
      dataLoss: {
        globalPurge: {
          purgeFailed: true,
          purgeError: '1 pending record(s) skipped: unsupported sync status (updated)',
        },
      },
    });
    expect(result.errors).toContain(
      'Refusing to destroy synced LWW record customers/c without server snapshot',
    );
    expect(columnOf(database, 'customers', '_status')).toEqual({ c: 'updated' });
    // Nothing was given up, so there is nothing to tell the user.
    expect(told()).toEqual([]);
  });
});

describe('a change that the server refuses', () => {
  // The numbers are the failed uploads and the conflicts that then count as resolved. A change
  // that only the purge takes back counts as 0.
  it.each([
    ['at its second attempt', 1, 1],
    ['only with the purge', 3, 0],
  ])(
    'of a product is taken back, though the server can keep it %s, and no other edit is lost',
    async (_, failures, resolved) => {
      const head = {
        business_id: 'p',
        is_latest: true,
        _status: 'updated',
        _changed: 'retail_price',
      } as const;
      // In the SKU, business_id has to follow the spread, or head would give it the product's id p
      // in place of its own.
      await storeWaiting(database, {
        products: [{ id: 'product', code: 'A1', retail_price: 30, ...head }],
        product_skus: [{ id: 'sku', retail_price: 30, ...head, business_id: 's', product_business_id: 'p' }],
      });
      // The server's record has camelCase fields, unlike the stored rows. Its price of 10 must
      // replace the 30 that was entered here.
      const serverRecord = { id: 'product', tenantId: TENANT, businessId: 'p', code: 'A1', retailPrice: 10 };
      const conflict = refused('products', 'product', {
        operation: 'update',
        entityType: 'product',
        entityKey: { field: 'business_id', value: 'p' },
        serverRecord,
      });
      expect(await resolveAfterFailures(failures, conflict)).toMatchObject({ resolved });
      expect(columnOf(database, 'products', 'retail_price')).toEqual({ product: 10 });
      // A row left as updated would be pushed again with the next synchronisation.
      expect(columnOf(database, 'products', '_status')).toEqual({ product: 'synced' });
      // The server has not said what it has of the SKU.
      expect(columnOf(database, 'product_skus', '_status')).toEqual({ sku: 'updated' });
      // The user is told once, however many uploads failed before.
      expect(told()).toEqual(['A1']);
    },
  );

  // Either half may be the refused one: the flow f itself, or the log l, which leads to the flow
  // through its resource id. Both have to go, while the synced customer stays.
  it.each([
    ['partner_ar_flows', 'f', {}],
    ['operation_logs', 'l', { resourceType: 'opening_balance_adjustment', resourceId: 'f' }],
  ])('of an opening balance is taken back with its log: %s', async (table, recordId, localRecord) => {
    const flow = {
      id: 'f',
      reference_type: 'opening_balance_correction',
      partner_type: 'customer',
      partner_id: 'c',
    };
    await storeWaiting(database, {
      customers: [{ id: 'c', name: '王芳', _status: 'synced' }],
      partner_ar_flows: [flow],
      operation_logs: [{ id: 'l', resource_type: 'opening_balance_adjustment', resource_id: 'f' }],
    });
    const conflict = refused(table, recordId, { code: 'OPENING_BALANCE_STALE', localRecord });
    await resolveSyncConflicts(database, [conflict], 'push');
    expect(idsIn(database)).toEqual({ customers: ['c'] });
    expect(told()).toEqual(['王芳']);
  });
});

describe('what no server of today answers', () => {
  const bill = { entityType: 'order', entityKey: { field: 'bill_no', value: 'SO-A' } } as const;
  const head = { id: 'server', tenant_id: TENANT, event_type: 'created' };
  // The first version of a sale that the server has. Just its is_latest mark was changed here,
  // when the void followed as version 2.
  const known = { ...sale, is_latest: false, _status: 'updated', _changed: 'is_latest' } as const;
  const ofVoid = { id: 'void', bill_no: 'SO-A', event_type: 'cancelled', sequence: 2, is_latest: true };
  // The server is at sequence 2 already, the number that the local void has taken as well.
  const sequenceConflict = {
    type: 'sequence_conflict',
    table: 'sales_orders',
    ...bill,
    serverMaxSequence: 2,
  } as const;

  // A case holds its name, the action that the audit must show, the stored rows, the conflicts and
  // the ids left. Customer c comes back without a server record, by losing its deletion mark; d
  // also gets the phone 139 from the server in place of __del_1. In the last case the server's
  // latest version is a void too, so the local void goes, and version a stays as the server has
  // it.
  it.each<
    [string, string, RowsByTable, readonly SyncConflict[], Readonly<Record<string, readonly string[]>>]
  >([
    [
      'the refusal of a deletion brings the row back, with the number that it had',
      'restoreRejectedDelete',
      {
        customers: [
          { id: 'c', name: '王芳', is_deleted: true, _status: 'updated', _changed: 'is_deleted' },
          { id: 'd', phone: '__del_1', is_deleted: true, _status: 'updated', _changed: 'is_deleted,phone' },
        ],
      },
      [
        refused('customers', 'c', { operation: 'delete' }),
        refused('customers', 'd', {
          operation: 'delete',
          serverRecord: { id: 'd', tenantId: TENANT, phone: '139', isDeleted: false },
        }),
      ],
      { customers: ['c', 'd'] },
    ],
    [
      'a taken number of a sale that is gone here leaves nothing to do',
      'orderRenumber',
      {},
      [
        {
          ...sequenceConflict,
          recordId: 'gone',
          serverLatestRecord: head,
          localRecord: { id: 'gone', tenant_id: TENANT, sequence: 1, _status: 'created' },
        },
      ],
      {},
    ],
    [
      'a void that the server has too, and a change that it has not, both give way',
      'compositeOrderResolution',
      { sales_orders: [known, ofVoid] },
      [
        { ...sequenceConflict, recordId: 'void', serverLatestRecord: { ...head, event_type: 'cancelled' } },
        {
          type: 'identity_conflict',
          table: 'sales_orders',
          ...bill,
          recordId: 'a',
          conflictField: 'code',
          conflictValue: '',
          serverRecord: head,
        },
      ],
      { sales_orders: ['a'] },
    ],
  ])('%s', async (_, action, rows, conflicts, left) => {
    await storeWaiting(database, rows);
    const { remainingConflicts, outcomes } = await resolveSyncConflicts(database, conflicts, 'push');
    // Looks at the first entry of the first outcome alone; the checks below cover what the
    // resolution did to the rows.
    expect(outcomes[0]?.audit[0]).toMatchObject({ action });
    expect(remainingConflicts).toEqual([]);
    expect(idsIn(database)).toEqual(left);
    // The case that leaves no rows has no table to name. It falls back to customers, which is
    // empty there, so the checks on it hold.
    const [table = 'customers'] = Object.keys(left);
    expect(
      Object.values(columnOf(database, table, '_status')).filter((status) => status !== 'synced'),
    ).toEqual([]);
    expect(Object.values(columnOf(database, table, 'is_deleted')).some(Boolean)).toBe(false);
    // Searches the phones of all customers at once for a leftover of the deletion.
    expect(JSON.stringify(columnOf(database, 'customers', 'phone'))).not.toContain('__del');
  });
});

it('what nobody can make sense of is purged row by row', async () => {
  await storeWaiting(database, {
    expenses: [{ id: 'e', bill_no: 'EXP-1' }],
    drafts: [
      { id: 'retired', type: 'linked_settlement_intent', bill_no: 'SO-A' },
      { id: 'other', conflict_status: 'pending', bill_no: 'SO-A' },
    ],
    sales_orders: [sale],
    sales_order_details: [{ id: 'd', bill_no: 'SO-A' }],
  });
  // The first names a table that doesn't exist and finds no row. The third names a line of the
  // sale, not the sale itself.
  const conflicts = [refused('nonsense', 'x'), refused('expenses', 'e'), refused('sales_order_details', 'd')];
  const { dataLoss, nextStep } = await resolveSyncConflicts(database, conflicts, 'push');
  expect(nextStep).toEqual({ kind: 'retryFullSync', reason: 'scopedCleanup' });
  // The 2 are the expense e and the line d, the rows that the conflicts name. The sale goes with
  // its line without being counted, and the cleared draft is the linked_settlement_intent one of
  // SO-A.
  expect(dataLoss.globalPurge).toMatchObject({ purgedRecords: 2, clearedDrafts: 1, scope: 'scoped' });
  expect(idsIn(database)).toEqual({});
  // A pending conflict doesn't cost a draft its place in a scoped purge, though it would in a
  // global one.
  expect(columnOf(database, 'drafts', 'type')).toEqual({ other: '' });
});

it('everything that waits can be purged at once', async () => {
  await storeWaiting(database, {
    expenses: [{ id: 'e' }, { id: 'known', _status: 'synced' }],
    products: [{ id: 'p', business_id: 'p', is_latest: true, _status: 'updated' }],
    sales_orders: [
      { ...sale, id: 'a1', is_latest: false, _status: 'updated' },
      { ...sale, id: 'a2', sequence: 2, event_type: 'cancelled' },
    ],
    drafts: [{ id: 'retired', conflict_status: 'pending' }, { id: 'other' }],
  });
  const result = await purgeUnsyncedLocalChanges(database, { scope: { kind: 'global' } });
  // The 4 are e, p, a1 and a2. Only e and a2 are removed, being new here; p and a1 are known to
  // the server and stay. Drafts are counted apart.
  expect(result).toEqual({ purgedRecords: 4, clearedDrafts: 1 });
  expect(idsIn(database)).toEqual({ expenses: ['known'], products: ['p'], sales_orders: ['a1'] });
  // The product keeps its row and merely stops waiting, so its change isn't pushed any more.
  expect(columnOf(database, 'products', '_status')).toEqual({ p: 'synced' });
  expect(columnOf(database, 'drafts', 'id')).toEqual({ other: 'other' });
});
