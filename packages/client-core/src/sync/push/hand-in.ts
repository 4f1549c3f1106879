import { type ChangeSet, collectLocalChanges, markChangesAsSynced } from '@marwinto/object-store';
import type { SyncConflict } from '@marwinto/shared/sync';
import { countChanges } from '../helpers/index.ts';
import { getWireSchemaVersion, type SyncEngine } from '../manager/engine.ts';
import {
  buildPushHardFailureError,
  convergeIdempotentReplays,
  normalizePushOutcome,
} from '../push-outcome/index.ts';
import { groupRowsByBills } from './bills.ts';
import { preparePush, withoutRows } from './prepare.ts';

/** What is refused only shows what else can't go without it. */
const MOST_ATTEMPTS = 10;

/**
 * Sends what the server still takes from somebody who has lost the shop. What it refuses waits here until she is let in
 * again: to give it up would leave nobody who could enter it anew.
 */
export async function handInLocalChanges(engine: SyncEngine): Promise<void> {
  const { database, syncApiClient, options } = engine;
  let waiting = withoutDeletions(collectLocalChanges(database));
  for (let attempt = 0; attempt < MOST_ATTEMPTS; attempt++) {
    const { requestChanges, changes } = preparePush(waiting);
    if (countChanges(requestChanges).total === 0) return;
    const request = { changes: requestChanges, schemaVersion: getWireSchemaVersion(engine) };
    const response = await syncApiClient.push(request);
    const outcome = normalizePushOutcome(response, requestChanges);
    if (outcome.conflicts.length === 0) {
      if (response.success === false) throw buildPushHardFailureError(outcome, response.errorDetails);
      const replays = response.idempotentReplays ?? [];
      const { conflictResolver } = options;
      const left = await convergeIdempotentReplays(database, replays, requestChanges, conflictResolver);
      await database.write(() => markChangesAsSynced(database, changes, left), 'sync-mark-handed-in');
      return;
    }
    const refused = new Set(outcome.conflicts.map(recordIdOf));
    const held = groupRowsByBills(changes).filter((rows) => rows.some(({ row }) => refused.has(row.id)));
    waiting = withoutRows(changes, new Set(held.flat().map(({ row }) => row)));
  }
}

function recordIdOf(conflict: SyncConflict): string {
  return 'recordId' in conflict ? conflict.recordId : conflict.localId;
}

/** Nobody who has lost the shop may delete anything there. */
function withoutDeletions(changes: ChangeSet): ChangeSet {
  return Object.fromEntries(
    Object.entries(changes).map(([table, { created, updated }]) => [
      table,
      { created, updated, deleted: [] },
    ]),
  );
}
