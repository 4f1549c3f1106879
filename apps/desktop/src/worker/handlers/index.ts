import { acknowledgeRetailPendingWithAttempt } from '@marwinto/client-core/pending-recovery';
import { acknowledgeSyncNotices } from '@marwinto/client-core/sync';
import { createAnalyticsHandlers } from './analytics.ts';
import { createDocumentHandlers } from './documents.ts';
import type { CatalogHandlers, HandlerDeps } from './family.ts';
import { createFinanceHandlers } from './finance.ts';
import { createInventoryHandlers } from './inventory.ts';
import { createLongReads } from './long-reads.ts';
import { createMasterDataHandlers } from './master-data.ts';
import { createSalesHandlers } from './sales.ts';

export { type CatalogHandlers, createLongReads, type HandlerDeps };

/** An action that is missing here doesn't compile. Those of the till itself are answered by the session. */
export type SessionHandlers = Pick<
  CatalogHandlers,
  'sync' | 'upload' | 'handIn' | 'readTill' | 'recoverRetailPending'
>;

export function createHandlers(deps: HandlerDeps): Omit<CatalogHandlers, keyof SessionHandlers> {
  const { database, runtime } = deps;
  return {
    ...createSalesHandlers(deps),
    ...createMasterDataHandlers(deps),
    ...createInventoryHandlers(deps),
    ...createFinanceHandlers(deps),
    ...createDocumentHandlers(deps),
    ...createAnalyticsHandlers(deps),
    ...createLongReads(deps),
    acknowledgeRetailPending: async (scope, operationId) =>
      (await acknowledgeRetailPendingWithAttempt(database, runtime.onlineTrade, scope, operationId)) ?? null,
    acknowledgeSyncNotices: (scope, { ids }) => acknowledgeSyncNotices(database, scope, ids),
  };
}
