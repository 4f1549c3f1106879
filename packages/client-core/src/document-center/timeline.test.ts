/*
 * Runs the timeline query and page reader against a seeded test database. The openShop helper
 * stores a small set of sales, receipts and transfers, and read builds a query with full
 * permissions, fetches one page and adds the bare bill numbers. The first group of tests checks
 * which documents are listed, how search, dates and permissions narrow them, and that paging and
 * ordering agree. The second checks what a listed document carries and how day headings are put
 * between documents.
 */
import type { Database } from '@marwinto/object-store';
import { describe, expect, it } from 'vitest';
import {
  Customer,
  Expense,
  InventoryCheck,
  InventoryTransfer,
  Payment,
  PurchaseOrder,
  Receipt,
  SalesExchange,
  SalesExchangeOutDetail,
  SalesExchangeReturnDetail,
  SalesOrder,
  SalesOrderDetail,
  Shop,
} from '../database/index.ts';
import { OTHER_SHOP, SELLER, SHOP, TENANT } from '../database/testing/shop.ts';
import { openTestDatabase } from '../database/testing/test-database.ts';
import { storeCurrentRows } from '../documents/testing/rows.ts';
import {
  buildDocumentTimelineRows,
  type DocumentTimelineWindow,
  fetchDocumentTimelinePage,
} from './timeline.ts';
import { buildDocumentTimelineQuery, type DocumentTimelineOptions } from './timeline-sql.ts';

/**
 * Months count from 0, so at(1) is noon on 1 May 2026. The time is local because the day headings
 * are built from local days as well.
 */
const at = (day: number, hour = 12) => new Date(2026, 4, day, hour).getTime();

/**
 * Seeds one case for each rule tested below. The second shop is stored as deleted, so a transfer
 * to it must come back without that shop's name.
 */
async function openShop(): Promise<Database> {
  const database = openTestDatabase();
  await storeCurrentRows(database, Shop, { id: SHOP, name: '总店' });
  await storeCurrentRows(database, Shop, { id: OTHER_SHOP, name: '分店', is_deleted: true });
  await storeCurrentRows(database, Customer, { id: 'C', name: '何静', pinyin: 'hejing' });
  // SO1 belongs to SELLER and SO2 to someone else, which the permission tests rely on. The third
  // row repeats SO1 with is_latest false and must not make the sale appear twice.
  await storeCurrentRows(
    database,
    SalesOrder,
    {
      bill_no: 'SO1',
      bill_date: at(1),
      created_by: SELLER,
      customer_id: 'C',
      final_amount: 10,
      paid_amount: 10,
    },
    { bill_no: 'SO2', bill_date: at(3), created_by: 'other', final_amount: 10, status: 'cancelled' },
    { bill_no: 'SO1', bill_date: at(1), is_latest: false },
  );
  await storeCurrentRows(database, SalesOrderDetail, { bill_no: 'SO1', product_code: 'A1962' });
  // RCT-SO1 points to a sale, so it is listed only when SO1 itself is not. RCT-CAN-9 reverses
  // RCT-9 an hour later with the opposite amount, 5 against -5.
  await storeCurrentRows(
    database,
    Receipt,
    {
      bill_no: 'RCT-SO1',
      receipt_date: at(1),
      reference_type: 'sales',
      reference_no: 'SO1',
      remark: '微信 50%',
    },
    { bill_no: 'RCT-9', receipt_date: at(2), reference_type: 'manual_receipt', amount: 5 },
    { bill_no: 'RCT-CAN-9', receipt_date: at(2, 13), reference_type: 'manual_receipt', amount: -5 },
  );
  // TR1 leaves SHOP and is listed. TR2 runs between two other shops and must stay out of every
  // result here.
  await storeCurrentRows(
    database,
    InventoryTransfer,
    { bill_no: 'TR1', bill_date: at(4), source_shop_id: SHOP, target_shop_id: OTHER_SHOP },
    { bill_no: 'TR2', bill_date: at(4), source_shop_id: OTHER_SHOP, target_shop_id: 'third' },
  );
  return database;
}

const ALL: DocumentTimelineOptions = { tenantId: TENANT, shopId: SHOP, userId: SELLER, permissions: ['*'] };

/**
 * Options and window override the defaults of full permissions and a first page of 50. A missing
 * query throws, so a test that expects rows can't mistake a lack of permission for an empty list.
 */
async function read(
  database: Database,
  options: Partial<DocumentTimelineOptions> = {},
  window: Partial<DocumentTimelineWindow> = {},
) {
  const query = buildDocumentTimelineQuery({ ...ALL, ...options });
  if (!query) throw new Error('nothing may be seen');
  const page = await fetchDocumentTimelinePage(database, query, { offset: 0, limit: 50, ...window });
  return { ...page, billNos: page.rows.map(({ billNo }) => billNo) };
}

describe('the timeline', () => {
  it('shows every kind of document, and money only where its document is not shown', async () => {
    const database = await openShop();
    // Newest first: the transfer of 4 May, the sale of 3 May, the reversal at 13:00 and its
    // receipt at 12:00 on 2 May, then SO1. RCT-SO1 is absent here and appears once only receipts
    // are asked for.
    expect((await read(database)).billNos).toEqual(['TR1', 'SO2', 'RCT-CAN-9', 'RCT-9', 'SO1']);
    const receipts = await read(database, { documentType: 'receipt' });
    expect(receipts.billNos).toEqual(['RCT-CAN-9', 'RCT-9', 'RCT-SO1']);
    expect((await read(database, { hideVoided: true })).billNos).not.toContain('SO2');
  });

  // Searching so1 returns the sale without RCT-SO1, though that number contains it too. Searching
  // 50% returns the receipt, because the sale is then not among the results. 河静 finds 何静 since
  // both are read hejing.
  it.each([
    ['a bill number', 'so1', ['SO1']],
    ['a product on a line', '1962', ['SO1']],
    ['a customer by the sound of the name', '河静', ['SO1']],
    ['a remark with a wildcard', '50%', ['RCT-SO1']],
    ['nothing', 'zz', []],
  ])('is searched by %s', async (_, searchText, expected) => {
    expect((await read(await openShop(), { searchText })).billNos).toEqual(expected);
  });

  // All three searches use one database, so whatever the first search leaves behind has to follow
  // a later insert and a later update. The stored code is in lower case and the search text in
  // upper case.
  it('finds goods that were sold since the last search', async () => {
    const database = await openShop();
    const search = async () => (await read(database, { searchText: 'B77' })).billNos;
    expect(await search()).toEqual([]);
    await storeCurrentRows(database, SalesOrderDetail, { bill_no: 'SO2', product_code: 'b7701' });
    expect(await search()).toEqual(['SO2']);
    // Changes the code with plain SQL rather than through the row helper, and the old code must
    // still stop matching.
    database.storage.run(`update sales_order_details set product_code = 'C1' where bill_no = 'SO2'`);
    expect(await search()).toEqual([]);
  });

  it('keeps to days and to what the user may see', async () => {
    const database = await openShop();
    // The end is 01:00 on 3 May, yet SO2 at noon that day is included: a range covers whole days,
    // not moments.
    expect((await read(database, { startDate: at(2), endDate: at(3, 1) })).billNos).toEqual([
      'SO2',
      'RCT-CAN-9',
      'RCT-9',
    ]);
    // With sales.view alone a user sees their own sales, so SO2 by another seller is left out.
    const ownSales = await read(database, { permissions: ['sales.view'], documentType: 'sales' });
    expect(ownSales.billNos).toEqual(['SO1']);
    // A receipt follows the visibility of the sale it refers to. RCT-SO2 stays hidden until the
    // user may view the orders of others.
    const sale = { receipt_date: at(3), reference_type: 'sales', reference_no: 'SO2' } as const;
    await storeCurrentRows(database, Receipt, { ...sale, bill_no: 'RCT-SO2' });
    const receiptsFor = async (...permissions: string[]) =>
      (await read(database, { permissions, documentType: 'receipt' })).billNos;
    expect(await receiptsFor('sales.view')).toEqual(['RCT-CAN-9', 'RCT-9', 'RCT-SO1']);
    expect(await receiptsFor('sales.view', 'sensitive.order.view_others')).toContain('RCT-SO2');
    // Without permission there is no query at all, so callers must handle undefined before they
    // fetch a page.
    expect(buildDocumentTimelineQuery({ ...ALL, permissions: [] })).toBeUndefined();
    expect(buildDocumentTimelineQuery({ ...ALL, permissions: [], documentType: 'sales' })).toBeUndefined();
  });

  it('orders documents of the same moment by kind and number, on every page alike', async () => {
    const database = openTestDatabase();
    // The three sales and three purchases share date and creation time, leaving only kind and
    // number to order them. Without such a tie-break, pages cut by offset could repeat or skip a
    // document.
    const moment = { created_at: 7 };
    const bills = ['1', '2', '3'].map((bill_no) => ({ bill_no, bill_date: 5, ...moment }));
    await storeCurrentRows(database, SalesOrder, ...bills);
    await storeCurrentRows(database, PurchaseOrder, ...bills);
    await storeCurrentRows(database, Expense, { bill_no: '9', expense_date: 5, ...moment });
    await storeCurrentRows(database, Payment, { bill_no: '0', payment_date: 6, ...moment });
    // Its date of 9 is the newest of all, but a check with this remark must not appear in the
    // expected ids.
    await storeCurrentRows(database, InventoryCheck, {
      bill_no: 'check',
      check_date: 9,
      remark: '删除自动盘点:A1',
    });
    const ids: string[] = [];
    let page = await read(database, {}, { limit: 3 });
    // Eight documents in pages of three arrive as 3, 3 and 2. The bound of 20 ends the loop should
    // hasMore never turn false.
    for (; ids.length < 20; page = await read(database, {}, { limit: 3, offset: page.nextOffset })) {
      ids.push(...page.rows.map(({ id }) => id));
      if (!page.hasMore) break;
    }
    const ofKind = (type: string) => ['3', '2', '1'].map((billNo) => `${type}:${billNo}`);
    expect(ids).toEqual(['payment:0', 'expense:9', ...ofKind('purchase'), ...ofKind('sales')]);

    // The zero dates are wrong on purpose: the reader must look up the real ones by kind and
    // number. With a limit of 1 the first page then grows to all eight rows, while a page at
    // offset 1 ignores the anchor.
    const anchor = { documentType: 'sales', billNo: '2', dateMs: 0, createdAtMs: 0 } as const;
    expect((await read(database, {}, { limit: 1, anchor })).rows).toHaveLength(8);
    expect((await read(database, {}, { limit: 1, offset: 1, anchor })).rows).toHaveLength(1);
    await expect(read(database, {}, { limit: 1.5 })).rejects.toThrow('Invalid timeline page');
    expect(await read(database, {}, { limit: 0, offset: 4 })).toMatchObject({ rows: [], nextOffset: 4 });
  });
});

describe('a document of the timeline', () => {
  it('tells how far it is settled, its shops and whether it was voided', async () => {
    const { rows } = await read(await openShop());
    const byBillNo = Object.fromEntries(rows.map((row) => [row.billNo, row]));
    expect(byBillNo.SO1?.fields).toMatchObject({ status: 'completed', paidAmount: 10, customerId: 'C' });
    expect(byBillNo.SO2?.fields.status).toBe('cancelled');
    // The target shop is deleted, so its name is undefined while the source shop keeps its own.
    expect(byBillNo.TR1?.fields).toMatchObject({ sourceShopName: '总店', targetShopName: undefined });
    // Only the receipt that was reversed carries the mark; the reversal does not.
    expect([byBillNo['RCT-9']?.isVoidedOriginal, byBillNo['RCT-CAN-9']?.isVoidedOriginal]).toEqual([
      true,
      false,
    ]);
  });

  it('counts what an exchange took back and gave out', async () => {
    const database = openTestDatabase();
    await storeCurrentRows(database, SalesExchange, { bill_no: 'EX1', bill_date: 1, net_amount: -5 });
    const line = { bill_no: 'EX1', product_code: 'A1' };
    await storeCurrentRows(
      database,
      SalesExchangeReturnDetail,
      { ...line, quantity: 0.1 },
      { ...line, quantity: 0.2 },
    );
    await storeCurrentRows(database, SalesExchangeOutDetail, { ...line, quantity: 2 });
    const { rows } = await read(database);
    // In floating point 0.1 + 0.2 gives 0.30000000000000004, so an exact 0.3 proves that the sum
    // is rounded.
    expect(rows[0]?.pieceCounts).toMatchObject({ returnQuantity: 0.3, outQuantity: 2 });
    expect(rows[0]?.fields.status).toBe('confirmed');
  });

  it('stands under the heading of its day', async () => {
    const { rows } = await read(await openShop());
    // With the clock at 20:00 on 4 May, that day reads 今天 and 3 May reads 昨天. Older days show
    // their date, and two receipts of one day share a heading.
    const listed = buildDocumentTimelineRows(rows, new Date(at(4, 20)));
    expect(listed.map((row) => (row.kind === 'date' ? row.label : row.billNo))).toEqual([
      '今天',
      'TR1',
      '昨天',
      'SO2',
      '2026-05-02',
      'RCT-CAN-9',
      'RCT-9',
      '2026-05-01',
      'SO1',
    ]);
  });
});
