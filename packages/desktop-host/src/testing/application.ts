import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { startChild } from '../system/child.ts';
import { openSample, sampleSettings } from './sample-window.ts';

/** A whole application: it ends with its window and tells the processes it has started. */
const { host } = await openSample(sampleSettings(process.argv[2]));
// Asked for before there is another: the system begins anew with small numbers at some time.
const [browser] = childrenOf(process.pid);
const child = startChild(join(import.meta.dirname, 'echo.ts'), [], import.meta.dirname);
const worker = childrenOf(process.pid).find((pid) => pid !== browser);
console.log(JSON.stringify({ browser, child: worker }));
await host.closed;
child.kill();

function childrenOf(parent: number): readonly number[] {
  return readdirSync('/proc')
    .map(Number)
    .filter((pid) => pid > 0 && new RegExp(`^PPid:\\s+${parent}$`, 'm').test(statusOf(pid)));
}

function statusOf(pid: number): string {
  try {
    return readFileSync(`/proc/${pid}/status`, 'utf8');
  } catch {
    return '';
  }
}
