import { join } from 'node:path';
import { report, summarise } from '@marwinto/tools/bench';
import { createHome, removeHome, startApplication, startBrowser } from './application.ts';
import { BusinessServer } from './business-server.ts';
import { enlargeCatalog, waitForHome } from './large-business.ts';
import { OWNER } from './open-business.ts';
import { findGoods, findHome, timeKey, timeScan } from './paint-times.ts';
import { slowDownChildren } from './slow-computer.ts';
import { User } from './user.ts';

/** Measures what a cashier waits for on a computer four times slower than this one, as many shops have it. */

const TIMES_SLOWER = 4;
const SERVER_DELAY_MS = 100;
const ROUNDS = 7;
/** Somebody looks at the home screen for as long before he sells. */
const PAUSE_MS = 3000;
const BILL = 'section[aria-label="本单"]';
const FOOT = 'section[aria-label="结算"]';

const home = createHome();
const server = await BusinessServer.start(join(home, 'lanpu', 'local-server'));
const start = () => startApplication(home, '--server', server.address);
const first = await start();
await new User(first.page).signIn(OWNER, server);
await first.close();
await enlargeCatalog(home, { skus: 20_000, movements: 200_000 });
const second = await start();
await waitForHome(second.page);
const goods = await second.page.evaluate(findGoods, 'single');
await second.close();
server.delayAnswers(SERVER_DELAY_MS);

if (slowDownChildren(TIMES_SLOWER)) await measureMornings();
else console.log('Left out: it takes root, and a Linux with the first version of control groups.');
await server.close();
removeHome(home);

/** Limited by what the browser alone takes in the same minutes, because a busy machine holds up both. */
async function measureMornings(): Promise<void> {
  const alone: number[] = [];
  const homes: number[] = [];
  const openings: number[] = [];
  const scans: number[] = [];
  const sales: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    const begunAt = Date.now();
    startBrowser(home);
    const startedAt = Date.now();
    alone.push(startedAt - begunAt);
    const { page, close } = await start();
    homes.push((await page.evaluate(findHome)) - startedAt);
    await page.waitForTimeout(PAUSE_MS);
    openings.push(await timeKey(page, 'Control+1', 'main li', '零售'));
    for (const each of goods.slice(round * 2, round * 2 + 2)) scans.push(await timeScan(page, each, BILL));
    // A sale waits for its prices. Answers come in the order of the questions, so after this one the prices are there.
    await new User(page).ask('catalog', '');
    await page.keyboard.press('Control+Enter');
    sales.push(await timeKey(page, 'Control+Enter', FOOT, '开始下一单'));
    await close();
  }
  const beside = { name: 'the browser alone', measured: summarise(alone) };
  report('start to the usable home dashboard', summarise(homes), { beside, maxRatio: 2.5 });
  report('first opening of the counter', summarise(openings), { beside, maxRatio: 1 });
  report('the end of a scan to the line', summarise(scans), { beside, maxRatio: 0.2 });
  report('Ctrl Enter to the completed sale', summarise(sales), { beside, maxRatio: 0.3 });
}
