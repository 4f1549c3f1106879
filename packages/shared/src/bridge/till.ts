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

/** What one keyword finds of products and customers. */
export interface QuickCatalog {
  readonly products: readonly QuickProduct[];
  readonly customers: readonly QuickCustomer[];
}

/** What the counter begins with. The lists of the archive are there for those who may see it. */
export interface CounterLists extends QuickCatalog {
  readonly adminProducts?: readonly AdminProductRecord[];
  readonly adminCustomers?: readonly AdminPartnerItem[];
}

/** Work of a user that the synchronisation gave up. */
export interface SyncNotice {
  readonly id: string;
  readonly label: string;
  readonly reason: string;
  readonly archiveId?: string;
  /** The codes of goods that were counted in vain. */
  readonly toCount?: readonly string[];
  /** Epoch milliseconds. */
  readonly at: number;
  readonly seen: boolean;
}

/** How the till stands. An optional field that is absent says something too. */
export interface TillState {
  /** "YYYY-MM-DD" */
  readonly today: string;
  /** Epoch milliseconds of the last synchronisation. */
  readonly timestamp: number;
  /** A synchronisation has ended since the program started: what is shown isn't yesterday's. */
  readonly isFresh: boolean;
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
  /** Absent while the mode is not confirmed. */
  readonly confirmedRetailMode?: boolean;
  readonly confirmedPointsVisible?: boolean;
  /** What goods are counted in that have no unit of their own. */
  readonly defaultBaseUnit?: string;
  readonly syncNotices: readonly SyncNotice[];
  /** Products, SKUs and the partner of an open bill may since have become others: from the old id to the new, in that order. */
  readonly mergedIds?: Readonly<Record<string, string>>;
}

/** Of a trade that is settled only its operation may be known. */
export type AcknowledgedRetail = Partial<SettledRetailCheckout> & Pick<SettledRetailCheckout, 'operationId'>;
