import { spawnSync } from 'node:child_process';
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
import { findBrowser } from '@marwinto/desktop-host';
import { Database, Storage } from '@marwinto/object-store';
import { measureEach, report, summarise } from '@marwinto/tools/bench';
import { cachedShopFile } from '@marwinto/tools/shop';
import type { Page } from 'playwright-core';
import { desktopSchema } from '../src/worker/storage.ts';
import { createHome, removeHome, startApplication } from './application.ts';
import { BusinessServer } from './business-server.ts';
import { User } from './user.ts';

const ROUNDS = 7;
const OWNER = '13800000001';

const home = createHome();
const data = join(home, 'lanpu');
const server = await BusinessServer.start(join(data, 'local-server'));
const start = () => startApplication(home, '--server', server.address);

// On a busy machine it tells how busy.
const beside = {
  name: 'a browser alone',
  measured: await measureEach(startBrowser, { rounds: ROUNDS, warmUp: 1 }),
};

await (await start()).close();
report(
  'start to the first paint of the login',
  await measureStarts((page) => page.evaluate(findFirstPaint)),
  { maxMs: 1500, beside },
);

await signIn();
await enlargeCatalog();
report('start to the usable home dashboard', await measureStarts(waitForHome), { maxMs: 2000, beside });

const application = await start();
await waitForHome(application.page);
report(
  'the catalogue view over the bridge',
  await measureCalls(application.page, ['account', 'catalog', ''], 20),
  { maxMs: 50 },
);
await measureCounter(application.page);
await application.close();

await server.leave();
report('start to the usable home dashboard offline', await measureStarts(waitForHome), {
  maxMs: 1500,
  beside,
});
await server.close();

const gallery = await startApplication(home, '--gallery');
const measureNotes = async (action: object, rounds: number) =>
  await measureCalls(gallery.page, ['notes', action], rounds);
await measureNotes({ kind: 'read' }, 20);
report('page to worker and back', await measureNotes({ kind: 'read' }, 60), { maxMs: 2 });
report('the same with a row written to the disk', await measureNotes({ kind: 'write', text: '一笔' }, 20));
await gallery.close();
removeHome(home);

/** Draws one empty page and ends. */
function startBrowser(): void {
  const profile = `--user-data-dir=${join(home, 'alone')}`;
  const sandbox = process.getuid?.() === 0 ? ['--no-sandbox'] : [];
  spawnSync(findBrowser() ?? '', ['--headless=new', '--dump-dom', profile, ...sandbox, 'data:text/html,'], {
    stdio: 'ignore',
  });
}

async function measureStarts(findEnd: (page: Page) => Promise<number>, rounds = ROUNDS) {
  const times: number[] = [];
  for (let round = 0; round < rounds; round++) {
    const startedAt = Date.now();
    const { page, close } = await start();
    times.push((await findEnd(page)) - startedAt);
    await close();
  }
  return summarise(times);
}

async function signIn(): Promise<void> {
  const { page, close } = await start();
  await page.getByRole('form', { name: '登录' }).waitFor();
  const user = new User(page);
  await user.askForCode(OWNER);
  await user.enterCode(server.lastCode);
  await waitForHome(page);
  await close();
}

async function waitForHome(page: Page): Promise<number> {
  await page
    .getByRole('region', { name: '首页销售预览' })
    .getByText('今日已开')
    .waitFor({ timeout: 120_000 });
  return Date.now();
}

/** Puts a large business in the place of the one that was pulled. It is the same one, with more goods and trade. */
async function enlargeCatalog(): Promise<void> {
  const [pulled = ''] = globSync('catalog/*/initial/catalog.db', { cwd: data });
  const file = join(data, pulled);
  const small = new DatabaseSync(file);
  const settings = small
    .prepare(`select * from local_storage where key like 'sync.%' or key like 'marwinto.%'`)
    .all();
  const ownIndexes = small.prepare(`select sql from sqlite_master where name like 'idx_desktop_%'`).all();
  small.close();

  const { file: large, tenantId } = cachedShopFile({ skus: 100_000, movements: 1_000_000 });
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

/** From the key to the paint after it has taken effect, as the page itself sees it. */
async function measureCounter(page: Page): Promise<void> {
  const user = new User(page);
  await user.openCounter();
  const search = page.getByLabel('扫码或搜索商品');
  const [code = ''] = await page.locator('section li b').allInnerTexts();

  await page.evaluate(watchPaints);
  for (const keyword of ['niuzaiku', '衬衫', 'lianyiqun', '1024', '外套', 'weiyi']) {
    await search.fill('');
    await page.waitForTimeout(300);
    await search.pressSequentially(keyword, { delay: 120 });
    await page.waitForTimeout(500);
  }
  report('a keystroke in the search to its results', summarise(await page.evaluate(readPaints)), {
    maxMs: 50,
  });

  const sales: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    await user.scan(code);
    if (await page.getByText('· 0 件').isVisible()) await page.keyboard.type('1');
    await user.ask('catalog', '');
    await page.keyboard.press('Control+Enter');
    const startedAt = performance.now();
    await page.keyboard.press('Control+Enter');
    await page.getByText('销售开单已记账并保存').waitFor();
    sales.push(performance.now() - startedAt);
  }
  report('Ctrl Enter to the completed sale', summarise(sales), { maxMs: 100 });
}

declare global {
  var paints: number[];
}

function watchPaints(): void {
  globalThis.paints = [];
  let typedAt = 0;
  document.addEventListener(
    'input',
    () => {
      typedAt = performance.now();
    },
    true,
  );
  new MutationObserver(() => {
    const startedAt = typedAt;
    typedAt = 0;
    if (startedAt === 0) return;
    requestAnimationFrame(() => setTimeout(() => globalThis.paints.push(performance.now() - startedAt)));
  }).observe(document.querySelector('main ul, main ol') ?? document.body, {
    subtree: true,
    childList: true,
    characterData: true,
  });
}

function readPaints(): number[] {
  return globalThis.paints;
}

function findFirstPaint(): Promise<number> {
  return new Promise((resolve) => {
    new PerformanceObserver((list) => {
      const [paint] = list.getEntriesByName('first-contentful-paint');
      if (paint) resolve(performance.timeOrigin + paint.startTime);
    }).observe({ type: 'paint', buffered: true });
  });
}

type Request = readonly [channel: string, ...args: readonly unknown[]];

async function measureCalls(page: Page, request: Request, rounds: number) {
  return summarise(await page.evaluate(timeCalls, { request, rounds }));
}

/** The page's clock is too coarse for one call, so it times them by the dozen. */
async function timeCalls({ request, rounds }: { request: Request; rounds: number }): Promise<number[]> {
  const times: number[] = [];
  for (let round = 0; round < rounds; round++) {
    const start = performance.now();
    for (let call = 0; call < 12; call++) await desktop.request(...request);
    times.push((performance.now() - start) / 12);
  }
  return times;
}
