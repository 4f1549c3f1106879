/*
 * Times the application's starts and its page's calls to the worker, and reports each figure, with
 * a limit for all but the disk write. The sections share one home and must keep their order. The
 * login is timed before anyone signs in, the home dashboard after the catalog has grown, and the
 * offline start once the server has left the network. The gallery comes last, in an application of
 * its own.
 */
import { join } from 'node:path';
import { measureEach, report, summarise } from '@marwinto/tools/bench';
import type { Page } from 'playwright-core';
import { createHome, removeHome, startApplication, startBrowser } from './application.ts';
import { BusinessServer } from './business-server.ts';
import { enlargeCatalog, waitForHome } from './large-business.ts';
import { OWNER } from './open-business.ts';
import { findHome } from './paint-times.ts';
import { User } from './user.ts';

const ROUNDS = 7;

const home = createHome();
const server = await BusinessServer.start(join(home, 'lanpu', 'local-server'));
const start = () => startApplication(home, '--server', server.address);

// Shows how busy the machine is, which the other times depend on.
const beside = {
  name: 'a browser alone',
  measured: await measureEach(() => startBrowser(home), { rounds: ROUNDS, warmUp: 1 }),
};

// Not timed, so that the rounds below leave out what only the first start in an empty home has to
// do.
await (await start()).close();
report(
  'start to the first paint of the login',
  await measureStarts((page) => page.evaluate(findFirstPaint)),
  { maxMs: 1500, beside },
);

const first = await start();
await new User(first.page).signIn(OWNER, server);
await first.close();
await enlargeCatalog(home, { skus: 100_000, movements: 1_000_000 });
const measureHome = () => measureStarts((page) => page.evaluate(findHome));
report('start to the usable home dashboard', await measureHome(), { maxMs: 2000, beside });

const application = await start();
await waitForHome(application.page);
report(
  'the lists of the counter over the bridge',
  await measureCalls(application.page, ['account', 'readCounter'], 20),
  { maxMs: 50 },
);
await application.close();

await server.leave();
report('start to the usable home dashboard offline', await measureHome(), { maxMs: 1500, beside });
await server.close();

const gallery = await startApplication(home, '--gallery');
const measureNotes = async (action: object, rounds: number) =>
  await measureCalls(gallery.page, ['notes', action], rounds);
// Warms up the path; the result is dropped.
await measureNotes({ kind: 'read' }, 20);
report('page to worker and back', await measureNotes({ kind: 'read' }, 60), { maxMs: 2 });
report('the same with a row written to the disk', await measureNotes({ kind: 'write', text: '一笔' }, 20));
await gallery.close();
removeHome(home);

/**
 * Both ends are wall-clock milliseconds, because they come from two processes: `findEnd` has to
 * answer an epoch time, not one counted from the page's load. Closing comes after the measurement
 * and is waited for, so starts never overlap.
 */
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

function findFirstPaint(): Promise<number> {
  return new Promise((resolve) => {
    new PerformanceObserver((list) => {
      const [paint] = list.getEntriesByName('first-contentful-paint');
      // A page whose origin is 5000 and that paints 300 ms later answers 5300; started at 4200,
      // that round took 1100 ms.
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
    // One after the other: a round of 18 ms means 1.5 ms a call.
    for (let call = 0; call < 12; call++) await desktop.request(...request);
    times.push((performance.now() - start) / 12);
  }
  return times;
}
