export interface SessionShop {
  readonly id: string;
  readonly name: string;
  readonly isDefault: boolean;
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
