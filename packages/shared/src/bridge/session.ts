import type { SyncNotice } from './till.ts';

export interface SessionShop {
  readonly id: string;
  readonly name: string;
  readonly isDefault: boolean;
}

/** The progress of the first download of the shop's data to this computer. */
export interface FirstSyncProgress {
  /** The records already here, including those of interrupted attempts. */
  readonly records: number;
  /** The table that is being fetched; null once all of them are here and are being prepared. */
  readonly table: string | null;
  /** Messages about the download, such as the reason why the data are fetched again. */
  readonly notices?: readonly SyncNotice[];
}

/** The signed-in account, as the page knows it. */
export interface SessionSnapshot {
  readonly userId: string;
  readonly name: string;
  readonly tenantId: string;
  readonly isSuperAdmin: boolean;
  /** The current shop's name. */
  readonly shop?: string;
  readonly shopId: string;
  /** `*` stands for every permission. */
  readonly permissions: readonly string[];
  readonly shops: readonly SessionShop[];
  /** The first synchronisation after the login has not finished. */
  readonly pending: boolean;
  readonly canReadCatalog: boolean;
  readonly needsPasswordSetup: boolean;
}
