import type { SpecMode } from '../sku/sku-state.ts';
import type { AdminPartnerItem } from './partners.ts';
import type { AdminProductRecord } from './products.ts';
import type { PendingRetailCheckout, RetailRecovery, SaleAttempt, SettledRetailCheckout } from './sales.ts';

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

/** The products and customers that match one keyword. */
export interface QuickCatalog {
  readonly products: readonly QuickProduct[];
  readonly customers: readonly QuickCustomer[];
}

/** The lists that the counter shows first. Those of the archive are present for users who may see it. */
export interface CounterLists extends QuickCatalog {
  readonly adminProducts?: readonly AdminProductRecord[];
  readonly adminCustomers?: readonly AdminPartnerItem[];
}

/** The same for whoever may have read them before. */
export interface CounterNews extends Omit<CounterLists, 'adminProducts'> {
  readonly adminProducts?: readonly MarkedProduct[];
}

export interface MarkedProduct {
  /** Another one for each change of the product. */
  readonly mark: string;
  /** Absent where the mark is known already. */
  readonly product?: AdminProductRecord;
}

/** Work of a user that the synchronisation gave up. */
export interface SyncNotice {
  readonly id: string;
  readonly label: string;
  readonly reason: string;
  readonly archiveId?: string;
  /** The codes of goods whose count was given up and has to be repeated. */
  readonly toCount?: readonly string[];
  /** Epoch milliseconds. */
  readonly at: number;
  readonly seen: boolean;
}

/** The state of the till. For some optional fields their absence has a meaning too. */
export interface TillState {
  /** "YYYY-MM-DD" */
  readonly today: string;
  /** Epoch milliseconds of the last synchronisation. */
  readonly timestamp: number;
  /** All that the server has booked for this till is here, and what is shown isn't yesterday's. */
  readonly isFresh: boolean;
  readonly pendingSales: number;
  readonly pendingMasterData: number;
  readonly pendingPurchases: number;
  readonly pendingInventory: number;
  readonly pendingFinance: number;
  /** Of all that, what a shopkeeper counts: a sale is one, with its money and all its versions. */
  readonly pendingDocuments: number;
  readonly attempt: SaleAttempt | null;
  readonly attemptSynced: boolean;
  readonly attemptCancelled: boolean;
  readonly pendingRetailList: readonly PendingRetailCheckout[];
  readonly pendingRetailCheckout?: PendingRetailCheckout;
  readonly recoveredRetail?: RetailRecovery;
  /** Absent while the mode is not confirmed. */
  readonly confirmedRetailMode?: boolean;
  readonly confirmedPointsVisible?: boolean;
  /** The unit of goods that have none of their own. */
  readonly defaultBaseUnit?: string;
  readonly syncNotices: readonly SyncNotice[];
  /** Old ids of merged products, SKUs and partners with their new ones, in the order to apply them to an open bill. */
  readonly mergedIds?: Readonly<Record<string, string>>;
}

/** Sometimes only the operation of a settled trade is known. */
export type AcknowledgedRetail = Partial<SettledRetailCheckout> & Pick<SettledRetailCheckout, 'operationId'>;
