import { type Measured, measureEach, report } from '@marwinto/tools/bench';
import { openShop } from '@marwinto/tools/shop';
import { browseSales } from '../sales/index.ts';
import {
  type BaseOrderListOptions,
  buildBaseOrderListQuery,
  buildExpenseListQuery,
  buildInventoryCheckListQuery,
  buildInventoryTransferListQuery,
  buildPaymentListQuery,
  buildPurchaseReturnListQuery,
  buildReceiptListQuery,
  buildSalesExchangeListQuery,
  type DocumentListQuery,
} from './document-queries.ts';
import { fetchDocumentListPage } from './documents.ts';

/** The pages that staff leaf through and search, in a shop with years of history. */

const PAGE_SIZE = 50;
const LATER_PAGE = 200;

const { database, tenantId, close } = openShop({ skus: 100_000, movements: 1_000_000 });

const largest = database.storage.first<{ shopId: string; seller: string }>(
  `select shop_id as shopId, min(created_by) as seller from sales_orders
  group by shop_id order by count(*) desc limit 1`,
);
if (!largest) throw new Error('Nobody has sold anything');
const { shopId, seller } = largest;
const sold = database.storage.first<{ id: string }>(
  'select product_business_id as id from sales_order_details order by id limit 1',
);

const options = { tenantId, shopId, isLatestOnly: true, allowAsciiPinyin: true };
const sales = (filters: Partial<BaseOrderListOptions> = {}) =>
  buildBaseOrderListQuery('sales_orders', {
    ...options,
    partnerMasterEntity: 'customers',
    detailTableName: 'sales_order_details',
    ...filters,
  });
const purchases = (filters: Partial<BaseOrderListOptions> = {}) =>
  buildBaseOrderListQuery('purchase_orders', {
    ...options,
    partnerMasterEntity: 'suppliers',
    detailTableName: 'purchase_order_details',
    ...filters,
  });
const between = { fromShopId: shopId, toShopId: shopId };
const hideVoided = true;

const lists: Readonly<Record<string, DocumentListQuery | undefined>> = {
  sales: sales(),
  'sales without voided ones': sales({ hideVoided }),
  'sales of one seller': sales({ createdBy: seller }),
  'sales of one product': sales({ productBusinessId: sold?.id }),
  'sales by part of a number': sales({ searchQuery: '0001' }),
  'sales by a customer': sales({ searchQuery: '广州' }),
  'sales by a customer in pinyin': sales({ searchQuery: 'hj' }),
  'sales by a style number': sales({ searchQuery: '1962' }),
  'sales by a digit': sales({ searchQuery: '1' }),
  'sales by what none has': sales({ searchQuery: 'zzzq' }),
  exchanges: buildSalesExchangeListQuery(tenantId, { shopId, hideVoided }),
  'exchanges by a style number': buildSalesExchangeListQuery(tenantId, { shopId, searchQuery: '1962' }),
  purchases: purchases({ hideVoided }),
  'purchases by a style number': purchases({ searchQuery: '1962' }),
  'purchase returns': buildPurchaseReturnListQuery(tenantId, { shopId, hideVoided }),
  'receipts without voided ones': buildReceiptListQuery(tenantId, { shopId, hideVoided }),
  'receipts by what none has': buildReceiptListQuery(tenantId, { shopId, searchQuery: 'zzzq' }),
  payments: buildPaymentListQuery(tenantId, { shopId, hideVoided }),
  expenses: buildExpenseListQuery(tenantId, { shopId, hideVoided }),
  'inventory checks by a style number': buildInventoryCheckListQuery(tenantId, {
    shopId,
    searchQuery: '1962',
  }),
  'transfers by a style number': buildInventoryTransferListQuery({
    tenantId,
    ...between,
    searchQuery: '1962',
  }),
};

for (const [name, query] of Object.entries(lists)) {
  if (!query) throw new Error(`There is no list of ${name}`);
  const first = await measurePage(query, 0);
  report(`first page of ${name}`, first, { maxMs: 30 });
  const offset = await leafThrough(query);
  if (offset) {
    const beside = { name: 'the first', measured: first };
    report(`page ${offset / PAGE_SIZE + 1}`, await measurePage(query, offset), { maxMs: 30, beside });
  }
}

const scope = { online: true, tenantId, shopId, userId: seller, permissions: ['*'] };
const busiest = database.storage.first<{ day: string }>(
  `select strftime('%Y-%m-%d', bill_date / 1000, 'unixepoch', 'localtime') as day from sales_orders
  where shop_id = ? and created_by = ? group by day order by count(*) desc limit 1`,
  [shopId, seller],
);
const filter = { day: busiest?.day ?? '', customerName: '', offset: 0, dayClose: true, hideVoided: true };
report('close the busiest day', await measureEach(() => browseSales(database, scope, filter)), { maxMs: 30 });
close();

function measurePage(query: DocumentListQuery, offset: number): Promise<Measured> {
  return measureEach(() => fetchDocumentListPage(database, query, { offset, limit: PAGE_SIZE }), {
    rounds: 15,
  });
}

/** Answers where the last page starts that was reached; 0 for a list of one page. */
async function leafThrough(query: DocumentListQuery): Promise<number> {
  let offset = 0;
  for (let page = 1; page < LATER_PAGE; page++) {
    const { hasMore, nextOffset } = await fetchDocumentListPage(database, query, {
      offset,
      limit: PAGE_SIZE,
    });
    if (!hasMore) break;
    offset = nextOffset;
  }
  return offset;
}
