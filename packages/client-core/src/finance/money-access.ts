import type { Database } from '@marwinto/object-store';
import {
  authorizeRequiredUserSyncWrite,
  type OfflineWritePermit,
  type OfflineWritePolicy,
  type UserWriteAuthority,
} from '../database/index.ts';
import type { CashierScope, OnlineTradeCommandClient } from '../trading/index.ts';

/** The services that commands moving money use. */
export interface MoneyAccess {
  readonly database: Database;
  readonly offlineWrites: OfflineWritePolicy;
  /** Absent when the shop doesn't trade through the server. */
  readonly onlineTrade?: OnlineTradeCommandClient | undefined;
}

/** The user who moves money, with his permissions. */
export interface MoneyUser extends CashierScope {
  readonly permissions: readonly string[];
}

export function authorizeMoneyWrite(
  permit: OfflineWritePermit,
  { tenantId, shopId, operatedBy, permissions }: MoneyUser,
): UserWriteAuthority {
  return authorizeRequiredUserSyncWrite(permit, { tenantId, shopId, userId: operatedBy, permissions });
}
