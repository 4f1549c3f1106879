import { fork } from 'node:child_process';
import { fileURLToPath } from 'node:url';
import type { DayReport } from './share-of-days.ts';

export interface ManyDays {
  readonly from: number;
  readonly count: number;
  readonly processes: number;
}

/** Lives through days of one seed after the other, shared out among processes. */
export async function liveThroughDays(
  { from, count, processes }: ManyDays,
  take: (report: DayReport) => void,
): Promise<void> {
  const script = fileURLToPath(new URL('share-of-days.ts', import.meta.url));
  const share = (index: number) =>
    new Promise<void>((resolve, reject) => {
      const child = fork(script, [from + index, processes, from + count].map(String));
      child.on('message', (report) => take(report as DayReport));
      child.on('error', reject);
      child.on('exit', (code) => {
        if (code === 0) resolve();
        else reject(new Error(`A process ended with ${code}`));
      });
    });
  await Promise.all(Array.from({ length: Math.min(processes, count) }, (_, index) => share(index)));
}
