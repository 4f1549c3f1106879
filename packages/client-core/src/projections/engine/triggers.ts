import type { Database } from '@marwinto/object-store';
import {
  type ProjectionKind,
  projectionKindForSource,
  registerPostCommitHook,
} from '../../database/index.ts';
import { createLogger } from '../../diagnostics/index.ts';
import type { ProjectionEngine } from './engine.ts';

const log = createLogger('projectionWriteHook');

/** Has stock added up after every write that changes it. Returns the function that ends this. */
export function registerInventoryProjectionWriteHook(
  database: Database,
  getService: () => ProjectionEngine,
): () => void {
  return rebuildAfterWrites(database, 'inventory', getService);
}

/** Has balances added up after every write that changes them. Returns the function that ends this. */
export function registerPartnerAccountProjectionWriteHook(
  database: Database,
  getService: () => ProjectionEngine,
): () => void {
  return rebuildAfterWrites(database, 'partnerAccount', getService);
}

function rebuildAfterWrites(
  database: Database,
  kind: ProjectionKind,
  getService: () => ProjectionEngine,
): () => void {
  return registerPostCommitHook(database, (_, committed) => {
    if (!committed.some(({ collection }) => projectionKindForSource(collection.table.name) === kind)) return;
    // The writer doesn't wait for this, because it may itself hold the rebuilds off.
    getService()
      .rebuildPendingTenants()
      .catch((error: unknown) => log.error('pending rebuild failed after a write', error));
  });
}

/** Has a projection brought up to date after every pull. */
export class ProjectionSyncHandler {
  private readonly service: ProjectionEngine;

  constructor(service: ProjectionEngine) {
    this.service = service;
  }

  onDidPullChanges(): Promise<void> {
    return this.service.rebuildPendingTenants();
  }
}
