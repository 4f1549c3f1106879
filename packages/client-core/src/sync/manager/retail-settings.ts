import type { SyncChangeSet, SyncPullResponse, SyncRecord } from '@marwinto/shared/sync';
import { confirmRetailPoints, confirmRetailSettlement } from '../../trading/index.ts';
import { collectAffectedTenantIds, readLocalTenantIds } from '../helpers/index.ts';
import { type SyncEngine, tenantIdOf } from './engine.ts';

type Engine = Pick<SyncEngine, 'database' | 'options'>;

/** How a tenant settles and gives points, as the last page of a pull says. */
export type PulledRetailSettings = Pick<SyncPullResponse, 'retailSettlement' | 'retailPoints'>;

export async function applyRetailSettings(
  engine: Engine,
  { retailSettlement, retailPoints }: PulledRetailSettings,
  changes: SyncChangeSet,
): Promise<void> {
  const { database, options } = engine;
  const tenantId = retailSettlement || retailPoints ? resolveRetailTenantId(engine, changes) : undefined;
  if (!tenantId) return;
  if (retailSettlement && confirmRetailSettlement(database, tenantId, retailSettlement)) {
    await options.onRetailSettlementConfirmed?.(retailSettlement, tenantId);
  }
  if (retailPoints && confirmRetailPoints(database, tenantId, retailPoints)) {
    await options.onRetailPointsConfirmed?.(retailPoints as SyncRecord, tenantId);
  }
}

/** The settings don't say whose they are. Of several tenants none is guessed. */
export function resolveRetailTenantId(engine: Engine, changes: SyncChangeSet): string | undefined {
  return (
    tenantIdOf(engine) ??
    onlyOne(collectAffectedTenantIds(changes)) ??
    onlyOne(readLocalTenantIds(engine.database))
  );
}

function onlyOne(ids: readonly string[]): string | undefined {
  return ids.length === 1 ? ids[0] : undefined;
}
