/*
 * Times the reports, rankings and document searches on one generated shop with a million stock
 * movements. The script runs from top to bottom and shares one database: it opens the shop, picks
 * the shop id with the most sales orders, builds a scope with every permission for it, and then
 * measures one kind of read after another. Each timing goes to report together with a limit in
 * milliseconds. The database is closed last, because every read above needs it.
 */
import type { CatalogScope } from '@marwinto/shared/bridge';
import { DAY_MS, formatDate, shiftIsoDay } from '@marwinto/shared/calendar';
import { measureEach, report } from '@marwinto/tools/bench';
import { openShop } from '@marwinto/tools/shop';
import { createDatabaseLocalStorage } from '../database/index.ts';
import { listDocumentTimelineAdmin } from '../document-center/index.ts';
import { bindProjectionHintStorage, InventoryProjectionService } from '../projections/index.ts';
import { readBusinessReports } from './business-reports.ts';
import { readProductDocuments } from './product-documents.ts';
import { readPurchaseBreakdown } from './purchase-breakdown.ts';
import { readSellerRanking } from './seller-ranking.ts';
import { readTodayDashboard } from './today-dashboard.ts';

/** The reports that the owner reads, in a shop with years of history. */

const { database, tenantId, close } = openShop({ skus: 100_000, movements: 1_000_000 });
bindProjectionHintStorage(database, createDatabaseLocalStorage(database));
const runtime = { inventory: new InventoryProjectionService(database) };

/**
 * The shop with the most orders is the heaviest case, and its last bill date serves as today, so
 * that the ranges end where there are sales.
 */
const largest = database.storage.first<{ shopId: string; lastSale: number }>(
  `select shop_id as shopId, max(bill_date) as lastSale from sales_orders
  group by shop_id order by count(*) desc limit 1`,
);
if (!largest) throw new Error('Nobody has sold anything');
const { shopId, lastSale } = largest;
const scope: CatalogScope = { online: false, tenantId, shopId, userId: '', permissions: ['*'] };
const today = formatDate(lastSale);

// This read isn't measured, which keeps the cost of a first read out of the rounds below.
await readTodayDashboard(database, scope, runtime, today);
let day = 0;
/**
 * Every call reads a day further back, so the rounds don't repeat one another; the first starts at
 * today again.
 */
const dashboard = await measureEach(() =>
  readTodayDashboard(database, scope, runtime, formatDate(lastSale - day++ * DAY_MS)),
);
report('the figures of a day', dashboard, { maxMs: 15 });
for (const [name, days, maxMs] of [
  ['a month', 30, 300],
  ['a year', 365, 1500],
] as const) {
  // Both ends belong to the range, so a month of 30 days starts 29 days before today: 1 - 30 =
  // -29.
  const range = { startDay: shiftIsoDay(today, 1 - days), endDay: today };
  const read = async () => {
    await readBusinessReports(database, scope, runtime, range);
    await readSellerRanking(database, scope, runtime, range);
  };
  report(`the reports and rankings of ${name}`, await measureEach(read, { rounds: 5 }), { maxMs });
  const { topSellers } = await readSellerRanking(database, scope, runtime, range);
  const bills = () => readProductDocuments(database, scope, range, topSellers[0]?.productBusinessId ?? '');
  report(`the bills of the best seller of ${name}`, await measureEach(bills, { rounds: 5 }), { maxMs: 50 });
  const purchases = () => readPurchaseBreakdown(database, scope, range);
  report(`the purchases of ${name}`, await measureEach(purchases, { rounds: 5 }), { maxMs });
}

const documents = (keyword: string) =>
  measureEach(() => listDocumentTimelineAdmin(database, scope, { keyword }), { rounds: 15 });
report('all documents, the newest', await documents(''), { maxMs: 30 });
report('all documents with a style number', await documents('1962'), { maxMs: 100 });
report('all documents with what none has', await documents('zzzq'), { maxMs: 100 });
close();
