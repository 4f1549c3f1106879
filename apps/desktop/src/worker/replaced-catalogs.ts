import { existsSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { basename, join } from 'node:path';
import { recordSessionDiagnostic } from '@marwinto/client-core/diagnostics';
import { takeOverSyncNotices, takeOverWaitingRows } from '@marwinto/client-core/sync';
import { takeOverCommandAttempts } from '@marwinto/client-core/trading';
import { type Database, hasWaitingRows, type ReadLocalEntries, salvageFile } from '@marwinto/object-store';
import { DAMAGED_GENERATION_FILE, GENERATION_NAME, KEPT_FILE, PREVIOUS_GENERATION_FILE } from './messages.ts';
import { desktopSchema, FILE } from './storage.ts';

/** Takes over what only the damaged file has that this catalog replaces. The file itself stays as it is. */
export function saveFromDamaged(database: Database, tenantId: string): void {
  if (!existsSync(DAMAGED_GENERATION_FILE)) return;
  try {
    const damaged = basename(readFileSync(DAMAGED_GENERATION_FILE, 'utf8'));
    const salvaged = salvageFile(join('..', damaged, FILE), desktopSchema);
    const readDamaged: ReadLocalEntries = (prefix, most) =>
      [...salvaged.local]
        .filter(([key]) => key.startsWith(prefix))
        .toReversed()
        .slice(0, most);
    takeOverCommandAttempts(database, readDamaged);
    takeOverSyncNotices(database, readDamaged);
    takeOverWaitingRows(database, salvaged, tenantId);
    rmSync(DAMAGED_GENERATION_FILE);
  } catch (error) {
    // The till opens all the same, and the next start tries again.
    recordSessionDiagnostic('catalog.salvage_failed', { error });
  }
}

/** Once this catalog is filled. One that has something of its own stays, and so does a damaged one. */
export function removeReplacedCatalogs(): void {
  const current = basename(process.cwd());
  const isUnfinished = existsSync(PREVIOUS_GENERATION_FILE) || existsSync(DAMAGED_GENERATION_FILE);
  if (isUnfinished || !GENERATION_NAME.test(current)) return;
  for (const name of readdirSync('..')) {
    if (name !== current && GENERATION_NAME.test(name)) removeIfReplaced(join('..', name));
  }
}

function removeIfReplaced(folder: string): void {
  try {
    if (existsSync(join(folder, KEPT_FILE)) || hasWaitingRows(join(folder, FILE))) return;
    rmSync(folder, { recursive: true });
  } catch {
    // It only takes up room, and the next start tries again.
  }
}
