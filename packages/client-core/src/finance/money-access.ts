import type { Database } from '@marwinto/object-store';
import {
  authorizeRequiredUserSyncWrite,
  type OfflineWritePermit,
  type OfflineWritePolicy,
  type UserWriteAuthority,
} from '../database/index.ts';
import type { CashierScope, OnlineTradeCommandClient } from '../trading/index.ts';

/** What commands that move money work with. */
export interface MoneyAccess {
  readonly database: Database;
  readonly offlineWrites: OfflineWritePolicy;
  /** Absent where nobody trades through the server. */
  readonly onlineTrade?: OnlineTradeCommandClient | undefined;
}

/** Who moves money, and what he may do. */
export interface MoneyUser extends CashierScope {
  readonly permissions: readonly string[];
}

export function authorizeMoneyWrite(
  permit: OfflineWritePermit,
  { tenantId, shopId, operatedBy, permissions }: MoneyUser,
): UserWriteAuthority {
  return authorizeRequiredUserSyncWrite(permit, { tenantId, shopId, userId: operatedBy, permissions });
}
