/*
 * Replaces the catalog of a till that has already signed in with a generated one of the wanted
 * size, so that a bench meets a big business without pulling it. The signed-in till is closed
 * first, then the settings of its own catalog are carried into the generated file, and the till
 * starts again on the result. The till has to stay closed while its file is swapped.
 */
import { constants, copyFileSync, globSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import {
  createDatabaseLocalStorage,
  DEFAULT_STATISTICS_SQL,
  MOBILE_MODEL_CLASSES,
} from '@marwinto/client-core/database';
import {
  bindProjectionHintStorage,
  InventoryProjectionService,
  PartnerAccountProjectionService,
} from '@marwinto/client-core/projections';
import { Database, Storage } from '@marwinto/object-store';
import { cachedShopFile, type ShopFile, type ShopSize } from '@marwinto/tools/shop';
import type { Page } from 'playwright-core';
import { desktopSchema } from '../src/worker/storage.ts';
import { openBusiness } from './open-business.ts';

export async function waitForHome(page: Page): Promise<number> {
  await page
    .getByRole('region', { name: '首页销售预览' })
    .getByText('今日已开')
    .waitFor({ timeout: 120_000 });
  return Date.now();
}

/** The application over a generated business, at its home screen. */
export async function openLargeBusiness(size: ShopSize) {
  const { home, server, till, end } = await openBusiness();
  await till.close();
  await enlargeCatalog(home, size);
  await till.start();
  await waitForHome(till.page);
  return { page: till.page, server, end };
}

/** Puts a generated business in the place of the pulled one, with the same shop and more goods and trade. */
export async function enlargeCatalog(home: string, size: ShopSize): Promise<void> {
  const data = join(home, 'lanpu');
  // Without a match the path is the folder itself, which SQLite cannot open, so this throws before
  // anything is removed.
  const [pulled = ''] = globSync('catalog/*/initial/catalog.db', { cwd: data });
  const file = join(data, pulled);
  const small = new DatabaseSync(file);
  // Has to be read before the file is removed, because these rows exist nowhere else in the
  // generated catalog's making.
  const settings = small
    .prepare(`select * from local_storage where key like 'sync.%' or key like 'marwinto.%'`)
    .all();
  small.close();
  rmSync(file);
  await writeLargeCatalog(
    file,
    size,
    settings.map(({ key, value }) => [String(key), String(value)]),
  );
}

/** A generated business as the client has it after its first synchronisation. */
export async function writeLargeCatalog(
  file: string,
  size: ShopSize,
  settings: readonly (readonly [key: string, value: string])[],
): Promise<ShopFile> {
  const shop = cachedShopFile(size);
  // Clones the blocks where the file system can and copies them otherwise. Either way the changes
  // below leave the cached file as it was.
  copyFileSync(shop.file, file, constants.COPYFILE_FICLONE);
  const catalog = new DatabaseSync(file);
  for (const sql of ownIndexes()) catalog.exec(sql);
  catalog.exec(`pragma user_version = ${desktopSchema.version}; ${DEFAULT_STATISTICS_SQL}`);
  catalog.close();

  const storage = new Storage({ file, schema: desktopSchema });
  for (const [key, value] of settings) storage.setLocal(key, value);
  const database = new Database(storage, MOBILE_MODEL_CLASSES);
  bindProjectionHintStorage(database, createDatabaseLocalStorage(database));
  // Both builds are awaited before the storage closes, since they work through it.
  await new InventoryProjectionService(database).initialBuildForTenant(shop.tenantId);
  await new PartnerAccountProjectionService(database).initialBuildForTenant(shop.tenantId);
  storage.close();
  return shop;
}

/** The indexes that the desktop's file has beside the shared schema. */
function ownIndexes(): readonly string[] {
  // An empty database in memory is enough, because sqlite_master keeps each index as the statement
  // that creates it, ready to run on the copied file.
  const storage = new Storage({ file: ':memory:', schema: desktopSchema });
  const rows = storage.all<{ sql: string }>(`select sql from sqlite_master where name like 'idx_desktop_%'`);
  storage.close();
  return rows.map(({ sql }) => sql);
}
