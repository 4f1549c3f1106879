/*
 * Puts together the reports of a period from separate readers, after settling which period applies
 * and what the user may see. Rights and the requested part decide whether a reader is called; a
 * part left out comes back as null, or as an empty list for the staff ranking. Only the stock
 * needs something to be awaited first. Sales figures pass through one more step, which blanks out
 * cost and profit.
 */
import type { Database } from '@marwinto/object-store';
import type {
  BusinessReportFilter,
  BusinessReports,
  CatalogScope,
  ReportPart,
  SalesFigures,
} from '@marwinto/shared/bridge';
import { safeSubtract } from '@marwinto/shared/money';
import { getFinanceOverview } from './finance-overview.ts';
import { getInventorySummary } from './inventory-summary.ts';
import { resolveReportPermissions } from './permissions.ts';
import { getPurchaseOverview } from './purchase-overview.ts';
import { resolveReportScope } from './range.ts';
import { readSalesReport, type SalesOverviewOfPeriod } from './sales-overview.ts';
import { getStaffSalesRanking } from './staff-sales.ts';
import type { ReportRuntime } from './today-dashboard.ts';

/** The figures of a period. Those that the user may not see aren't read. */
export async function readBusinessReports(
  database: Database,
  scope: CatalogScope,
  { inventory }: ReportRuntime,
  { part, ...range }: BusinessReportFilter,
): Promise<BusinessReports> {
  const period = resolveReportScope(scope, range);
  const permissions = resolveReportPermissions(scope.permissions);
  const { canViewSales, canViewAccount, canViewCost, canViewInventory, canViewPurchase } = permissions;
  // Without `part` the caller asks for everything.
  const asksFor = (each: ReportPart) => part === undefined || part === each;
  const showsStock = canViewInventory && asksFor('stock');
  // The stock summary is read synchronously further down, so the projection must be ready by then.
  // Reports without stock skip the wait.
  if (showsStock) await inventory.ensureProjectionReadyForTenant(scope.tenantId);

  const { startDay, endDay } = range;
  // One call supplies both the overview and the returns; undefined also switches off the staff
  // ranking.
  const sales = canViewSales && asksFor('sales') ? readSalesReport(database, period) : undefined;
  return {
    filter: { startDay, endDay, ...(period.shopId && { shopId: period.shopId }) },
    permissions,
    salesOverview: sales ? toFigures(sales.overview, permissions) : null,
    returnAnalysis: sales?.returns ?? null,
    staffSales: sales ? getStaffSalesRanking(database, period) : [],
    purchaseOverview:
      canViewCost && canViewPurchase && asksFor('purchases') ? getPurchaseOverview(database, period) : null,
    financeOverview: canViewAccount && asksFor('money') ? getFinanceOverview(database, period) : null,
    inventorySummary: showsStock ? getInventorySummary(database, period, canViewCost) : null,
  };
}

/**
 * The cost follows from sales less profit, for instance 240 - 170 = 70. Cost and profit hang on
 * separate rights, so one can be null without the other.
 */
function toFigures(
  { profit, profitRate, ...overview }: SalesOverviewOfPeriod,
  { canViewCost, canViewProfit }: BusinessReports['permissions'],
): SalesFigures {
  return {
    ...overview,
    costAmount: canViewCost ? safeSubtract(overview.salesAmount, profit) : null,
    grossProfit: canViewProfit ? profit : null,
    profitRate: canViewProfit ? profitRate : null,
  };
}
