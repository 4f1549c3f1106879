import { type Database, eq, or } from '@marwinto/object-store';
import { Draft } from '../../database/index.ts';
import { createLogger } from '../../diagnostics/index.ts';
import { commitPreparedMutationBatch, runSyncMutationWrite } from '../mutation-plan/index.ts';

export const LINKED_SETTLEMENT_INTENT_DRAFT_TYPE = 'linked_settlement_intent';

const log = createLogger('LegacyConflictDraftDrain');

/** Removes the drafts in which earlier versions kept conflicts, and returns how many there were. */
export async function drainLegacyConflictDrafts(database: Database): Promise<number> {
  const obsolete = or(eq('type', LINKED_SETTLEMENT_INTENT_DRAFT_TYPE), eq('conflict_status', 'pending'));
  const drafts = database.collection(Draft).query(obsolete).models();
  if (drafts.length === 0) return 0;
  await runSyncMutationWrite(database, () =>
    commitPreparedMutationBatch(
      database,
      drafts.map((draft) => draft.prepareDestroyPermanently()),
    ),
  );
  log.warn('Cleared obsolete legacy conflict drafts without touching business tables', {
    count: drafts.length,
  });
  return drafts.length;
}
