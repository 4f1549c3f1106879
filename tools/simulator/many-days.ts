import { fork } from 'node:child_process';
import { fileURLToPath } from 'node:url';
import type { DayReport } from './share-of-days.ts';

export interface ManyDays {
  readonly from: number;
  readonly count: number;
  readonly processes: number;
  /** The name of a planted fault. */
  readonly fault?: string | undefined;
}

type TakeReport = (report: DayReport) => void;

const SCRIPT = fileURLToPath(new URL('share-of-days.ts', import.meta.url));
/** The limit for a day, many times what it takes on a busy machine. */
const LONGEST_DAY_MS = 90_000;

/** Lives through days of one seed after the other, shared out among processes. */
export async function liveThroughDays(
  { from, count, processes, fault }: ManyDays,
  take: TakeReport,
): Promise<void> {
  const end = from + count;
  const shares = Array.from({ length: Math.min(processes, count) }, (_, index) => from + index);
  await Promise.all(shares.map((first) => liveThroughShare({ first, step: processes, end, fault }, take)));
}

function liveThroughShare(
  {
    first,
    step,
    end,
    fault,
  }: { readonly first: number; readonly step: number; readonly end: number } & Pick<ManyDays, 'fault'>,
  take: TakeReport,
): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = fork(SCRIPT, [[first, step, end].join(), ...(fault ? [fault] : [])]);
    let seed = first;
    const giveUp = () => {
      child.kill('SIGKILL');
      reject(new Error(`The day of seed ${seed} does not end`));
    };
    let timer = setTimeout(giveUp, LONGEST_DAY_MS);
    child.on('message', (report: DayReport) => {
      clearTimeout(timer);
      timer = setTimeout(giveUp, LONGEST_DAY_MS);
      seed = report.seed + step;
      take(report);
    });
    child.on('error', reject);
    child.on('exit', (code) => {
      clearTimeout(timer);
      if (code === 0) resolve();
      else reject(new Error(`The process that lived through seed ${seed} has ended with ${code}`));
    });
  });
}
