import type { Database, Model } from '@marwinto/object-store';
import { createLogger } from '../diagnostics/index.ts';

const log = createLogger('HealPreparedModels');

/**
 * Gives the stored values back to every model whose prepared change was not stored, and answers how many there were.
 * Never fails, so that it hides no error of the write that made it necessary.
 */
export function healPreparedModelsFromDisk(database: Database): number {
  const models = [...database.uncommitted];
  for (const model of models) heal(model);
  if (models.length > 0) log.info(`Healed ${models.length} uncommitted cached model(s) from disk`);
  return models.length;
}

function heal(model: Model): void {
  const { collection, id, preparedState } = model;
  const details = { table: collection.table.name, id, preparedState };
  try {
    const isStored = model.revert();
    log.warn(
      isStored
        ? 'Reloaded uncommitted cached model from disk'
        : 'Uncommitted cached model has no persisted row; cleared prepared state only',
      details,
    );
  } catch (error) {
    log.warn('Failed to reload uncommitted cached model from disk', { ...details, error });
  }
}
