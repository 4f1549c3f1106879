import { join } from 'node:path';
import { type Measured, measureEach, report, summarise } from '@marwinto/tools/bench';
import { startChild } from './system/child.ts';
import { openSample, type SampleWindow } from './testing/sample-window.ts';

const windows: SampleWindow[] = [];
const start = await measureEach(
  async () => {
    const opened = await openSample();
    windows.push(opened);
    await opened.host.painted;
  },
  { rounds: 5, warmUp: 1 },
);
report('start to the first paint', start, { maxMs: 1500 });

const [window] = windows;
if (!window) throw new Error('No window has opened');
const child = startChild(join(import.meta.dirname, 'testing', 'echo.ts'), [], import.meta.dirname);
const waiting: ((message: unknown) => void)[] = [];
child.onMessage((message) => waiting.shift()?.(message));
window.host.handle('echo', (message) => {
  const answer = new Promise((resolve) => waiting.push(resolve));
  child.postMessage(Object(message));
  return answer;
});

/** The page's clock is too coarse for one call, so it times them by the dozen. */
async function measureInPage(message: unknown, rounds: number): Promise<Measured> {
  const times = await window?.page.evaluate(`(async () => {
    const message = ${JSON.stringify(message)};
    const times = [];
    for (let round = 0; round < ${rounds}; round++) {
      const start = performance.now();
      for (let call = 0; call < 12; call++) await desktop.request('echo', message);
      times.push((performance.now() - start) / 12);
    }
    return times;
  })()`);
  return summarise(times as number[]);
}

const row = { id: '0f8fad5b-d9cb-469f-a165-70867728950e', name: '圆领短袖 T 恤', price: 12.5, stock: 3 };
await measureInPage(row, 20);
report('page to child process and back', await measureInPage(row, 50), { maxMs: 2 });
report('the same with 1000 rows', await measureInPage({ rows: Array(1000).fill(row) }, 5));

child.kill();
await Promise.all(windows.map(({ end }) => end()));
