import { createHash, randomUUID } from 'node:crypto';
import { chmodSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { writeWhole } from '@marwinto/desktop-host/replace-file';
import {
  type CatalogScope,
  DAMAGED_GENERATION_FILE,
  GENERATION_NAME,
  KEPT_FILE,
  PREVIOUS_GENERATION_FILE,
  SAVED_GENERATION_FILE,
} from '../../worker/messages.ts';

/** Part of the name of every catalog's folder: another number would leave all of them behind. */
const ORIGINAL_CATALOG_NAMESPACE = 24;

/** Whose catalog it is. */
export type CatalogIdentity = Pick<CatalogScope, 'tenantId' | 'userId' | 'shopId'>;

/** The folder of everything that this device keeps for one user in one shop. */
export function openCatalogDirectory(
  directory: string,
  { tenantId, userId, shopId }: CatalogIdentity,
): string {
  const identity = JSON.stringify([tenantId, userId, shopId, ORIGINAL_CATALOG_NAMESPACE]);
  const key = createHash('sha256').update(identity).digest('hex');
  const catalogs = join(directory, 'catalog');
  mkdirSync(join(catalogs, key), { recursive: true, mode: 0o700 });
  closeToOthers(catalogs);
  return join(catalogs, key);
}

/** Lets only this user into the folder, which holds the shop's books. The folder around it may be open to anybody. */
function closeToOthers(folder: string): void {
  try {
    chmodSync(folder, 0o700);
  } catch {
    // A drive that can't keep others out doesn't keep the shop from selling.
  }
}

/** The folder of the database that is in use now. */
export function currentGeneration(catalog: string): string {
  const marker = readMarker(join(catalog, 'generation'));
  if (!GENERATION_NAME.test(marker)) throw new Error('目录版本标记损坏');
  return join(catalog, marker);
}

/** Puts an empty folder in the place of the current one, which stays on the disk and is named to its successor. */
export function startGeneration(catalog: string, { isDamaged = false } = {}): string {
  const id = randomUUID();
  const previous = basename(currentGeneration(catalog));
  const damaged = [DAMAGED_GENERATION_FILE, SAVED_GENERATION_FILE].flatMap((name) => {
    const file = join(catalog, previous, name);
    return existsSync(file) ? [readFileSync(file, 'utf8')] : [];
  });
  mkdirSync(join(catalog, id));
  if (isDamaged) {
    damaged.unshift(previous);
    writeFileSync(join(catalog, previous, KEPT_FILE), '');
  } else {
    writeWhole(join(catalog, id, PREVIOUS_GENERATION_FILE), previous);
  }
  if (damaged.length > 0) writeWhole(join(catalog, id, DAMAGED_GENERATION_FILE), damaged.join('\n'));
  writeWhole(join(catalog, 'generation'), id);
  return join(catalog, id);
}

function readMarker(file: string): string {
  try {
    return readFileSync(file, 'utf8');
  } catch (error) {
    if (error instanceof Error && 'code' in error && error.code === 'ENOENT') return 'initial';
    throw error;
  }
}
