import type { CatalogScope } from '@marwinto/shared/bridge';
import type { TradeProjections } from '../../projections/index.ts';
import type { MoneyUser } from '../money-access.ts';
import type { MoneyFlowService } from '../money-flow-service.ts';

/** The services that the commands of the finance desk use. */
export interface FinanceRuntime extends Pick<TradeProjections, 'accounts'> {
  readonly money: MoneyFlowService;
}

export type FinanceScope = Pick<CatalogScope, 'tenantId' | 'shopId' | 'userId' | 'permissions'>;

export const VOID_REASON = '桌面端作废';

export function userOf({ tenantId, shopId, userId: operatedBy, permissions }: FinanceScope): MoneyUser {
  return { tenantId, shopId, operatedBy, permissions };
}

export function isPositiveAmount(amount: unknown): amount is number {
  return typeof amount === 'number' && Number.isFinite(amount) && amount > 0;
}

/** Undefined for a text that is missing or blank. */
export function trimmed(text: string | null | undefined): string | undefined {
  return text?.trim() || undefined;
}
