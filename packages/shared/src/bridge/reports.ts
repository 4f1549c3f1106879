import type { CatalogView } from './catalog-view.ts';

export interface ReportRange {
  /** "YYYY-MM-DD", the last day included. */
  readonly startDay: string;
  readonly endDay: string;
  readonly allShops?: boolean;
}

export interface ReportFilter extends ReportRange {
  readonly sortBy?: 'quantity' | 'amount' | 'profit';
  readonly arrivalDaysMin?: number;
  readonly arrivalDaysMax?: number;
  /** Only the dashboard of the last day. */
  readonly todayOnly?: boolean;
}

/** The day's figures. Null: the user may not see this one. */
export interface TodayDashboard {
  readonly day: string;
  readonly shopId: string;
  readonly canViewSales: boolean;
  readonly canViewAccount: boolean;
  readonly canViewCost: boolean;
  readonly canViewProfit: boolean;
  readonly canViewInventory: boolean;
  readonly todaySalesAmount: number | null;
  readonly todaySalesQuantity: number | null;
  readonly todaySalesOrderCount: number | null;
  readonly todayGrossProfit: number | null;
  readonly todayWeighedQuantityText?: string;
  readonly currentTotalStock: number | null;
  readonly currentTotalStockUnit?: string;
  readonly currentTotalStockBaseUnitName?: string;
  readonly currentTotalStockText?: string;
  readonly todayIncome: number | null;
  readonly todayExpense: number | null;
}

export interface ReportOperations {
  readReports(filter: ReportFilter): Promise<CatalogView>;
}

export interface ReportActions {
  readReports(fields: { readonly filter: ReportFilter }): CatalogView;
}
