import type { EffectiveDocumentStatus } from '../finance/payment-allocation.ts';
import type { FinanceOverview } from '../reports/metrics/finance-overview.ts';
import type { DocumentCenterType } from '../vocabulary/document-categories.ts';

export interface ReportRange {
  /** "YYYY-MM-DD", the last day included. */
  readonly startDay: string;
  readonly endDay: string;
  readonly allShops?: boolean;
}

export interface ReportFilter extends ReportRange {
  readonly sortBy?: SellerSort;
  readonly arrivalDaysMin?: number;
  readonly arrivalDaysMax?: number;
}

/** The parts of a business report. Each can be read alone: the quick ones needn't wait for the others. */
export type ReportPart = 'money' | 'sales' | 'purchases' | 'stock';

export interface BusinessReportFilter extends ReportRange {
  /** Absent for all of them. */
  readonly part?: ReportPart;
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
  /** Names a document that doesn't add up. */
  readonly doubt?: string;
}

export interface SalesFigures {
  readonly salesAmount: number;
  readonly totalQuantity: number;
  readonly orderCount: number;
  readonly costAmount: number | null;
  readonly grossProfit: number | null;
  /** In per cent of the sales. */
  readonly profitRate: number | null;
  /** Stands in place of the bare quantity where that would hide the unit. */
  readonly weighedQuantityText?: string;
  /** Names a document that doesn't add up. */
  readonly doubt?: string;
}

export interface ReturnAnalysis {
  readonly grossSalesQuantity: number;
  readonly grossSalesAmount: number;
  readonly discountAmount: number;
  readonly netAmount: number;
  readonly returnQuantity: number;
  readonly returnAmount: number;
  /** A fraction: 0.125 of the goods came back. */
  readonly returnRate: number;
  readonly returnOrderCount: number;
}

export interface StaffSales {
  readonly staffId: string;
  readonly staffName: string;
  readonly salesAmount: number;
  readonly orderCount: number;
}

export interface PurchaseOverview {
  readonly purchaseAmount: number;
  readonly purchaseQuantity: number;
  readonly returnAmount: number;
  readonly orderCount: number;
  readonly weighedQuantityText?: string;
  /** Names a document that doesn't add up. */
  readonly doubt?: string;
}

export interface InventorySummaryItem {
  readonly skuBusinessId: string;
  readonly productCode: string;
  readonly sku: string;
  readonly colorName: string | null;
  readonly sizeName: string | null;
  readonly currentQuantity: number;
  readonly costPrice: number | null;
  readonly totalValue: number | null;
}

export interface InventorySummary {
  readonly totalQuantity: number;
  readonly totalValue: number | null;
  readonly skuCount: number;
  /** The 50 SKUs with the largest stock. */
  readonly topItems: readonly InventorySummaryItem[];
}

export interface ReportPermissions {
  readonly canViewSales: boolean;
  readonly canViewProduct: boolean;
  readonly canViewAccount: boolean;
  readonly canViewCost: boolean;
  readonly canViewProfit: boolean;
  readonly canViewInventory: boolean;
  readonly canViewPurchase: boolean;
}

/** A period's figures. Null or empty: the user may not see this, or it wasn't asked for. */
export interface BusinessReports {
  readonly filter: {
    readonly startDay: string;
    readonly endDay: string;
    /** Absent for all shops. */
    readonly shopId?: string;
  };
  readonly permissions: ReportPermissions;
  readonly salesOverview: SalesFigures | null;
  readonly returnAnalysis: ReturnAnalysis | null;
  readonly staffSales: readonly StaffSales[];
  readonly purchaseOverview: PurchaseOverview | null;
  readonly financeOverview: FinanceOverview | null;
  readonly inventorySummary: InventorySummary | null;
}

export type SellerSort = 'quantity' | 'amount' | 'profit';

export interface TopSeller {
  readonly productBusinessId: string;
  readonly productCode: string;
  readonly categoryName: string;
  /** Null without one, and for a user who may not see suppliers. */
  readonly supplierName: string | null;
  /** The sold quantity less the returned one. */
  readonly quantity: number;
  readonly outQuantity: number;
  readonly returnQuantity: number;
  readonly salesAmount: number;
  readonly profit: number | null;
  readonly inventory: number | null;
  readonly skuCount: number;
  readonly measureUnit?: string;
}

/** Goods that came in a while ago and have hardly been sold since. */
export interface SlowSeller {
  readonly productBusinessId: string;
  readonly productCode: string;
  readonly categoryName?: string;
  /** Null for a user who may not see suppliers. */
  readonly supplierName: string | null;
  readonly inventory: number;
  readonly salesQuantity: number;
  readonly arrivalDays: number;
  readonly costPrice: number | null;
  readonly supplierPrice: number | null;
  /** ISO time in UTC. */
  readonly lastPurchaseDate: string;
}

export interface SellerRankingReport {
  readonly filter: {
    readonly startDay: string;
    readonly endDay: string;
    readonly sortBy: SellerSort;
    readonly arrivalDaysMin: number;
    readonly arrivalDaysMax: number;
  };
  readonly permissions: Pick<
    ReportPermissions,
    'canViewProduct' | 'canViewCost' | 'canViewProfit' | 'canViewInventory'
  >;
  /** The most that each list holds. */
  readonly limit: number;
  readonly topSellers: readonly TopSeller[];
  readonly slowSellers: readonly SlowSeller[];
}

/** A supplier's deliveries less the returns to it. */
export interface SupplierPurchases {
  readonly supplierId: string;
  readonly supplierName: string;
  readonly purchaseAmount: number;
  readonly purchaseQuantity: number;
  readonly orderCount: number;
  readonly weighedQuantityText?: string;
}

export interface PurchaseOrderReportRow {
  readonly id: string;
  readonly billNo: string;
  /** Epoch milliseconds, as the dates of the other rows. */
  readonly billDate: number;
  readonly supplierId: string;
  readonly supplierName: string;
  readonly finalAmount: number;
  readonly paidAmount: number;
  readonly totalQuantity: number;
  readonly status: EffectiveDocumentStatus;
}

export interface PurchaseBreakdown {
  readonly suppliers: readonly SupplierPurchases[];
  readonly orders: readonly PurchaseOrderReportRow[];
}

/** A sum of goods in a business report. What was sold counts before discounts. */
export type ReportFigure = 'sold' | 'discounts' | 'returned' | 'purchased' | 'sentBack';

export interface FigureDocumentRequest extends ReportRange {
  readonly figure: ReportFigure;
  readonly offset?: number;
  readonly limit?: number;
}

/** A document and its part of a figure, which may be less than the whole document. */
export interface FigureDocument {
  readonly id: string;
  readonly billNo: string;
  readonly category: DocumentCenterType;
  readonly partnerName: string;
  readonly billDate: number;
  readonly amount: number;
}

export interface FigureDocumentPage {
  readonly items: readonly FigureDocument[];
  /** The sum over all pages. */
  readonly total: number;
  readonly hasMore: boolean;
  readonly nextOffset: number;
}

export interface AccountFlow {
  readonly id: string;
  readonly documentKind: 'receipt' | 'payment' | 'expense';
  readonly flowDate: number;
  readonly type: string;
  readonly typeName: string;
  /** Negative for money that went out. */
  readonly amount: number;
  readonly paymentMethod: string;
  readonly paymentMethodName: string;
  readonly remark: string | null;
  readonly referenceNo: string | null;
}

/** How many documents of each kind earlier pages have shown. */
export type AccountFlowCursor = Readonly<Record<AccountFlow['documentKind'], number>>;

export interface AccountFlowPage {
  readonly items: readonly AccountFlow[];
  /** The sum over all pages. */
  readonly total: number;
  readonly nextCursor: AccountFlowCursor | null;
}

export interface StaffDocument {
  readonly billNo: string;
  readonly documentType: 'sales_order' | 'sales_exchange';
  readonly customerName: string;
  readonly billDate: number;
  readonly salesAmount: number;
  readonly profit: number | null;
}

/** One bill's contribution to a product's sales. Returned goods count negative. */
export interface ProductDocument extends StaffDocument {
  readonly quantity: number;
}

/** One bill's sales of a slow seller since the goods came in. */
export type SlowSellerDocument = Omit<ProductDocument, 'salesAmount' | 'profit'>;

export interface SlowSellerDocumentRequest
  extends Pick<SellerRankingReport['filter'], 'arrivalDaysMin' | 'arrivalDaysMax'> {
  readonly productBusinessId: string;
}

export interface AccountFlowRequest extends ReportRange {
  /** Absent for the first page. */
  readonly cursor?: AccountFlowCursor;
}

export interface StaffDocumentRequest extends ReportRange {
  readonly staffId: string;
}

export interface ProductDocumentRequest extends ReportRange {
  readonly productBusinessId: string;
}
