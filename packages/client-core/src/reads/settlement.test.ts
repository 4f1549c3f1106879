/*
 * Checks the settlement reads against a test database: which allocations count, how far a sale is
 * settled, what is left of a source, how return credit is spread and which receipts can be
 * reversed. Most cases store rows directly through `allocate` and `sell`, whose defaults fit
 * together, so a case states just what differs. The case on how a sale was paid goes through
 * `TestDesk` instead, where the order of selling, receiving, synchronising and voiding matters.
 */
import type { Database } from '@marwinto/object-store';
import { describe, expect, it } from 'vitest';
import {
  findLatestHeaderByBillNo,
  Receipt,
  SalesExchange,
  SalesOrder,
  SettlementAllocation,
} from '../database/index.ts';
import { CUSTOMER, OTHER_SHOP, SELLER, SHOP, TENANT } from '../database/testing/shop.ts';
import { openTestDatabase } from '../database/testing/test-database.ts';
import { storeCurrentRows } from '../documents/testing/rows.ts';
import {
  loadPartnerUnsettledOrderCandidates,
  readCustomerReturnCreditAllocations,
  readFinancialDocument,
} from '../finance/index.ts';
import { TestDesk } from '../finance/testing/desk.ts';
import { loadAttachedSettlementLedgerRows, loadOrderDecoupledNetMap } from './allocations.ts';
import { loadReversibleCashReceipts, loadSaleReceiptHistory } from './receipts.ts';
import { fetchLiveHeads } from './settled-documents.ts';
import {
  loadDocumentSettlementFactsBatch,
  loadSourceNetAllocations,
  loadSourceRemainingCapacities,
  queryEffectiveLinkedOrdersWithPresenceBySource,
} from './settlement-facts.ts';

const ofSales = { tenantId: TENANT, table: 'sales_orders' } as const;

/** Stores allocations of receipt `RC-1` to sale `SO-1`, taken by the server, unless the row says otherwise. */
function allocate(database: Database, ...rows: readonly Partial<SettlementAllocation['raw']>[]) {
  // The row is spread last, so it overrides any default. Without an `order_sequence`, an
  // allocation isn't tied to a version of the sale.
  return storeCurrentRows(
    database,
    SettlementAllocation,
    ...rows.map((row) => ({
      direction: 'receipt' as const,
      source_bill_no: 'RC-1',
      order_table: 'sales_orders',
      order_bill_no: 'SO-1',
      action: 'allocate' as const,
      amount: 10,
      _status: 'synced' as const,
      ...row,
    })),
  );
}

function sell(database: Database, ...rows: readonly Partial<SalesOrder['raw']>[]) {
  // Sequence 1 is what allocations with `order_sequence: 1` refer to, which marks them as included
  // in the header's `paid_amount`.
  const sale = {
    customer_id: CUSTOMER,
    final_amount: 100,
    status: 'confirmed',
    bill_no: 'SO-1',
    sequence: 1,
  };
  // An empty object stores the default sale, while no argument stores nothing.
  return storeCurrentRows(database, SalesOrder, ...rows.map((row) => ({ ...sale, ...row })));
}

/**
 * Gives undefined when there is no live sale of that number.
 */
function factsOf(database: Database, billNo = 'SO-1') {
  const headers = fetchLiveHeads(database, 'sales_orders', TENANT, [billNo]);
  return loadDocumentSettlementFactsBatch({ ...ofSales, database, headers }).get(billNo);
}

describe('an allocation that the server has not taken', () => {
  const pending = { _status: 'created' } as const;

  it('counts as long as the version or document is there that it was written for', async () => {
    const database = openTestDatabase();
    await sell(database, { event_id: 'known' });
    // The amounts identify the rows. 1 names a version that exists and 3 names just the sale,
    // which exists too. 2 names a version that is gone and 4 a sale that was never stored, so both
    // drop out. 5 points at the same missing sale but was taken by the server, so it stays.
    await allocate(
      database,
      { ...pending, amount: 1, order_sequence: 1, order_event_id: 'known' },
      { ...pending, amount: 2, order_sequence: 2, order_event_id: 'gone' },
      { ...pending, amount: 3 },
      { ...pending, amount: 4, order_bill_no: 'SO-2' },
      { amount: 5, order_bill_no: 'SO-2', order_sequence: 2, order_event_id: 'gone' },
    );
    const query = { ...ofSales, database, billNos: ['SO-1', 'SO-2'] };
    expect(loadAttachedSettlementLedgerRows(query).map(({ amount }) => amount)).toEqual([1, 3, 5]);
  });

  it('leaves a trace at its source', async () => {
    const database = openTestDatabase();
    // No sale is stored, so the pending row attaches to nothing: it gives no link, yet it still
    // shows as a ledger row.
    await allocate(database, pending);
    // Asks by the full number although the row is stored under `RC-1`, so the normalising is
    // covered too.
    const query = { database, tenantId: TENANT, direction: 'receipt', sourceBillNo: 'RCT-RC-1' } as const;
    const presence = queryEffectiveLinkedOrdersWithPresenceBySource(query);
    expect(presence).toEqual({ hasLedgerRows: true, links: [] });
  });
});

describe('how far a sale is settled', () => {
  it('takes from the header what it already includes', async () => {
    const database = openTestDatabase();
    await sell(database, { paid_amount: 60 }, { bill_no: 'SO-2', paid_amount: 50 });
    await allocate(
      database,
      { amount: 50, order_sequence: 1 },
      { amount: 20, source_bill_no: 'RC-2' },
      { amount: 50, order_bill_no: 'SO-2', order_sequence: 1 },
    );
    // The header's 60 includes the 50 of version 1, and the 20 from `RC-2` comes on top: 60 + 20 =
    // 80 settled and 50 + 20 = 70 linked. The remaining 60 - 50 = 10 must have been paid with the
    // sale.
    expect(factsOf(database)).toMatchObject({ settled: 80, unpaid: 20, linkedCash: 70, embeddedCash: 10 });
    const nets = loadOrderDecoupledNetMap({ ...ofSales, database, billNos: ['SO-1', 'SO-2'] });
    // `SO-2` has no entry, because its one allocation is already in the header.
    expect(nets).toEqual(new Map([['SO-1', 20]]));
  });

  it('forgets a receipt that was reversed', async () => {
    const database = openTestDatabase();
    await sell(database, { paid_amount: 100 });
    await allocate(database, { amount: 40, order_sequence: 1 });
    const customer = {
      partnerType: 'customer',
      partnerId: CUSTOMER,
      tenantId: TENANT,
      shopId: SHOP,
    } as const;
    // Paid in full, so the sale isn't offered yet.
    expect(loadPartnerUnsettledOrderCandidates({ ...customer, database })).toEqual([]);
    // The reversal is recognised by its bill number. The header still says 100 paid, so the 40 has
    // to be taken off while reading: 100 - 40 = 60.
    await storeCurrentRows(database, Receipt, { bill_no: 'RCT-CAN-RC-1', amount: -40 });
    expect(factsOf(database)).toMatchObject({ settled: 60, unpaid: 40 });
    expect(loadPartnerUnsettledOrderCandidates({ ...customer, database })).toMatchObject([
      { billNo: 'SO-1', unpaidAmount: 40 },
    ]);
  });

  it('forgets the credit of an exchange that was cancelled, not that of one unknown', async () => {
    const database = openTestDatabase();
    await sell(database, {});
    await storeCurrentRows(database, SalesExchange, { bill_no: 'EX-1', status: 'cancelled' });
    // `EX-1` is stored as cancelled, so its 30 is dropped. `EX-2` isn't stored at all, and its 5
    // still counts.
    await allocate(database, { source_bill_no: 'EX-1', amount: 30 }, { source_bill_no: 'EX-2', amount: 5 });
    expect(factsOf(database)).toMatchObject({ settled: 5, linkedReturnCredit: 5 });
  });
});

it('knows what can still be allocated of a source', async () => {
  const database = openTestDatabase();
  await sell(database, {}, { bill_no: 'SO-2', status: 'cancelled' });
  await storeCurrentRows(
    database,
    Receipt,
    { bill_no: 'RCT-RC-1', amount: 100 },
    { bill_no: 'RCT-RC-2', amount: 100, receipt_kind: 'stored_value_top_up' },
  );
  // A credit of 80, of which 20 was already refunded, leaves 60 to allocate.
  await storeCurrentRows(database, SalesExchange, { bill_no: 'EX-1', net_amount: -80, paid_amount: -20 });
  await allocate(
    database,
    { amount: 60 },
    { amount: 30, order_bill_no: 'SO-2' },
    { amount: 45, source_bill_no: 'EX-1' },
  );
  const query = { database, tenantId: TENANT, direction: 'receipt' } as const;
  // Mixes full and short forms, while the results are keyed by the short one. `RC-3` has no
  // receipt.
  const sourceBillNos = ['RCT-RC-1', 'RC-2', 'EX-1', 'RC-3'];
  // The 30 on `SO-2` is missing here because that sale is cancelled.
  expect(loadSourceNetAllocations({ ...query, sourceBillNos }).get('RC-1')).toEqual({
    netAllocated: 60,
    links: [{ orderTable: 'sales_orders', orderBillNo: 'SO-1', amount: 60 }],
  });
  // `RC-1` keeps 100 - 60 = 40 and `EX-1` keeps 60 - 45 = 15. `RC-2` is a top-up and `RC-3` is
  // unknown, so both have 0.
  expect(Object.fromEntries(loadSourceRemainingCapacities({ ...query, sourceBillNos }))).toEqual({
    'RC-1': 40,
    'RC-2': 0,
    'EX-1': 15,
    'RC-3': 0,
  });
});

it('puts the credit of a return on the sale that the goods came with, then on the oldest document', async () => {
  const database = openTestDatabase();
  // The preferred sale is the newest, so its first place in the plan can't come from its date.
  // `SO-0` is the oldest but fully paid, and would show up early in the plan if paid sales weren't
  // left out.
  await sell(
    database,
    { bill_no: 'SO-3', bill_date: 3, final_amount: 30 },
    { bill_no: 'SO-1', bill_date: 1, final_amount: 50 },
    { bill_no: 'SO-0', bill_date: 0, final_amount: 50, paid_amount: 50 },
  );
  await storeCurrentRows(
    database,
    SalesExchange,
    { bill_no: 'EX-2', bill_date: 2, customer_id: CUSTOMER, net_amount: 40 },
    { bill_no: 'EX-9', bill_date: 0, customer_id: CUSTOMER, net_amount: -40 },
  );
  const plan = readCustomerReturnCreditAllocations({
    database,
    tenantId: TENANT,
    shopId: SHOP,
    customerId: CUSTOMER,
    sourceBillNo: 'EX-10',
    creditAmount: 100,
    preferredOrderBillNo: 'SO-3',
  });
  // The credit of 100 runs out on the way: 30 for `SO-3` leaves 70, 50 for `SO-1` leaves 20, and
  // `EX-2` gets those 20 of its 40.
  expect(plan.map(({ orderBillNo, step }) => [orderBillNo, step.amount])).toEqual([
    ['SO-3', 30],
    ['SO-1', 50],
    ['EX-2', 20],
  ]);
});

it('tells how a sale was paid, and which cash can go back with it', async () => {
  const desk = await TestDesk.open();
  // 10 of the 100 is paid with the sale, and the two receipts below bring the other 90.
  const sale = await desk.sell(CUSTOMER, 100, 10);
  const receipts = [await desk.receive(CUSTOMER, 60), await desk.receive(CUSTOMER, 30)];
  // Reads the header afresh at each call, since the steps in between can change it.
  const read = () => {
    const head = findLatestHeaderByBillNo(desk.database, SalesOrder, { tenantId: TENANT, billNo: sale });
    if (!head) throw new Error(`${sale} is not there`);
    return head;
  };
  // Before synchronising, neither receipt is offered for reversal.
  expect(loadReversibleCashReceipts(desk.database, read())).toEqual([]);
  desk.synchronise();
  await desk.execute({ kind: 'voidReceiptDoc', billNo: receipts[1] ?? '' });
  desk.synchronise();

  const history = loadSaleReceiptHistory(desk.database, read());
  // The voided 30 no longer counts: 10 + 60 = 70 is settled and 30 is open again.
  expect(history).toMatchObject({ embedded: 10, facts: { settled: 70, unpaid: 30 }, returnCredits: [] });
  // A voided receipt stays in the history, marked as cancelled, but is absent from the reversible
  // ones below.
  expect(history.receipts.map(({ billNo, amount, cancelled }) => [billNo, amount, cancelled])).toEqual([
    [`RCT-${receipts[0]}`, 60, false],
    [`RCT-${receipts[1]}`, 30, true],
  ]);
  const reversible = loadReversibleCashReceipts(desk.database, read());
  expect(reversible.map((row) => row.bill_no)).toEqual([`RCT-${receipts[0]}`]);
});

it('reads a money document of the tenant and shop only', async () => {
  const database = openTestDatabase();
  await storeCurrentRows(database, Receipt, { id: 'a' }, { id: 'b', is_deleted: true });
  expect(readFinancialDocument(database, 'receipt', 'a', TENANT, SHOP)).toMatchObject({ id: 'a' });
  const refused = '单据不存在或已删除';
  // The same receipt that was just read is refused for another shop.
  expect(() => readFinancialDocument(database, 'receipt', 'a', TENANT, OTHER_SHOP)).toThrow(refused);
  // No shop is given in the remaining calls, so each refusal rests on the tenant or the row
  // itself: a wrong tenant, a deleted receipt and one that was never stored. The message is the
  // same for all, so a caller can't tell these cases apart.
  expect(() => readFinancialDocument(database, 'receipt', 'a', SELLER)).toThrow(refused);
  expect(() => readFinancialDocument(database, 'receipt', 'b', TENANT)).toThrow(refused);
  expect(() => readFinancialDocument(database, 'receipt', 'c', TENANT)).toThrow(refused);
});
