import type { Database, Model } from '@marwinto/object-store';
import { createLogger } from '../diagnostics/index.ts';
import { DatabaseListeners } from './listeners.ts';

/** Follows the committed writes of a database. It runs when the next write may start, so it can write itself. */
export type PostCommitHook = (database: Database, committed: readonly Model[]) => unknown;

const hooks = new DatabaseListeners<PostCommitHook>();
const log = createLogger('dbWriter');

/** Returns the function that removes the hook. */
export function registerPostCommitHook(database: Database, hook: PostCommitHook): () => void {
  return hooks.add(database, hook);
}

/** Never fails, because the write that the hooks follow is stored already. */
export async function runPostCommitHooks(database: Database, committed: readonly Model[]): Promise<void> {
  if (committed.length === 0) return;
  for (const hook of hooks.of(database)) {
    try {
      await hook(database, committed);
    } catch (error) {
      log.error('post-commit hook failed', error);
    }
  }
}
