import { constants, copyFileSync, globSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { report, summarise } from '@marwinto/tools/bench';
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

await (await start()).close();
report(
  'start to the first paint of the login',
  await measureStarts((page) => page.evaluate(findFirstPaint)),
  { maxMs: 1500 },
);

await signIn();
enlargeCatalog();
// What is worked out once for a catalogue isn't there yet.
console.log(await measureStarts(waitForHome, 1));
report('start to the usable home dashboard', await measureStarts(waitForHome), { maxMs: 2000 });

const application = await start();
await waitForHome(application.page);
const measureCalls = async (channel: string, args: readonly unknown[], rounds: number) =>
  summarise(await application.page.evaluate(timeCalls, { channel, args, rounds }));
report('the catalogue view over the bridge', await measureCalls('account', ['catalog', ''], 30), { maxMs: 50 });
await application.close();

await server.leave();
report('start to the usable home dashboard offline', await measureStarts(waitForHome), { maxMs: 1500 });
await server.close();
removeHome(home);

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
  await page.getByRole('region', { name: '首页销售预览' }).getByText('今日已开').waitFor({ timeout: 120_000 });
  return Date.now();
}

/** Puts a large business in the place of the one that was pulled. It is the same one, with more goods and trade. */
function enlargeCatalog(): void {
  const [pulled = ''] = globSync('catalog/*/initial/catalog.db', { cwd: data });
  const file = join(data, pulled);
  const small = new DatabaseSync(file);
  const settings = small
    .prepare(`select * from local_storage where key like 'sync.%' or key like 'marwinto.%'`)
    .all();
  const ownIndexes = small.prepare(`select sql from sqlite_master where name like 'idx_desktop_%'`).all();
  small.close();

  const { file: large } = cachedShopFile({ skus: 100_000, movements: 1_000_000 });
  rmSync(file);
  copyFileSync(large, file, constants.COPYFILE_FICLONE);
  using catalog = new DatabaseSync(file);
  for (const { sql } of ownIndexes) catalog.exec(String(sql));
  const insert = catalog.prepare('insert into local_storage (key, value) values (?, ?)');
  for (const { key, value } of settings) insert.run(String(key), String(value));
  catalog.exec(`pragma user_version = ${desktopSchema.version}`);
}

function findFirstPaint(): Promise<number> {
  return new Promise((resolve) => {
    new PerformanceObserver((list) => {
      const [paint] = list.getEntriesByName('first-contentful-paint');
      if (paint) resolve(performance.timeOrigin + paint.startTime);
    }).observe({ type: 'paint', buffered: true });
  });
}

interface Calls {
  readonly channel: string;
  readonly args: readonly unknown[];
  readonly rounds: number;
}

/** The page's clock is too coarse for one call, so it times them by the dozen. */
async function timeCalls({ channel, args, rounds }: Calls): Promise<number[]> {
  const times: number[] = [];
  for (let round = 0; round < rounds; round++) {
    const start = performance.now();
    for (let call = 0; call < 12; call++) await desktop.request(channel, ...args);
    times.push((performance.now() - start) / 12);
  }
  return times;
}
