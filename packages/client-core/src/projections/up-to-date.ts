import { createLogger } from '../diagnostics/index.ts';
import type { ProjectionEngine } from './engine/index.ts';

type Projection = Pick<ProjectionEngine, 'ensureProjectionReadyForTenant'>;

/** What a trade changes: the stock, and what partners owe. */
export interface TradeProjections {
  readonly inventory: Projection;
  readonly accounts: Projection;
}

const log = createLogger('Projections');

/** While they are behind, stock and balances are added up from the ledgers: a failure must not stop anybody's work. */
export async function bringProjectionsUpToDate(
  { inventory, accounts }: Partial<TradeProjections>,
  tenantId: string,
): Promise<void> {
  for (const projection of [inventory, accounts]) {
    try {
      await projection?.ensureProjectionReadyForTenant(tenantId);
    } catch (error) {
      log.error('A projection is behind', { tenantId, error });
    }
  }
}
