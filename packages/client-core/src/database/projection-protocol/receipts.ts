import type { Database } from '@marwinto/object-store';
import { createLogger } from '../../diagnostics/index.ts';
import { DatabaseListeners } from '../listeners.ts';
import type { ProjectionScope } from './invalidations.ts';
import type { ProjectionKind } from './specs.ts';

/** How a committed batch has moved a tenant's projection to its next generation. */
export interface ProjectionReceipt {
  readonly kind: ProjectionKind;
  readonly tenantId: string;
  /** The scopes, each once; none when everything has to be rebuilt. */
  readonly scopes: readonly ProjectionScope[];
  /** Null when the tenant did not have exactly one generation. */
  readonly previousMetaId: string | null;
  readonly previousReady: boolean;
  readonly projectionVersion: number;
  readonly metaId: string;
  readonly fullRebuild: boolean;
}

/** Called at once, before another write can run. */
export type ProjectionReceiptListener = (receipts: readonly ProjectionReceipt[]) => void;

const listeners = new DatabaseListeners<ProjectionReceiptListener>();
const log = createLogger('projectionReceipts');

/** Returns the function that removes the listener. */
export function onProjectionReceipts(database: Database, listener: ProjectionReceiptListener): () => void {
  return listeners.add(database, listener);
}

/** Never fails: a sale that is stored must not look as if it were not. */
export function publishProjectionReceipts(database: Database, receipts: readonly ProjectionReceipt[]): void {
  for (const listener of listeners.of(database)) {
    try {
      listener(receipts);
    } catch (error) {
      log.error('projection receipts were not taken', error);
    }
  }
}
