import type { Database } from '@marwinto/object-store';
import type { BusinessReports, CatalogScope, ReportRange, SalesFigures } from '@marwinto/shared/bridge';
import { safeSubtract } from '@marwinto/shared/money';
import { getFinanceOverview } from './finance-overview.ts';
import { getInventorySummary } from './inventory-summary.ts';
import { resolveReportPermissions } from './permissions.ts';
import { getPurchaseOverview } from './purchase-overview.ts';
import { resolveReportScope } from './range.ts';
import { readSalesReport, type SalesOverviewOfPeriod } from './sales-overview.ts';
import { getStaffSalesRanking } from './staff-sales.ts';
import type { ReportRuntime } from './today-dashboard.ts';

/** A period's figures. What the user may not see isn't read. */
export async function readBusinessReports(
  database: Database,
  scope: CatalogScope,
  { inventory }: ReportRuntime,
  filter: ReportRange,
): Promise<BusinessReports> {
  const period = resolveReportScope(scope, filter);
  const permissions = resolveReportPermissions(scope.permissions);
  const { canViewSales, canViewAccount, canViewCost, canViewInventory, canViewPurchase } = permissions;
  if (canViewInventory) await inventory.ensureProjectionReadyForTenant(scope.tenantId);

  const { startDay, endDay } = filter;
  const sales = canViewSales ? readSalesReport(database, period) : undefined;
  return {
    filter: { startDay, endDay, ...(period.shopId && { shopId: period.shopId }) },
    permissions,
    salesOverview: sales ? toFigures(sales.overview, permissions) : null,
    returnAnalysis: sales?.returns ?? null,
    staffSales: canViewSales ? getStaffSalesRanking(database, period) : [],
    purchaseOverview: canViewCost && canViewPurchase ? getPurchaseOverview(database, period) : null,
    financeOverview: canViewAccount ? getFinanceOverview(database, period) : null,
    inventorySummary: canViewInventory ? getInventorySummary(database, period, canViewCost) : null,
  };
}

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
