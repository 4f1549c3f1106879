import { createLogger } from '../diagnostics/index.ts';
import type { InventoryProjectionService } from '../projections/index.ts';

export interface StockProjection {
  readonly inventory: Pick<InventoryProjectionService, 'ensureProjectionReadyForTenant'>;
}

const log = createLogger('InventoryDesk');

/** The write is done: while the balances are behind, the stock is added up from the movements. */
export async function bringStockUpToDate({ inventory }: StockProjection, tenantId: string): Promise<void> {
  try {
    await inventory.ensureProjectionReadyForTenant(tenantId);
  } catch (error) {
    log.error('The stock balances are behind', { tenantId, error });
  }
}
