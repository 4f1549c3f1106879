import {
  type Database,
  getLastPulledAt,
  setLastPulledAt,
  setLastPulledSchemaVersion,
} from '@marwinto/object-store';

/** The key under which an older application noted the time of its last pull. */
export const LEGACY_DESKTOP_PULL_KEY = 'desktop.catalog.initialPullTimestamp';

/** Before this version the schema of a pull wasn't noted. */
const OLDEST_ADOPTED_VERSION = 24;

/** Lets a database of an older application go on from its last pull. Answers whether it had one. */
export function adoptLegacyInitialPullTimestamp(
  database: Database,
  migratedFromVersion?: number | null,
): boolean {
  const { storage } = database;
  if (Number(getLastPulledAt(database)) > 0) return false;
  const timestamp = Number(storage.getLocal(LEGACY_DESKTOP_PULL_KEY) ?? 0);
  if (!Number.isFinite(timestamp) || timestamp <= 0) return false;

  const current = storage.schema.version;
  const from = Number(migratedFromVersion ?? 0);
  const isKnown = Number.isFinite(from) && from > 0 && from < current;
  storage.transaction(() => {
    setLastPulledAt(database, timestamp);
    setLastPulledSchemaVersion(
      database,
      isKnown ? from : Math.max(1, Math.min(current - 1, OLDEST_ADOPTED_VERSION)),
    );
    storage.removeLocal(LEGACY_DESKTOP_PULL_KEY);
  });
  return true;
}
