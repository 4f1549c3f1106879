/*
 * Measures the reads behind a partner's account page against a shop opened with 100,000 SKUs and
 * 1,000,000 movements, and reports each time beside its limit in milliseconds. The account
 * projection is built once, before the first read. The same series then runs for two customers
 * chosen by their number of sales, so that a short account can be compared with a very long one.
 * All measurements share one database, which is closed after the last of them.
 */
import { measureEach, report } from '@marwinto/tools/bench';
import { openShop } from '@marwinto/tools/shop';
import { PartnerStatements, readPartnerProductRanking } from '../partner-reports/index.ts';
import { listPartnersPageForAdmin } from '../partners/index.ts';
import { PartnerAccountProjectionService } from '../projections/index.ts';
import { readDocumentDebt } from './document-debt.ts';
import { PartnerReportService } from './service.ts';

/** The statement that staff wait for when a customer of many years asks for his account. */

interface Customer {
  readonly id: string;
  readonly shopId: string;
  readonly sales: number;
  readonly lastSale: string;
}

const { database, tenantId, close } = openShop({ skus: 100_000, movements: 1_000_000 });
await new PartnerAccountProjectionService(database).initialBuildForTenant(tenantId);
const reports = new PartnerReportService(database);
const statements = new PartnerStatements(database, reports);

/**
 * Sorted by number of sales and cut at 60, so the first row is the busiest customer and the last
 * row serves as the ordinary one. lastSale is the greatest bill number, not the latest date.
 */
const customers = database.storage.all<Customer>(
  `select customer_id as id, shop_id as shopId, count(*) as sales, max(bill_no) as lastSale
  from sales_orders group by 1, 2 order by 3 desc limit 60`,
  [],
);
const [busiest] = customers;
// With a smaller customer here, the limits for a long account would be met without proving
// anything, so the run stops.
if (!busiest || busiest.sales < 10_000) throw new Error('Nobody has bought 10,000 times');

const month = { startDay: '2026-01-01', endDay: '2026-01-31' };
// maxMs is the limit for one month. Longer reads multiply it: for the busiest customer 100 becomes
// 1,000 for a year and 5,000 for the whole scroll.
for (const [name, { id: partnerId, shopId, lastSale }, maxMs] of [
  ['a customer', customers.at(-1) ?? busiest, 10],
  ['a customer with 10,000 sales', busiest, 100],
] as const) {
  const scope = { online: true, tenantId, shopId, userId: '', permissions: ['*'] };
  const partner = { partnerType: 'customer', partnerId } as const;
  const statement = await measureEach(() => statements.read(scope, partner, month));
  report(`a month's statement of ${name}`, statement, { maxMs });
  const ranking = await measureEach(() =>
    readPartnerProductRanking(database, scope, partner, reports, month),
  );
  report(`a month's products of ${name}`, ranking, { maxMs });
  const page = async () => {
    listPartnersPageForAdmin(database, scope, 'customer');
    await statements.read(scope, partner, month);
    await readPartnerProductRanking(database, scope, partner, reports, month);
  };
  report(`all that the page of ${name} shows`, await measureEach(page), { maxMs: 100 });
  const year = () => statements.read(scope, partner, { startDay: '2025-02-01' });
  report(`a year's statement of ${name}`, await measureEach(year, { rounds: 5 }), { maxMs: 10 * maxMs });
  const allYears = () => statements.read(scope, partner, { limit: 100 });
  report(`what the list shows of all years of ${name}`, await measureEach(allYears, { rounds: 5 }), {
    maxMs: 10 * maxMs,
  });
  // Reads page after page as a scrolling user does. The last flow of one page is the cursor of the
  // next, so these reads can't run side by side.
  const toTheFirst = async () => {
    let part = await statements.read(scope, partner, { limit: 30 });
    while (part.hasMore) {
      part = await statements.read(scope, partner, { limit: 100, after: part.flows.at(-1) });
    }
  };
  report(`scrolling down all years of ${name}`, await measureEach(toTheFirst, { rounds: 3 }), {
    maxMs: 50 * maxMs,
  });
  const sale = { kind: 'sales_order', billNo: lastSale, openingArDelta: 0 } as const;
  const debt = await measureEach(() =>
    readDocumentDebt(database, { tenantId, shopId, customerId: partnerId }, sale),
  );
  report(`the debt on a ticket of ${name}`, debt, { maxMs: 10 });
}
close();
