import type { CatalogScope } from '@marwinto/shared/bridge';
import { DAY_MS, formatDate } from '@marwinto/shared/calendar';
import { measureEach, report } from '@marwinto/tools/bench';
import { openShop } from '@marwinto/tools/shop';
import { createDatabaseLocalStorage } from '../database/index.ts';
import { bindProjectionHintStorage, InventoryProjectionService } from '../projections/index.ts';
import { listDocumentTimelineAdmin } from '../reads/timeline/index.ts';
import { readBusinessReports, readSellerRanking, readTodayDashboard } from './index.ts';

/** What the owner reads back, in a shop with years of history. */

const { database, tenantId, close } = openShop({ skus: 100_000, movements: 1_000_000 });
bindProjectionHintStorage(database, createDatabaseLocalStorage(database));
const runtime = { inventory: new InventoryProjectionService(database) };

const largest = database.storage.first<{ shopId: string; lastSale: number }>(
  `select shop_id as shopId, max(bill_date) as lastSale from sales_orders
  group by shop_id order by count(*) desc limit 1`,
);
if (!largest) throw new Error('Nobody has sold anything');
const { shopId, lastSale } = largest;
const scope: CatalogScope = { online: false, tenantId, shopId, userId: '', permissions: ['*'] };
const today = formatDate(lastSale);
const month = { startDay: formatDate(lastSale - 29 * DAY_MS), endDay: today };

await readTodayDashboard(database, scope, runtime, today);
let day = 0;
const dashboard = await measureEach(() =>
  readTodayDashboard(database, scope, runtime, formatDate(lastSale - day++ * DAY_MS)),
);
report('the figures of a day', dashboard, { maxMs: 15 });
const figures = () => readBusinessReports(database, scope, runtime, month);
report('the reports of a month', await measureEach(figures, { rounds: 5 }), { maxMs: 1000 });
const ranking = () => readSellerRanking(database, scope, runtime, month);
report('what sold best and worst in a month', await measureEach(ranking, { rounds: 5 }), { maxMs: 1000 });

const documents = (keyword: string) =>
  measureEach(() => listDocumentTimelineAdmin(database, scope, { keyword }), { rounds: 15 });
report('all documents, the newest', await documents(''), { maxMs: 30 });
report('all documents with a style number', await documents('1962'), { maxMs: 100 });
report('all documents with what none has', await documents('zzzq'), { maxMs: 100 });
close();
