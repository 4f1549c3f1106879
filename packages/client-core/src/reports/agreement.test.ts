import type {
  AccountFlow,
  AccountFlowCursor,
  CatalogScope,
  FigureDocument,
  ReportFigure,
  ReportRange,
} from '@marwinto/shared/bridge';
import { shiftIsoDay } from '@marwinto/shared/calendar';
import { safeAdd, safeSubtract } from '@marwinto/shared/money';
import { sumAmounts, sumQuantities } from '@marwinto/shared/reports';
import type { DocumentCenterType } from '@marwinto/shared/vocabulary';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { listDocumentTimelineAdmin } from '../document-center/index.ts';
import { MANAGER, OTHER_MANAGER } from '../inventory/testing/index.ts';
import {
  PartnerReportService,
  PartnerStatements,
  readPartnerProductRanking,
} from '../partner-reports/index.ts';
import { listPartnersPageForAdmin } from '../partners/index.ts';
import {
  getProductPurchaseRanking,
  getProductSalesRanking,
  readBusinessReports,
  readFigureDocuments,
  readProductDocuments,
  readPurchaseBreakdown,
  readReportAccountFlows,
  readSellerRanking,
  readStaffDocuments,
  readTodayDashboard,
  resolveReportScope,
} from './index.ts';
import { TradingYear, YEAR } from './testing/trading-year.ts';

const SHOPS = { 总店: MANAGER, 分店: OTHER_MANAGER };
const DAYS = Array.from({ length: 365 }, (_, day) => shiftIsoDay(YEAR.startDay, day));
const MONTHS = Array.from({ length: 12 }, (_, month): ReportRange => {
  const lastDay = new Date(Date.UTC(2025, month + 1, 0)).toISOString().slice(0, 10);
  return { startDay: `${lastDay.slice(0, 8)}01`, endDay: lastDay };
});

const zoneBefore = process.env.TZ;
beforeEach(() => void vi.useFakeTimers({ toFake: ['Date'] }));
afterEach(() => {
  vi.useRealTimers();
  if (zoneBefore === undefined) delete process.env.TZ;
  else process.env.TZ = zoneBefore;
});

// In Cairo the clocks change at midnight: one day has no first hour, and one has its last hour twice.
it.each([
  ['Asia/Shanghai', 1],
  ['Africa/Cairo', 2],
])(
  'all figures of a year agree in the zone %s',
  async (zone, seed) => {
    process.env.TZ = zone;
    const year = await TradingYear.live(seed);
    expect(Object.keys(year.done)).toHaveLength(12);
    for (const [name, scope] of Object.entries(SHOPS)) {
      await compareReports(year, scope, name);
      await comparePartners(year, scope, name);
    }
    await compareShops(year);
  },
  120_000,
);

type Figures = Readonly<Record<string, number | null | undefined>>;

async function readFigures({ room }: TradingYear, scope: CatalogScope, range: ReportRange) {
  const report = await readBusinessReports(room.database, scope, room.runtime, range);
  const { salesOverview: sales, purchaseOverview: bought, financeOverview: money } = report;
  return {
    sales: sales?.salesAmount,
    orders: sales?.orderCount,
    pieces: sales?.totalQuantity,
    cost: sales?.costAmount,
    profit: sales?.grossProfit,
    returned: report.returnAnalysis?.returnAmount,
    bought: bought?.purchaseAmount,
    sentBack: bought?.returnAmount,
    money: safeSubtract(money?.totalIncome ?? 0, money?.totalExpense ?? 0),
  } satisfies Figures;
}

function addUp(all: readonly Figures[]): Figures {
  const names = Object.keys(all[0] ?? {});
  return Object.fromEntries(names.map((name) => [name, sumQuantities(all, (each) => each[name])]));
}

/** The reports of a year with those of its months and days, with the lists behind them, and with the ledgers. */
async function compareReports(year: TradingYear, scope: CatalogScope, name: string): Promise<void> {
  const { database, runtime } = year.room;
  const figures = await readFigures(year, scope, YEAR);
  const { sales, profit, orders, pieces, bought, sentBack, money } = figures;
  const months = [];
  for (const month of MONTHS) months.push(await readFigures(year, scope, month));
  expect.soft(addUp(months), `${name}: the months`).toEqual(figures);

  const days = [];
  for (const day of DAYS) {
    const today = await readTodayDashboard(database, scope, runtime, day);
    days.push({
      sales: today.todaySalesAmount,
      orders: today.todaySalesOrderCount,
      pieces: today.todaySalesQuantity,
      profit: today.todayGrossProfit,
      money: safeSubtract(today.todayIncome ?? 0, today.todayExpense ?? 0),
    });
  }
  expect.soft(addUp(days), `${name}: the days`).toEqual({ sales, orders, pieces, profit, money });

  const { topSellers } = await readSellerRanking(database, scope, runtime, YEAR);
  const period = resolveReportScope(scope, YEAR);
  const breakdown = await readPurchaseBreakdown(database, scope, YEAR);
  const list = (type: DocumentCenterType) => listAmounts(year, scope, type);
  const lists = {
    products: sumAmounts(topSellers, ({ salesAmount }) => salesAmount),
    skus: sumAmounts(getProductSalesRanking(database, period), ({ salesAmount }) => salesAmount),
    documents: safeAdd(await list('sales'), await list('salesReturn')),
  };
  expect.soft(lists, `${name}: the sales`).toEqual({ products: sales, skus: sales, documents: sales });
  for (const { productBusinessId, productCode, quantity, salesAmount, profit } of topSellers) {
    const bills = readProductDocuments(database, scope, YEAR, productBusinessId);
    const sums = {
      quantity: sumQuantities(bills, (bill) => bill.quantity),
      salesAmount: sumAmounts(bills, (bill) => bill.salesAmount),
      profit: sumAmounts(bills, (bill) => bill.profit ?? 0),
    };
    expect.soft(sums, `${name}: the bills of ${productCode}`).toEqual({ quantity, salesAmount, profit });
  }
  const purchases = {
    suppliers: sumAmounts(breakdown.suppliers, ({ purchaseAmount }) => purchaseAmount),
    orders: safeSubtract(
      sumAmounts(breakdown.orders, ({ finalAmount }) => finalAmount),
      sentBack ?? 0,
    ),
    skus: sumAmounts(getProductPurchaseRanking(database, period), ({ purchaseAmount }) => purchaseAmount),
    documents: safeSubtract(await list('purchase'), await list('purchaseReturn')),
  };
  const all = { suppliers: bought, orders: bought, skus: bought, documents: bought };
  expect.soft(purchases, `${name}: the purchases`).toEqual(all);
  const { staffSales, inventorySummary, returnAnalysis } = await readBusinessReports(
    database,
    scope,
    runtime,
    YEAR,
  );
  const opened: Readonly<Record<ReportFigure, number | undefined>> = {
    sold: returnAnalysis?.grossSalesAmount,
    discounts: returnAnalysis?.discountAmount,
    returned: returnAnalysis?.returnAmount,
    purchased: safeAdd(bought ?? 0, sentBack ?? 0),
    sentBack,
  };
  for (const [figure, amount] of Object.entries(opened)) {
    const { total, sum } = addUpFigure(year, scope, figure as ReportFigure);
    expect.soft([total, sum], `${name}: the documents of ${figure}`).toEqual([amount, amount]);
  }
  const byStaff = readStaffDocuments(database, scope, YEAR, scope.userId);
  expect
    .soft(
      sumAmounts(byStaff, ({ salesAmount }) => salesAmount),
      `${name}: the staff`,
    )
    .toBe(sumAmounts(staffSales, ({ salesAmount }) => salesAmount));

  const ledger = (column: string, from: string) =>
    sumLedger(year, column, `${from} and shop_id = ?`, scope.shopId);
  const spent = safeAdd(ledger('amount', 'payments where true'), ledger('amount', 'expenses where true'));
  const { flows, total } = await listFlows(year, scope);
  const flowed = sumAmounts(flows, ({ amount }) => amount);
  expect.soft([flowed, total], `${name}: the money`).toEqual([money, money]);
  expect.soft(safeSubtract(ledger('amount', 'receipts where true'), spent), `${name}: the money`).toBe(money);
  const soldCost = ledger('-total_cost', `stock_movements where type in ('sale', 'sale_return')`);
  expect.soft(soldCost, `${name}: what the goods cost`).toBe(figures.cost);
  const stock = ledger('quantity', 'stock_movements where true');
  expect.soft(inventorySummary?.totalQuantity, `${name}: the stock`).toBe(stock);
}

async function listAmounts(year: TradingYear, scope: CatalogScope, documentType: DocumentCenterType) {
  const amounts: number[] = [];
  for (let offset = 0; ; ) {
    const options = { documentType, hideVoided: true, limit: 200, offset };
    const page = await listDocumentTimelineAdmin(year.room.database, scope, options);
    amounts.push(...page.rows.flatMap((row) => (row.kind === 'document' ? (row.amount ?? 0) : [])));
    if (!page.hasMore) return safeAdd(...amounts);
    offset = page.nextOffset;
  }
}

function addUpFigure({ room }: TradingYear, scope: CatalogScope, figure: ReportFigure) {
  const documents: FigureDocument[] = [];
  for (let offset = 0; ; ) {
    const page = readFigureDocuments(room.database, scope, { ...YEAR, figure, offset });
    documents.push(...page.items);
    if (!page.hasMore) return { total: page.total, sum: sumAmounts(documents, ({ amount }) => amount) };
    offset = page.nextOffset;
  }
}

async function listFlows(year: TradingYear, scope: CatalogScope) {
  const flows: AccountFlow[] = [];
  let cursor: AccountFlowCursor | null | undefined;
  let total: number;
  do {
    const page = await readReportAccountFlows(year.room.database, scope, YEAR, cursor ?? undefined);
    flows.push(...page.items);
    cursor = page.nextCursor;
    total = page.total;
  } while (cursor);
  return { flows, total };
}

/** Each partner's balance in the list, on his statements and in the ledger, and what he has traded. */
async function comparePartners(year: TradingYear, scope: CatalogScope, name: string): Promise<void> {
  const { database } = year.room;
  const reports = new PartnerReportService(database);
  const statements = new PartnerStatements(database, reports);
  const traded = { customer: 0, supplier: 0 };
  for (const partnerType of ['customer', 'supplier'] as const) {
    const { items } = listPartnersPageForAdmin(database, scope, partnerType);
    for (const partnerId of year.partners[partnerType]) {
      const partner = { partnerType, partnerId };
      const read = (range = {}) => statements.read(scope, partner, range);
      const sign = partnerType === 'customer' ? '' : '-';
      const flows = 'partner_ar_flows where shop_id = ? and partner_id = ?';
      const balance = sumLedger(year, `${sign}amount`, flows, scope.shopId, partnerId);
      const who = `${name}: ${partnerType} ${year.partners[partnerType].indexOf(partnerId)}`;
      expect.soft(items.find(({ id }) => id === partnerId)?.balance, who).toBe(balance);

      const whole = await read();
      let openingBalance = whole.openingBalance;
      for (const month of MONTHS) {
        const statement = await read(month);
        const { closingBalance, periodAccountIncrease, periodAccountDecrease } = statement;
        const moved = safeSubtract(closingBalance, openingBalance);
        expect
          .soft(statement.openingBalance, `${who} at the beginning of ${month.startDay}`)
          .toBe(openingBalance);
        expect
          .soft(safeSubtract(periodAccountIncrease, periodAccountDecrease), `${who} in ${month.startDay}`)
          .toBe(moved);
        expect
          .soft(
            sumAmounts(statement.flows, ({ arDelta = 0 }) => arDelta),
            `${who} in ${month.startDay}`,
          )
          .toBe(moved);
        openingBalance = closingBalance;
      }
      expect.soft([whole.closingBalance, openingBalance], who).toEqual([balance, balance]);

      const ranking = await readPartnerProductRanking(database, scope, partner, reports, YEAR);
      const amount = sumAmounts(ranking.items, (item) => item.amount ?? 0);
      traded[partnerType] = safeAdd(traded[partnerType], amount);
    }
  }
  const { sales: customer, bought: supplier } = await readFigures(year, scope, YEAR);
  expect.soft(traded, `${name}: what partners have traded`).toEqual({ customer, supplier });
}

async function compareShops(year: TradingYear): Promise<void> {
  const read = async (scope: CatalogScope, range: ReportRange) => {
    const { inventorySummary } = await readBusinessReports(
      year.room.database,
      scope,
      year.room.runtime,
      range,
    );
    const figures = await readFigures(year, scope, range);
    return { ...figures, stock: inventorySummary?.totalQuantity, value: inventorySummary?.totalValue };
  };
  const shops = [await read(MANAGER, YEAR), await read(OTHER_MANAGER, YEAR)];
  expect(addUp(shops)).toEqual(await read(MANAGER, { ...YEAR, allShops: true }));
}

/** Sums a ledger by plain SQL, to the gram and the cent. */
function sumLedger(
  { room }: TradingYear,
  column: string,
  from: string,
  ...params: readonly string[]
): number {
  const sum = room.database.storage.first<{ ticks: number }>(
    `select coalesce(sum(round(${column} * 10000)), 0) as ticks from ${from}`,
    params,
  );
  return (sum?.ticks ?? Number.NaN) / 10_000;
}
