import { report, summarise } from '@marwinto/tools/bench';
import { startApplication } from './application.ts';

await (await startApplication()).close();
const starts: number[] = [];
for (let round = 0; round < 7; round++) {
  const startedAt = Date.now();
  const application = await startApplication();
  starts.push((await application.page.evaluate(findFirstPaint)) - startedAt);
  await application.close();
}
report('start to the first paint of the login', summarise(starts), { maxMs: 1500 });

const gallery = await startApplication('--gallery');
const measureCalls = async (action: object, rounds: number) =>
  summarise(await gallery.page.evaluate(timeCalls, { action, rounds }));
await measureCalls({ kind: 'read' }, 20);
report('page to worker and back', await measureCalls({ kind: 'read' }, 60), { maxMs: 2 });
report('the same with a row written to the disk', await measureCalls({ kind: 'write', text: '一笔' }, 20));
await gallery.close();

function findFirstPaint(): Promise<number> {
  return new Promise((resolve) => {
    new PerformanceObserver((list) => {
      const [paint] = list.getEntriesByName('first-contentful-paint');
      if (paint) resolve(performance.timeOrigin + paint.startTime);
    }).observe({ type: 'paint', buffered: true });
  });
}

/** The page's clock is too coarse for one call, so it times them by the dozen. */
async function timeCalls({ action, rounds }: { action: object; rounds: number }): Promise<number[]> {
  const times: number[] = [];
  for (let round = 0; round < rounds; round++) {
    const start = performance.now();
    for (let call = 0; call < 12; call++) await desktop.request('notes', action);
    times.push((performance.now() - start) / 12);
  }
  return times;
}
