/*
 * Gives the caller a private database to change at will, by copying the cached file of that size
 * into a new temporary folder. The cached original stays as it was and can serve the next call.
 */
import { constants, copyFileSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { MOBILE_MODEL_CLASSES, schema } from '@marwinto/client-core/database';
import { Database, Storage } from '@marwinto/object-store';
import type { ShopIdentity, ShopSize } from './business.ts';
import { cachedShopFile } from './cache.ts';

export interface OpenShop extends ShopIdentity {
  readonly database: Database;
  readonly file: string;
  readonly close: () => void;
}

/** A copy of a business to read and write. It is gone after `close`. */
export function openShop(size: ShopSize): OpenShop {
  const { file: original, ...shop } = cachedShopFile(size);
  const folder = mkdtempSync(join(tmpdir(), 'shop-'));
  const file = join(folder, 'catalog.db');
  // Where the file system can share blocks between files, the copy is nearly free; elsewhere this
  // falls back to a plain copy.
  copyFileSync(original, file, constants.COPYFILE_FICLONE);
  const storage = new Storage({ file, schema });
  return {
    ...shop,
    file,
    database: new Database(storage, MOBILE_MODEL_CLASSES),
    close: () => {
      // The storage goes first, since some systems refuse to delete a file that is still open.
      storage.close();
      rmSync(folder, { recursive: true });
    },
  };
}
