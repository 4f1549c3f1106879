import type { CatalogScope } from '@marwinto/shared/bridge';
import { createLogger } from '../../diagnostics/index.ts';
import type { PartnerAccountProjectionService } from '../../projections/index.ts';
import type { MoneyUser } from '../money-access.ts';
import type { MoneyFlowService } from '../money-flow-service.ts';

/** What the commands of the finance desk need of the running client. */
export interface FinanceRuntime {
  readonly money: MoneyFlowService;
  readonly accounts: Pick<PartnerAccountProjectionService, 'ensureProjectionReadyForTenant'>;
}

export type FinanceScope = Pick<CatalogScope, 'tenantId' | 'shopId' | 'userId' | 'permissions'>;

export const VOID_REASON = '桌面端作废';

const logger = createLogger('FinanceCommands');

export function userOf({ tenantId, shopId, userId: operatedBy, permissions }: FinanceScope): MoneyUser {
  return { tenantId, shopId, operatedBy, permissions };
}

/** The money has moved, so this must not fail the command. Until the balances are ready, the flows are added up. */
export async function refreshBalances(
  { accounts }: FinanceRuntime,
  { tenantId }: FinanceScope,
): Promise<void> {
  try {
    await accounts.ensureProjectionReadyForTenant(tenantId);
  } catch (error) {
    logger.warn('Partner balances could not be brought up to date', { error });
  }
}

export function isPositiveAmount(amount: unknown): amount is number {
  return typeof amount === 'number' && Number.isFinite(amount) && amount > 0;
}

/** Nothing in place of blanks. */
export function trimmed(text: string | null | undefined): string | undefined {
  return text?.trim() || undefined;
}
