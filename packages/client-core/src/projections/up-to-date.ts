import { createLogger } from '../diagnostics/index.ts';
import type { ProjectionEngine } from './engine/index.ts';

type Projection = Pick<ProjectionEngine, 'ensureProjectionReadyForTenant'>;

/** The projections that a trade changes: the stock, and the balances of partners. */
export interface TradeProjections {
  readonly inventory: Projection;
  readonly accounts: Projection;
}

const log = createLogger('Projections');

/** A failure is only logged: while the projections are behind, stock and balances are added up from the ledgers. */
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
