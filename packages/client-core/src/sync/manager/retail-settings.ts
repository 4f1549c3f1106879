import type { SyncPullResponse } from '@marwinto/shared/sync';
import { confirmRetailPoints, confirmRetailSettlement } from '../../tenant-settings/index.ts';
import type { SyncEngine } from './engine.ts';

/** How a tenant settles and gives points, as the last page of a pull says. */
export type PulledRetailSettings = Pick<SyncPullResponse, 'retailSettlement' | 'retailPoints'>;

export async function applyRetailSettings(
  { database, options }: Pick<SyncEngine, 'database' | 'options'>,
  { retailSettlement, retailPoints }: PulledRetailSettings,
): Promise<void> {
  const { tenantId, onRetailSettlementConfirmed, onRetailPointsConfirmed } = options;
  if (retailSettlement && confirmRetailSettlement(database, tenantId, retailSettlement)) {
    await onRetailSettlementConfirmed?.(retailSettlement, tenantId);
  }
  if (retailPoints && confirmRetailPoints(database, tenantId, retailPoints)) {
    await onRetailPointsConfirmed?.(retailPoints, tenantId);
  }
}
