import { ensurePlannerStats } from '../../database/index.ts';
import { createLogger, measureSessionDiagnostic } from '../../diagnostics/index.ts';
import type { DidPullContext, SyncEngine } from './engine.ts';

const log = createLogger('SyncManager');

export async function notifyWillApplyRemoteChanges(
  { handlers }: Pick<SyncEngine, 'handlers'>,
  remoteChangeCount: number,
): Promise<void> {
  log.info(`[PULL] Applying ${remoteChangeCount} remote changes...`);
  for (const handler of handlers.values()) await handler.onWillApplyRemoteChanges?.(remoteChangeCount);
}

/** A handler's failure is only logged, and its work left to the next pull: the rows themselves are stored. */
export async function runDidPullHandlers(
  { database, handlers }: Pick<SyncEngine, 'database' | 'handlers'>,
  context: DidPullContext,
): Promise<void> {
  for (const [handlerName, handler] of handlers) {
    if (!handler.onDidPullChanges) continue;
    try {
      await measureSessionDiagnostic('sync.handler', { handlerName }, () =>
        handler.onDidPullChanges?.(context),
      );
    } catch (error) {
      log.error('[PULL] onDidPullChanges handler failed', error);
    }
  }
  if (context.isInitialPull) await ensurePlannerStats(database, { reason: 'initial-pull-finalize' });
}
