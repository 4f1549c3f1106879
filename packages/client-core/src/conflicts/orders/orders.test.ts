/*
 * Checks how documents that wait for the server are matched to their rows, renumbered, recovered
 * after a refusal and rolled back. A test stores rows with storeWaiting, runs the operation on
 * them, and reads back one column by row id or the ids that are left. A row with no _status of its
 * own counts as waiting, so rows meant to stay untouched say 'synced' themselves. The seeds put
 * rows that must change next to similar ones that must not, since taking too much is as wrong as
 * taking too little.
 */
import type { Database } from '@marwinto/object-store';
import type { SyncConflict } from '@marwinto/shared/sync';
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { openTestDatabase } from '../../database/testing/test-database.ts';
import { bindConflictArchiveSender } from '../../sync/conflict-archive/index.ts';
import { readUnseenSyncNotices } from '../../sync/notices/index.ts';
import { executeCommandAttempt } from '../../trading/index.ts';
import { columnOf, idsIn, type RowsByTable, storeWaiting, TENANT } from '../testing/rows.ts';
import {
  type OrderTable,
  orderKeysFromRecord,
  renumberUnsyncedOrderAggregate,
  rollBackWithoutDraft,
  rollbackOrderKeysServerWinsWithArchive,
} from './index.ts';
import { recoverSalesReturnVoidConflicts } from './void-recovery/index.ts';

/**
 * Replaced before each test, so the helpers below read it when they are called and must not keep a
 * copy from when they were defined.
 */
let database: Database;
beforeEach(() => {
  database = openTestDatabase();
});

/**
 * The fields of a header that was created here and has no earlier version. Rolling such a document
 * back removes it, as there is nothing to return to.
 */
const first = { event_type: 'created', sequence: 1, is_latest: true };
const key = (billNo: string, orderTable: OrderTable = 'sales_orders') => ({
  orderTable,
  billNo,
  tenantId: TENANT,
});

// The expected text joins the found keys in the order in which the row lists them. 'SO-1, EX-2' is
// split at the comma and trimmed, and the prefix of each number picks its table. 'A1' has no such
// prefix, so reference_type 'sales' decides for sales_orders. A row of a detail table leads to the
// table of its header.
it.each([
  ['sales_exchange_return_details', { bill_no: 'EX-1' }, 'sales_exchanges EX-1'],
  ['sales_orders', { bill_no: '' }, ''],
  ['sales_orders', { bill_no: 'SO-1', tenant_id: '' }, ''],
  // A document's own receipt or payment.
  ['receipts', { bill_no: 'RCT-SO-1', reference_no: 'SO-1' }, ''],
  ['payments', { bill_no: 'PMT-PO-1', reference_no: 'PO-1' }, ''],
  [
    'receipts',
    { bill_no: 'RCT-RC-1', reference_no: 'SO-1, EX-2' },
    'sales_orders SO-1, sales_exchanges EX-2',
  ],
  ['receipts', { bill_no: 'RCT-RC-1', reference_no: 'A1,A2', reference_type: 'sales' }, ''],
  ['receipts', { bill_no: 'RCT-RC-1', reference_no: 'A1', reference_type: 'sales' }, 'sales_orders A1'],
  ['stock_movements', { reference_no: 'CHK-1', reference_type: 'inventory_check' }, 'inventory_checks CHK-1'],
  ['stock_movements', { reference_no: 'CHK-1', reference_type: 'other' }, ''],
  ['expenses', { reference_no: 'EXP-1' }, ''],
])('a row of %s with %o belongs to "%s"', (table, row, expected) => {
  // The row is spread last, so a case can replace the tenant with its own.
  const keys = orderKeysFromRecord({ tenant_id: TENANT, ...row }, table);
  expect(keys.map(({ orderTable, billNo }) => `${orderTable} ${billNo}`).join(', ')).toBe(expected);
});

describe('a new number', () => {
  it('reaches every row that names the document, and no other', async () => {
    // Three kinds of neighbours guard against renaming too much: a movement that is already
    // synced, one of another tenant, and a receipt for SO-AB, whose number begins with SO-A.
    await storeWaiting(database, {
      sales_orders: [{ id: 'order', bill_no: 'SO-A', ...first }],
      sales_order_details: [{ id: 'line', bill_no: 'SO-A' }],
      stock_movements: [
        { id: 'movement', reference_no: 'SO-A', remark: '销售 SO-A' },
        { id: 'synced', reference_no: 'SO-A', _status: 'synced' },
        { id: 'foreign', reference_no: 'SO-A', tenant_id: 'other' },
      ],
      settlement_allocations: [{ id: 'allocation', order_bill_no: 'SO-A', source_bill_no: 'RC-1' }],
      receipts: [
        { id: 'own', bill_no: 'RCT-SO-A', reference_no: 'SO-A' },
        { id: 'void', bill_no: 'RCT-CAN-SO-A', reference_no: 'SO-A' },
        { id: 'manual', bill_no: 'RCT-RC-1', reference_no: 'SO-B , SO-A', remark: '关联收款: SO-A,SO-B' },
        { id: 'similar', bill_no: 'RCT-SO-AB', reference_no: 'SO-AB' },
      ],
    });
    const { newBillNo } = await renumberUnsyncedOrderAggregate(database, {
      orderTable: 'sales_orders',
      oldBillNo: 'SO-A',
      tenantId: '',
    });
    // The end of the number is drawn at run time, so the later expectations are built from
    // newBillNo and not from a fixed text.
    expect(newBillNo).toMatch(/^SO-\d{8}-/);
    expect(columnOf(database, 'sales_orders', 'bill_no')).toEqual({ order: newBillNo });
    expect(columnOf(database, 'sales_order_details', 'bill_no')).toEqual({ line: newBillNo });
    // All three movements name SO-A, but the synced one and the one of the other tenant keep it.
    expect(columnOf(database, 'stock_movements', 'reference_no')).toEqual({
      movement: newBillNo,
      synced: 'SO-A',
      foreign: 'SO-A',
    });
    // A movement names its document by reference_no. Its remark is plain text to the renumbering
    // and goes on saying SO-A.
    expect(columnOf(database, 'stock_movements', 'remark')).toMatchObject({ movement: '销售 SO-A' });
    expect(columnOf(database, 'settlement_allocations', 'order_bill_no')).toEqual({ allocation: newBillNo });
    // RCT-SO-A and RCT-CAN-SO-A are numbers derived from the document's, so they are built again
    // from the new one. RCT-RC-1 was entered by itself and keeps its number, although it pays the
    // document.
    expect(columnOf(database, 'receipts', 'bill_no')).toEqual({
      own: `RCT-${newBillNo}`,
      void: `RCT-CAN-${newBillNo}`,
      manual: 'RCT-RC-1',
      similar: 'RCT-SO-AB',
    });
    // 'SO-B , SO-A' comes back without the spaces around the comma, with the other number kept and
    // the order unchanged.
    expect(columnOf(database, 'receipts', 'reference_no')).toMatchObject({
      manual: `SO-B,${newBillNo}`,
      similar: 'SO-AB',
    });
    // Here SO-A stood first in the list, and the new number takes that same place.
    expect(columnOf(database, 'receipts', 'remark')).toMatchObject({ manual: `关联收款: ${newBillNo},SO-B` });
  });

  it('happens together with that of the form which wrote the document, or not at all', async () => {
    const scope = { tenantId: TENANT, shopId: 's' };
    const form = { clientRequestId: 'form' };
    // Books the exchange through a form, so that a command attempt with the form's clientRequestId
    // remembers the number that the document got.
    const { billNo: oldBillNo } = await executeCommandAttempt(
      database,
      scope,
      'createSalesExchange',
      form,
      async (billNo) => {
        await storeWaiting(database, { sales_exchanges: [{ id: 'order', shop_id: 's', bill_no: billNo }] });
        return { billNo };
      },
    );
    const renumber = () =>
      renumberUnsyncedOrderAggregate(database, {
        orderTable: 'sales_exchanges',
        oldBillNo,
        tenantId: TENANT,
      });
    const numbers = () => columnOf(database, 'sales_exchanges', 'bill_no');
    // Taken before the spy replaces it, so that the mock can pass notices on to the real method
    // without calling itself.
    const { setLocal } = database.storage;
    // Local writes other than sync notices fail, as if the program ended while the attempt was
    // being renumbered. Notices must still get through, or the failure would come from them and
    // prove nothing about the attempt.
    vi.spyOn(database.storage, 'setLocal').mockImplementation((key, value) => {
      if (!key.startsWith('sync.notices')) throw new Error('killed');
      setLocal.call(database.storage, key, value);
    });
    await expect(renumber()).rejects.toThrow('killed');
    // The rows and the attempt share one write, so the failure of the second also takes back the
    // new number of the first.
    expect(numbers()).toEqual({ order: oldBillNo });

    // The real setLocal has to be back before the second try, which must be able to store the
    // attempt.
    vi.restoreAllMocks();
    const { newBillNo } = await renumber();
    expect(numbers()).toEqual({ order: newBillNo });
    // The same form is sent once more. Its callback must not run, for the attempt already has a
    // document; if it did, the promise would reject with 'booked twice'.
    const again = executeCommandAttempt(database, scope, 'createSalesExchange', form, () =>
      Promise.reject(new Error('booked twice')),
    );
    // The form answers with the new number, which shows that the attempt was renamed along with
    // the row.
    expect(await again).toEqual({ billNo: newBillNo, reused: true });
  });

  it('is only for documents that wait', async () => {
    // The header exists under the right number and tenant, so its synced state is the one thing
    // that can make the renumbering fail.
    await storeWaiting(database, { sales_orders: [{ id: 'order', bill_no: 'SO-A', _status: 'synced' }] });
    const renumber = (orderTable: string) =>
      renumberUnsyncedOrderAggregate(database, { orderTable, oldBillNo: 'SO-A', tenantId: TENANT });
    await expect(renumber('sales_orders')).rejects.toThrow('no unsynced header for sales_orders/SO-A');
    // The table is checked before any row is looked for, so the message is about the table and not
    // about a missing header.
    await expect(renumber('customers')).rejects.toThrow('customers is not an order table');
  });
});

it('a refused exchange leaves the sale that its goods have paid, which is owed again', async () => {
  // The goods returned with EX-1 have paid 5 of SO-2 through the allocation 'credit'. The sale is
  // a document of its own and must outlive the exchange.
  await storeWaiting(database, {
    sales_exchanges: [{ id: 'exchange', bill_no: 'EX-1', ...first }],
    sales_orders: [{ id: 'sale', bill_no: 'SO-2', ...first }],
    settlement_allocations: [
      {
        id: 'credit',
        direction: 'receipt',
        source_type: 'sales_exchange_return',
        source_bill_no: 'EX-1',
        order_table: 'sales_orders',
        order_bill_no: 'SO-2',
        action: 'allocate',
        amount: 5,
      },
    ],
  });
  // The server's refusal of the exchange, with the reason in context that its source sale is no
  // longer available.
  const conflict = {
    type: 'rejected_mutation',
    table: 'sales_exchanges',
    recordId: 'exchange',
    operation: 'create',
    code: 'CAUSALITY_CONFLICT',
    message: '原销售单已作废',
    context: { reason: 'sales_exchange_source_unavailable' },
    entityType: 'order',
    entityKey: { field: 'bill_no', value: 'EX-1' },
    localRecord: { id: 'exchange', tenant_id: TENANT },
  } as SyncConflict;
  // The recovery returns the conflicts that it leaves to others, so an empty list means that this
  // one has been dealt with.
  expect(await recoverSalesReturnVoidConflicts(database, [conflict])).toEqual([]);
  // Both the exchange and its allocation are gone. Without the allocation nothing here counts as
  // paid on SO-2 any more.
  expect(idsIn(database)).toEqual({ sales_orders: ['sale'] });
  const notices = readUnseenSyncNotices(database, { tenantId: TENANT, shopId: '' });
  // The user is told about the exchange that was given up, and gets no notice for the sale.
  expect(notices.map(({ label }) => label)).toEqual(['退换货单 EX-1']);
});

describe('a refused reversal of a receipt that went with its sale', () => {
  // Builds a refused creation. The context given by a case is spread after the usual reason, so it
  // can add to it or replace it.
  const refused = (table: string, recordId: string, context: object = {}) =>
    ({
      type: 'rejected_mutation',
      table,
      recordId,
      operation: 'create',
      code: 'CAUSALITY_CONFLICT',
      context: { reason: 'auto_receipt_void_invalid', ...context },
      localRecord: { id: recordId, tenant_id: TENANT },
    }) as SyncConflict;
  // Marks the receipt 'undo' as the automatic reversal of RC-1. The recovery may change this
  // reference_type, which is what the cases look at.
  const reversal = { reference_no: 'RC-1', reference_type: 'auto_receipt_cancellation' };
  const allocation = {
    id: 'al',
    direction: 'receipt',
    source_bill_no: 'RC-1',
    order_table: 'sales_orders',
    order_bill_no: 'SO-A',
  };
  // Keeps the sale and the reversal the same in all cases and varies the allocations, which tell
  // what RC-1 has paid as far as is known here.
  const store = (...allocations: readonly object[]) =>
    storeWaiting(database, {
      sales_orders: [{ id: 'a', bill_no: 'SO-A', ...first }],
      receipts: [{ id: 'undo', bill_no: 'RCT-CAN-RC-1', ...reversal }],
      settlement_allocations: allocations,
    });

  // The last value is the reference_type that the reversal has afterwards, or undefined when its
  // row is gone. With no allocation and no salesBillNo from the server, nothing links RC-1 to a
  // sale, and the reversal becomes a manual one. Either of the two links is enough to drop it.
  it.each([
    ['stands by itself when the server does not know what was paid', [], {}, 'manual_receipt_cancellation'],
    ['goes when the sale is in force', [], { salesBillNo: 'SO-A' }, undefined],
    ['goes when the receipt pays something else', [allocation], {}, undefined],
  ])('%s', async (_, allocations, context, left) => {
    await store(...allocations);
    const conflict = refused('receipts', 'undo', context);
    expect(await recoverSalesReturnVoidConflicts(database, [conflict])).toEqual([]);
    expect(columnOf(database, 'receipts', 'reference_type').undo).toBe(left);
  });

  it('waits for the next answer when something else was refused, which may be the reason', async () => {
    await store();
    // The context is emptied after the spread, so this refusal has no reason that the recovery
    // knows.
    const other = { ...refused('expenses', 'e'), context: {} } as SyncConflict;
    // The reversal is not handed back although its row stays as it was: it is put off, and the
    // other conflict is left to be settled first.
    expect(await recoverSalesReturnVoidConflicts(database, [refused('receipts', 'undo'), other])).toEqual([
      other,
    ]);
    expect(columnOf(database, 'receipts', 'reference_type')).toEqual({ undo: reversal.reference_type });
  });
});

describe('a rollback', () => {
  // Rolls back sales orders by their numbers, all in a single call.
  const roll = (...billNos: readonly string[]) =>
    rollbackOrderKeysServerWinsWithArchive(
      database,
      billNos.map((billNo) => key(billNo)),
      'test',
    );

  // Each case rolls back SO-A and lists the ids left in each table. In the first, receipt r has
  // also paid SO-B, so it stays and loses just the allocation of SO-A. In the second, the exchange
  // stays while its allocation to SO-A goes. In the last, version a2 goes and a1 remains, together
  // with the manual receipt; the receipt that the cancellation wrote goes with it.
  it.each<[string, RowsByTable, Readonly<Record<string, readonly string[]>>]>([
    [
      'leaves a receipt that has paid several documents, and the others of them',
      {
        sales_orders: [
          { id: 'a', bill_no: 'SO-A', ...first },
          { id: 'b', bill_no: 'SO-B', ...first },
          { id: 'c', bill_no: 'SO-C', ...first },
        ],
        stock_movements: [{ id: 'mb', reference_no: 'SO-B' }],
        receipts: [
          { id: 'r', bill_no: 'RCT-RC-1', reference_no: 'SO-A,SO-B', reference_type: 'manual_receipt' },
        ],
        settlement_allocations: ['SO-A', 'SO-B'].map((order_bill_no) => ({
          id: order_bill_no,
          source_bill_no: 'RC-1',
          order_bill_no,
        })),
      },
      {
        sales_orders: ['b', 'c'],
        stock_movements: ['mb'],
        receipts: ['r'],
        settlement_allocations: ['SO-B'],
      },
    ],
    [
      'takes along what the goods of an exchange have paid',
      {
        sales_orders: [
          { id: 'a', bill_no: 'SO-A', ...first },
          { id: 'b', bill_no: 'SO-B', ...first },
        ],
        sales_exchanges: [{ id: 'x', bill_no: 'EX-1', ...first }],
        settlement_allocations: ['SO-A', 'SO-B'].map((order_bill_no) => ({
          id: order_bill_no,
          direction: 'receipt',
          source_bill_no: 'EX-1',
          order_table: 'sales_orders',
          order_bill_no,
        })),
      },
      { sales_orders: ['b'], sales_exchanges: ['x'], settlement_allocations: ['SO-B'] },
    ],
    [
      'leaves money alone that was entered for a known document',
      {
        sales_orders: [
          { id: 'a1', bill_no: 'SO-A', ...first, is_latest: false, _status: 'updated' },
          { id: 'a2', bill_no: 'SO-A', event_type: 'cancelled', sequence: 2, is_latest: true },
        ],
        receipts: [
          { id: 'manual', bill_no: 'RCT-RC-1', reference_no: 'SO-A', reference_type: 'manual_receipt' },
          { id: 'own', bill_no: 'RCT-CAN-SO-A', reference_no: 'SO-A', reference_type: 'sales_cancellation' },
        ],
      },
      { sales_orders: ['a1'], receipts: ['manual'] },
    ],
  ])('%s', async (_, rows, left) => {
    await storeWaiting(database, rows);
    await roll('SO-A');
    // Compares the rows left in the whole database, so a row removed by mistake fails the case
    // just as a forgotten one does.
    expect(idsIn(database)).toEqual(left);
  });

  it('takes the number of the document from what had paid it', async () => {
    const receipt = { reference_type: 'manual_receipt' };
    // Receipt 'two' names another document besides SO-A, while 'one' names SO-A alone.
    await storeWaiting(database, {
      sales_orders: [{ id: 'a', bill_no: 'SO-A', ...first }],
      receipts: [
        {
          id: 'two',
          bill_no: 'RCT-RC-1',
          reference_no: 'SO-A,SO-B',
          remark: '关联收款: SO-A,SO-B',
          ...receipt,
        },
        { id: 'one', bill_no: 'RCT-RC-2', reference_no: 'SO-A', remark: '王芳的', ...receipt },
      ],
    });
    await roll('SO-A');
    // A list just loses the number. When nothing would be left, the receipt refers to itself:
    // RCT-RC-2 gets RC-2.
    expect(columnOf(database, 'receipts', 'reference_no')).toEqual({ two: 'SO-B', one: 'RC-2' });
    // The generated remark is a list and is shortened like the reference. A remark in the user's
    // own words stays as it is.
    expect(columnOf(database, 'receipts', 'remark')).toEqual({ two: '关联收款: SO-B', one: '王芳的' });
  });

  it('gives a version back that allocations of the document had replaced elsewhere', async () => {
    // Here SO-A is the source of the payment and SO-E the document paid. With order_sequence 2 the
    // allocation points at e2, the version of SO-E that came with it.
    const allocation = { source_bill_no: 'SO-A', order_table: 'sales_orders', order_bill_no: 'SO-E' };
    await storeWaiting(database, {
      sales_orders: [
        { id: 'a', bill_no: 'SO-A', ...first },
        { id: 'e1', bill_no: 'SO-E', ...first, is_latest: false, _status: 'updated' },
        { id: 'e2', bill_no: 'SO-E', event_type: 'modified', sequence: 2, is_latest: true },
      ],
      settlement_allocations: [{ id: 'al', ...allocation, order_sequence: 2 }],
    });
    await roll('SO-A');
    // Version e2 goes with the allocation, and e1 is the latest again although SO-E was not named
    // in the rollback.
    expect(columnOf(database, 'sales_orders', 'is_latest')).toEqual({ e1: true });
    // As the restored version is the one the server knows, it must no longer wait to be pushed.
    expect(columnOf(database, 'sales_orders', '_status')).toEqual({ e1: 'synced' });
  });

  it('touches nothing that the server has not kept', async () => {
    await storeWaiting(database, { sales_orders: [{ id: 'a', bill_no: 'SO-A', ...first }] });
    // The archive has to accept the rows before they are deleted, so a failing upload must leave
    // the database as it was.
    bindConflictArchiveSender(() => Promise.reject(new Error('offline')));
    try {
      await expect(roll('SO-A')).rejects.toThrow('offline');
      expect(idsIn(database)).toEqual({ sales_orders: ['a'] });

      // The cashier voids the sale during the upload.
      const kept: string[] = [];
      bindConflictArchiveSender(async (request) => {
        if (request.operation === 'part') kept.push(request.payload);
        // The length check makes this happen during the first part alone; a new version at every
        // part would keep changing what has to be archived.
        if (kept.length === 1 && request.operation === 'part') {
          await storeWaiting(database, { sales_orders: [{ id: 'late', bill_no: 'SO-A', sequence: 2 }] });
        }
        // Confirms the digest that the request brings, which tells the rollback that the upload is
        // complete.
        return { completedDigest: 'digest' in request ? request.digest : null } as never;
      });
      await roll('SO-A');
    } finally {
      // The sender is bound outside the test database, so it would stay in place for later tests
      // if an expectation failed before this.
      bindConflictArchiveSender(undefined);
    }
    // The version stored during the upload is gone as well, and no part of the document is left
    // behind.
    expect(idsIn(database)).toEqual({});
  });

  it('refuses what names no document', async () => {
    const target = { table: 'sales_order_details', entityType: 'order', tenantId: TENANT } as const;
    // Hides the roll of the enclosing block. The changes come last, so a case can take the tenant
    // away from an otherwise valid target.
    const roll = (field: 'bill_no' | 'business_id', value: string, changes: object = {}) =>
      rollBackWithoutDraft(database, { ...target, entityKey: { field, value }, ...changes });
    // The message speaks of sales_orders although the target names its detail table, because the
    // key is checked against the header's table.
    await expect(roll('business_id', 'SO-A')).rejects.toThrow(
      'entityKey.field mismatch for sales_orders: expected bill_no, got business_id',
    );
    // A value of blanks counts as none.
    await expect(roll('bill_no', ' ')).rejects.toThrow('entityKey.value is required');
    await expect(roll('bill_no', 'SO-A', { tenantId: '' })).rejects.toThrow('tenant_id is required');
  });
});
