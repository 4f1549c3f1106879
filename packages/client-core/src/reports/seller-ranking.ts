/*
 * Answers a ranking request in a fixed order: it settles the period, the permissions and the
 * effective filter, waits for the inventory projection, then queries both lists and blanks the
 * fields the session may not see. The top list follows the requested period, while the slow list
 * is picked by days since arrival. A missing permission doesn't fail the request but leaves a list
 * empty or a field null. The filter in the answer is the one that was applied, which can differ
 * from the one asked for.
 */
import type { Database } from '@marwinto/object-store';
import type { CatalogScope, ReportFilter, SellerRankingReport } from '@marwinto/shared/bridge';
import { mayViewPartners } from '../reads/index.ts';
import { resolveReportPermissions } from './permissions.ts';
import { resolveReportScope } from './range.ts';
import { getSlowMovingProducts } from './slow-sellers.ts';
import type { ReportRuntime } from './today-dashboard.ts';
import { getSpuSalesRanking } from './top-sellers.ts';

const LISTED_PRODUCTS = 50;
const ARRIVAL_DAYS = { min: 15, max: 60 } as const;

/** The products that sell best and worst. The slow sellers are always those of the session's shop. */
export async function readSellerRanking(
  database: Database,
  scope: CatalogScope,
  { inventory }: ReportRuntime,
  filter: ReportFilter,
): Promise<SellerRankingReport> {
  const period = resolveReportScope(scope, filter);
  const permissions = resolveReportPermissions(scope.permissions);
  const { canViewProduct, canViewCost, canViewProfit, canViewInventory } = permissions;
  const { startDay, endDay, sortBy = 'quantity' } = filter;
  const applied = {
    startDay,
    endDay,
    // An order by profit would tell which goods earn most.
    sortBy: sortBy === 'profit' && !canViewProfit ? 'amount' : sortBy,
    ...resolveArrivalDays(filter),
  };
  // Has to finish before the queries below, because the slow sellers are picked from stored stock
  // balances.
  if (canViewProduct) await inventory.ensureProjectionReadyForTenant(scope.tenantId);

  const { tenantId, shopId } = scope;
  const seesSuppliers = mayViewPartners(scope, 'supplier');
  const top = canViewProduct ? getSpuSalesRanking(database, period, applied.sortBy, LISTED_PRODUCTS) : [];
  // Being on this list already tells that a product is in stock, so blanking a field wouldn't be
  // enough without the inventory permission.
  const slow =
    canViewProduct && canViewInventory
      ? getSlowMovingProducts(database, { tenantId, shopId, ...applied, limit: LISTED_PRODUCTS })
      : [];
  return {
    filter: applied,
    permissions: { canViewProduct, canViewCost, canViewProfit, canViewInventory },
    limit: LISTED_PRODUCTS,
    topSellers: top.map((product) => ({
      ...product,
      supplierName: seesSuppliers ? product.supplierName : null,
      profit: canViewProfit ? product.profit : null,
      inventory: canViewInventory ? product.inventory : null,
    })),
    slowSellers: slow.map((product) => ({
      ...product,
      supplierName: seesSuppliers ? product.supplierName : null,
      costPrice: canViewCost ? product.costPrice : null,
      supplierPrice: canViewCost ? product.supplierPrice : null,
    })),
  };
}

function resolveArrivalDays({
  arrivalDaysMin: min,
  arrivalDaysMax: max,
}: ReportFilter): Pick<SellerRankingReport['filter'], 'arrivalDaysMin' | 'arrivalDaysMax'> {
  // Turns down NaN and infinity as well as a missing value, so they end up with the defaults.
  const isDays = (value: number | undefined, least: number): value is number =>
    value !== undefined && Number.isFinite(value) && value >= least;
  const arrivalDaysMin = isDays(min, 0) ? Math.floor(min) : ARRIVAL_DAYS.min;
  // Compared with the settled minimum, so the range can't be reversed: 20.7 and 20.9 become 20 to
  // 20, 15 and 10 become 15 to 60, and a minimum of 90 alone gives 90 to 90.
  const arrivalDaysMax = isDays(max, arrivalDaysMin)
    ? Math.floor(max)
    : Math.max(ARRIVAL_DAYS.max, arrivalDaysMin);
  return { arrivalDaysMin, arrivalDaysMax };
}
