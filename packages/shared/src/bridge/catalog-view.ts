import type { SpecMode } from '../sku/sku-state.ts';
import type { ExpenseListItem, ManualPaymentListItem, ManualReceiptListItem } from './finance.ts';
import type { ListPage } from './lists.ts';
import type {
  AdminPartnerItem,
  PartnerListPage,
  PartnerProductRankingView,
  PartnerStatementView,
} from './partners.ts';
import type { AdminProductRecord, AttributeSuggestions } from './products.ts';
import type { PurchaseOrderListItem, PurchaseReturnListItem } from './purchases.ts';
import type { BusinessReports, SellerRankingReport, TodayDashboard } from './reports.ts';
import type {
  OriginalSale,
  PendingRetailCheckout,
  RetailRecovery,
  SaleAttempt,
  SalesBrowsePage,
  SalesExchangeListItem,
  SettledRetailCheckout,
} from './sales.ts';
import type {
  InventoryCheckListItem,
  InventoryTransferListItem,
  SkuMovementHistory,
  StockOverviewProduct,
  TransferTargetShop,
} from './stock.ts';

export interface QuickProduct {
  readonly id: string;
  readonly label: string;
  readonly specMode: SpecMode;
  readonly retailPrice: number | null;
  /** Present only for goods that are measured. */
  readonly measureUnit?: string;
  readonly baseUnitName: string | null;
}

export interface QuickCustomer {
  readonly id: string;
  readonly label: string;
  /** Absent when no shop was asked for, as is the balance. */
  readonly isDefaultWalkIn?: boolean;
  readonly storedValueBalance?: number;
}

/** Work of a user that the synchronisation gave up. */
export interface SyncNotice {
  readonly id: string;
  readonly label: string;
  readonly reason: string;
  readonly archiveId?: string;
  /** Epoch milliseconds. */
  readonly at: number;
  readonly seen: boolean;
}

/** What every view says of the till. An optional field that is absent says something too. */
export interface TillState {
  /** "YYYY-MM-DD" */
  readonly today: string;
  /** Epoch milliseconds of the last synchronisation. */
  readonly timestamp: number;
  readonly pendingSales: number;
  readonly pendingMasterData: number;
  readonly pendingPurchases: number;
  readonly pendingInventory: number;
  readonly pendingFinance: number;
  readonly attempt: SaleAttempt | null;
  readonly attemptSynced: boolean;
  readonly attemptCancelled: boolean;
  readonly pendingRetailList: readonly PendingRetailCheckout[];
  readonly pendingRetailCheckout?: PendingRetailCheckout;
  readonly recoveredRetail?: RetailRecovery;
  /** Of a trade that is settled only its operation may be known. */
  readonly acknowledgedRetail?: Partial<SettledRetailCheckout> & Pick<SettledRetailCheckout, 'operationId'>;
  /** Absent while the mode is not confirmed. */
  readonly confirmedRetailMode?: boolean;
  readonly confirmedPointsVisible?: boolean;
  readonly products: readonly QuickProduct[];
  readonly customers: readonly QuickCustomer[];
  readonly syncNotices: readonly SyncNotice[];
  /** Products and SKUs of an open bill may since have become others: from the old id to the new, in that order. */
  readonly mergedGoods?: Readonly<Record<string, string>>;
}

export interface SalesLists {
  readonly original?: OriginalSale;
  /** Of the answer to a sale alone. */
  readonly receipt?: SaleAttempt;
  readonly salesExchanges?: readonly SalesExchangeListItem[];
  readonly salesExchangesPage?: ListPage;
  readonly salesPage?: SalesBrowsePage;
}

export interface ArchiveLists {
  /** Of the answer to a saved product alone. */
  readonly savedProduct?: AdminProductRecord;
  readonly adminProducts?: readonly AdminProductRecord[];
  readonly attributeSuggestions?: AttributeSuggestions;
  readonly adminCustomers?: readonly AdminPartnerItem[];
  readonly adminCustomersPage?: PartnerListPage;
  readonly adminSuppliers?: readonly AdminPartnerItem[];
  readonly adminSuppliersPage?: PartnerListPage;
}

export interface PurchaseLists {
  readonly purchaseOrders?: readonly PurchaseOrderListItem[];
  readonly purchaseOrdersPage?: ListPage;
  readonly purchaseReturns?: readonly PurchaseReturnListItem[];
  readonly purchaseReturnsPage?: ListPage;
}

export interface StockLists {
  readonly inventoryStock?: readonly StockOverviewProduct[];
  readonly inventoryChecks?: readonly InventoryCheckListItem[];
  readonly inventoryChecksPage?: ListPage;
  readonly inventoryTransfers?: readonly InventoryTransferListItem[];
  readonly inventoryTransfersPage?: ListPage;
  readonly transferShops?: readonly TransferTargetShop[];
  readonly inventorySkuMovements?: SkuMovementHistory;
}

export interface FinanceLists {
  readonly financeReceipts?: readonly ManualReceiptListItem[];
  readonly financeReceiptsPage?: ListPage;
  readonly financePayments?: readonly ManualPaymentListItem[];
  readonly financePaymentsPage?: ListPage;
  readonly financeExpenses?: readonly ExpenseListItem[];
  readonly financeExpensesPage?: ListPage;
}

export interface PartnerViews {
  readonly partnerStatement?: PartnerStatementView;
  readonly partnerProductRanking?: PartnerProductRankingView;
}

export interface ReportViews {
  readonly todayDashboard?: TodayDashboard;
  readonly businessReports?: BusinessReports;
  readonly sellerRanking?: SellerRankingReport;
}

/** The lists that a run of the worker answers: those that it did not read are absent. */
export interface WorkspaceLists
  extends SalesLists,
    ArchiveLists,
    PurchaseLists,
    StockLists,
    FinanceLists,
    PartnerViews,
    ReportViews {}

export interface CatalogView extends TillState, WorkspaceLists {}
