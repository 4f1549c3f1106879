import { existsSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { basename, join } from 'node:path';
import { recordSessionDiagnostic } from '@marwinto/client-core/diagnostics';
import { isPushedTable, takeOverSyncNotices, takeOverWaitingRows } from '@marwinto/client-core/sync';
import { takeOverCommandAttempts } from '@marwinto/client-core/trading';
import { replaceFile } from '@marwinto/desktop-host/replace-file';
import {
  type Database,
  hasWaitingRows,
  type ReadLocalEntries,
  type SalvagedFile,
  salvageFile,
} from '@marwinto/object-store';
import {
  DAMAGED_GENERATION_FILE,
  GENERATION_NAME,
  KEPT_FILE,
  PREVIOUS_GENERATION_FILE,
  SAVED_GENERATION_FILE,
} from './messages.ts';
import { desktopSchema, FILE } from './storage.ts';

/** Saves what only the damaged files have that this catalog replaces. They stay as they are. */
export function saveFromDamaged(database: Database, tenantId: string): void {
  if (!existsSync(DAMAGED_GENERATION_FILE)) return;
  try {
    const damaged = readFileSync(DAMAGED_GENERATION_FILE, 'utf8');
    const names = damaged.split('\n');
    const salvaged = joinSalvaged(
      names.map((name) => salvageFile(join('..', basename(name), FILE), desktopSchema)).toReversed(),
    );
    const readDamaged: ReadLocalEntries = (prefix, most) =>
      [...salvaged.local]
        .filter(([key]) => key.startsWith(prefix))
        .toReversed()
        .slice(0, most);
    takeOverCommandAttempts(database, readDamaged);
    takeOverSyncNotices(database, readDamaged);
    takeOverWaitingRows(database, salvaged, { tenantId, id: damaged });
    replaceFile(DAMAGED_GENERATION_FILE, SAVED_GENERATION_FILE);
  } catch (error) {
    // After a failure the till opens all the same, and the next start tries again.
    recordSessionDiagnostic('catalog.salvage_failed', { error });
  }
}

/** Joins the rows of the files, each as the last file has it. A damaged file may also hold a row twice. */
function joinSalvaged(files: readonly SalvagedFile[]): SalvagedFile {
  const waiting = desktopSchema.tables.map(({ name }) => {
    const rows = files.flatMap((file) => file.waiting.get(name) ?? []);
    return [name, [...new Map(rows.map((row) => [row.id, row])).values()]] as const;
  });
  return { waiting: new Map(waiting), local: new Map(files.flatMap(({ local }) => [...local])) };
}

/** Called once the server has what was saved from damaged files. */
export function forgetDamaged(): void {
  rmSync(SAVED_GENERATION_FILE, { force: true });
}

/** Removes replaced catalogs once this one is filled. Those with unsent rows stay, and so do damaged ones. */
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
    const file = join(folder, FILE);
    if (existsSync(join(folder, KEPT_FILE)) || (existsSync(file) && hasWaitingRows(file, isPushedTable)))
      return;
    // The database goes first, so that a removal that was cut off can be finished later.
    rmSync(file, { force: true });
    rmSync(folder, { recursive: true });
  } catch {
    // The folder only takes up room, and the next start tries again.
  }
}
