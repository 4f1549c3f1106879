/*
 * Puts together the figures of one day for the shop of the session. The permissions are resolved
 * first and decide which of the three sources, sales, stock and money, are read at all. A source
 * that wasn't read leaves null in its figures, so a screen can tell a hidden figure from a zero.
 * Stock needs its projection to be ready before it is queried, which is the one step whose order
 * matters.
 */
import type { Database } from '@marwinto/object-store';
import type { CatalogScope, TodayDashboard } from '@marwinto/shared/bridge';
import { formatDate } from '@marwinto/shared/calendar';
import { DEFAULT_BASE_UNIT, formatQuantityTotal } from '@marwinto/shared/units';
import type { InventoryProjectionService } from '../projections/index.ts';
import { getFinanceOverview } from './finance-overview.ts';
import { resolveReportPermissions } from './permissions.ts';
import { parseReportRange } from './range.ts';
import { readSalesReport } from './sales-overview.ts';
import { queryShopTotalStockSummary, type TotalStockSummary } from './total-stock.ts';

/** The part of the runtime that reports need to have the balances up to date. */
export interface ReportRuntime {
  /**
   * Narrowed to the single method used, so a caller needn't supply a whole runtime.
   */
  readonly inventory: Pick<InventoryProjectionService, 'ensureProjectionReadyForTenant'>;
}

/** The day's figures of the session's shop. Those that the user may not see aren't read. */
export async function readTodayDashboard(
  database: Database,
  { tenantId, shopId, permissions }: CatalogScope,
  { inventory }: ReportRuntime,
  day: string = formatDate(new Date()),
): Promise<TodayDashboard> {
  // The range starts and ends on the same day. A text that is no valid day throws here, before
  // anything is read.
  const scope = { tenantId, shopId, ...parseReportRange(day, day) };
  const { canViewSales, canViewAccount, canViewCost, canViewProfit, canViewInventory } =
    resolveReportPermissions(permissions);
  // The stock summary further down relies on the balances being ready, so this has to be awaited
  // first. Users who can't see stock are spared the wait.
  if (canViewInventory) await inventory.ensureProjectionReadyForTenant(tenantId);

  // Undefined means not permitted and becomes null below, while a day without sales keeps its 0.
  const sales = canViewSales ? readSalesReport(database, scope).overview : undefined;
  const stock = canViewInventory ? queryShopTotalStockSummary(database, tenantId, shopId) : undefined;
  const money = canViewAccount ? getFinanceOverview(database, scope) : undefined;
  // Profit needs the right to see sales as well as profit, because it comes out of the sales
  // report. The optional texts are spread in, so their keys are absent when there is nothing to
  // say.
  return {
    day,
    shopId,
    canViewSales,
    canViewAccount,
    canViewCost,
    canViewProfit,
    canViewInventory,
    todaySalesAmount: sales?.salesAmount ?? null,
    todaySalesQuantity: sales?.totalQuantity ?? null,
    todaySalesOrderCount: sales?.orderCount ?? null,
    todayGrossProfit: sales && canViewProfit ? sales.profit : null,
    ...(sales?.weighedQuantityText && { todayWeighedQuantityText: sales.weighedQuantityText }),
    ...(sales?.doubt && { doubt: sales.doubt }),
    currentTotalStock: stock?.totalStock ?? null,
    ...(stock && stockTextFields(stock)),
    todayIncome: money?.totalIncome ?? null,
    todayExpense: money?.totalExpense ?? null,
  };
}

/**
 * Called only when the stock was read. The two unit fields are left out when empty, but the text
 * is there even for a stock of 0.
 */
function stockTextFields(stock: TotalStockSummary): Partial<TodayDashboard> {
  return {
    ...(stock.totalStockUnit && { currentTotalStockUnit: stock.totalStockUnit }),
    ...(stock.baseUnitName && { currentTotalStockBaseUnitName: stock.baseUnitName }),
    currentTotalStockText: formatTodayDashboardStockText(stock),
  };
}

export function formatTodayDashboardStockText({
  totalStock,
  totalStockUnit,
  baseUnitName = DEFAULT_BASE_UNIT,
}: TotalStockSummary): string {
  // The base unit follows the number when there is no common measure unit: a stock of 5 in pairs
  // reads `5 双`.
  const total = { quantity: totalStock, unit: totalStockUnit };
  return formatQuantityTotal(total, { pieceSuffix: baseUnitName, spaced: true });
}
