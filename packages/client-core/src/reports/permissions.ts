/*
 * Turns a list of permission codes into the flags that the reports check before they read or show
 * anything.
 */
import { hasAnyPermission, matchesPermission, PURCHASE_PRICE_PERMISSION } from '@marwinto/shared/access';
import type { ReportPermissions } from '@marwinto/shared/bridge';

export function resolveReportPermissions(permissions: readonly string[]): ReportPermissions {
  const may = (code: string) => matchesPermission(permissions, code);
  // Either of two codes opens purchases, but the purchase readers also ask for canViewCost, so
  // sales viewers don't see purchase prices by that alone.
  return {
    canViewSales: may('reports.sales.view'),
    canViewProduct: may('reports.product.view'),
    canViewAccount: may('reports.account.view'),
    canViewCost: may(PURCHASE_PRICE_PERMISSION),
    canViewProfit: may('sensitive.price.profit'),
    canViewInventory: may('sensitive.inventory.view'),
    canViewPurchase: hasAnyPermission(permissions, ['goods.purchase.view', 'reports.sales.view']),
  };
}
