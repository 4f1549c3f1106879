import { createHash } from 'node:crypto';
import { plantFault } from './planted-faults.ts';

/** The report of one day to the process that has started this one. */
export interface DayReport {
  readonly seed: number;
  readonly failures: readonly string[];
  /** The number of refusals, by the type of the conflict. */
  readonly conflicts: Readonly<Record<string, number>>;
  /** The number of conflicts that the tills have settled, by the way. */
  readonly decisions: Readonly<Record<string, number>>;
  /** The digest of all that has happened. */
  readonly digest: string;
}

const [share = '', fault] = process.argv.slice(2);
const [first = 0, step = 1, end = 0] = share.split(',').map(Number);
// The other days don't matter when one of them has ended the run.
process.on('disconnect', () => process.exit());
if (fault) plantFault(fault);
const { simulate } = await import('./simulate.ts');
for (let seed = first; seed < end; seed += step) {
  const { diary, failures } = await simulate(seed);
  const digest = createHash('sha256').update(diary.lines.join('\n')).digest('hex');
  const report: DayReport = {
    seed,
    failures,
    conflicts: Object.fromEntries(diary.conflicts),
    decisions: Object.fromEntries(diary.decisions),
    digest,
  };
  await new Promise((sent) => process.send?.(report, sent));
}
// Nothing that a day has left behind may keep the process.
process.exit();
