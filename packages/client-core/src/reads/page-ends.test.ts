import { expect, it } from 'vitest';
import { Receipt } from '../database/index.ts';
import { TENANT } from '../database/testing/shop.ts';
import { openTestDatabase } from '../database/testing/test-database.ts';
import { storeCurrentRows } from '../documents/testing/rows.ts';
import { buildReceiptListQuery } from './document-queries.ts';
import { fetchDocumentListPage } from './documents.ts';

it('the next page goes on where the last one ended, whatever has come in since', async () => {
  const database = openTestDatabase();
  const at = (bill_no: string, receipt_date: number) => ({ bill_no, receipt_date, created_at: 1 });
  await storeCurrentRows(database, Receipt, at('d', 4), at('c', 2), at('b', 2), at('a', 1));
  const page = async (offset: number, searchQuery = '') => {
    const query = buildReceiptListQuery(TENANT, { searchQuery });
    if (!query) throw new Error('there is no query');
    const { rows, ...next } = await fetchDocumentListPage(database, query, { offset, limit: 2 });
    return { ...next, billNos: rows.map((row) => row.bill_no) };
  };
  expect(await page(0)).toEqual({ billNos: ['d', 'c'], hasMore: true, nextOffset: 2 });
  await storeCurrentRows(database, Receipt, at('new', 5));
  expect(await page(2)).toEqual({ billNos: ['b', 'a'], hasMore: false, nextOffset: 4 });
  // Another list, of which no page was read, is counted through.
  expect((await page(2, 'e')).billNos).toEqual([]);
  expect((await page(0)).billNos).toEqual(['new', 'd']);
  expect((await page(2)).billNos).toEqual(['c', 'b']);
});
