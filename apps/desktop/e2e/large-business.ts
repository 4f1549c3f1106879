import { constants, copyFileSync, globSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { createDatabaseLocalStorage, MOBILE_MODEL_CLASSES } from '@marwinto/client-core/database';
import { DEFAULT_STATISTICS_SQL } from '@marwinto/client-core/database/schema';
import {
  bindProjectionHintStorage,
  InventoryProjectionService,
  PartnerAccountProjectionService,
} from '@marwinto/client-core/projections';
import { Database, Storage } from '@marwinto/object-store';
import { cachedShopFile } from '@marwinto/tools/shop';
import type { Page } from 'playwright-core';
import { desktopSchema } from '../src/worker/storage.ts';
import type { RunningApplication } from './application.ts';
import type { BusinessServer } from './business-server.ts';
import { User } from './user.ts';

const OWNER = '13800000001';

/** Signs the owner in, which pulls the demo business, and closes the window. */
export async function signIn({ page, close }: RunningApplication, server: BusinessServer): Promise<void> {
  await page.getByRole('form', { name: '登录' }).waitFor();
  const user = new User(page);
  await user.askForCode(OWNER);
  await user.enterCode(server.lastCode);
  await waitForHome(page);
  await close();
}

export async function waitForHome(page: Page): Promise<number> {
  await page
    .getByRole('region', { name: '首页销售预览' })
    .getByText('今日已开')
    .waitFor({ timeout: 120_000 });
  return Date.now();
}

/** Puts a generated business in the place of the one that was pulled. It is the same one, with more goods and trade. */
export async function enlargeCatalog(
  home: string,
  size: Parameters<typeof cachedShopFile>[0],
): Promise<void> {
  const data = join(home, 'lanpu');
  const [pulled = ''] = globSync('catalog/*/initial/catalog.db', { cwd: data });
  const file = join(data, pulled);
  const small = new DatabaseSync(file);
  const settings = small
    .prepare(`select * from local_storage where key like 'sync.%' or key like 'marwinto.%'`)
    .all();
  const ownIndexes = small.prepare(`select sql from sqlite_master where name like 'idx_desktop_%'`).all();
  small.close();

  const { file: large, tenantId } = cachedShopFile(size);
  rmSync(file);
  copyFileSync(large, file, constants.COPYFILE_FICLONE);
  const catalog = new DatabaseSync(file);
  for (const { sql } of ownIndexes) catalog.exec(String(sql));
  const insert = catalog.prepare('insert into local_storage (key, value) values (?, ?)');
  for (const { key, value } of settings) insert.run(String(key), String(value));
  catalog.exec(`pragma user_version = ${desktopSchema.version}; ${DEFAULT_STATISTICS_SQL}`);
  catalog.close();
  await addUpBalances(file, tenantId);
}

/** What the client does at the end of its first synchronisation. */
async function addUpBalances(file: string, tenantId: string): Promise<void> {
  const storage = new Storage({ file, schema: desktopSchema });
  const database = new Database(storage, MOBILE_MODEL_CLASSES);
  bindProjectionHintStorage(database, createDatabaseLocalStorage(database));
  await new InventoryProjectionService(database).initialBuildForTenant(tenantId);
  await new PartnerAccountProjectionService(database).initialBuildForTenant(tenantId);
  storage.close();
}
