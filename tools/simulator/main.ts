import { fork } from 'node:child_process';
import { parseArgs } from 'node:util';
import { simulate } from './simulate.ts';

/*
 * `npm run simulate -- 10000` lives through as many days, `--from 500` beginning with another seed than 1, and
 * `--seed 123` tells all that happens on one of them. `--watch` takes a query
 * and shows what it finds on each till whenever that has changed.
 */
const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: {
    from: { type: 'string', default: '1' },
    seed: { type: 'string' },
    watch: { type: 'string' },
    processes: { type: 'string', default: '4' },
    share: { type: 'string' },
  },
});

interface Report {
  readonly days: number;
  readonly conflicts: Readonly<Record<string, number>>;
  readonly failure?: { readonly seed: number; readonly reason: string };
}

if (values.seed) await tellOneDay(Number(values.seed));
else if (values.share) await liveThroughShare();
else await shareOut(Number(positionals[0] ?? 100));

async function tellOneDay(seed: number): Promise<void> {
  const { diary, failures } = await simulate(seed, values.watch);
  console.log(diary.lines.join('\n'));
  console.log(failures.length > 0 ? `\n${failures.join('\n')}` : '\nEverybody agrees.');
  process.exitCode = failures.length > 0 ? 1 : 0;
}

async function liveThroughShare(): Promise<void> {
  const [first = 0, step = 1, end = 0] = String(values.share).split(',').map(Number);
  for (let seed = first; seed < end; seed += step) {
    const { diary, failures } = await simulate(seed);
    const [reason] = failures;
    const report: Report = {
      days: 1,
      conflicts: Object.fromEntries(diary.conflicts),
      ...(reason !== undefined && { failure: { seed, reason } }),
    };
    process.send?.(report);
  }
}

async function shareOut(count: number): Promise<void> {
  const first = Number(values.from);
  const processes = Math.min(Number(values.processes), count);
  const failures = new Map<string, number[]>();
  const conflicts = new Map<string, number>();
  let days = 0;
  const take = (report: Report) => {
    days += report.days;
    for (const [type, times] of Object.entries(report.conflicts)) {
      conflicts.set(type, (conflicts.get(type) ?? 0) + times);
    }
    const { failure } = report;
    if (failure) {
      const kind = withoutDetails(failure.reason);
      if (!failures.has(kind)) console.log(`Seed ${failure.seed}: ${failure.reason.slice(0, 1500)}\n`);
      failures.set(kind, [...(failures.get(kind) ?? []), failure.seed]);
    }
    if (days % 500 === 0) console.log(`${days} days, ${[...failures.values()].flat().length} failures`);
  };
  await Promise.all(
    Array.from({ length: processes }, (_, index) => {
      const share = `--share=${first + index},${processes},${first + count}`;
      const child = fork(import.meta.filename, [share]);
      child.on('message', (report) => take(report as Report));
      return new Promise<void>((resolve, reject) => {
        child.on('exit', (code) =>
          code === 0 ? resolve() : reject(new Error(`A process ended with ${code}`)),
        );
      });
    }),
  );
  console.log(`${days} days. The server refused: ${JSON.stringify(Object.fromEntries(conflicts))}`);
  const kinds = [...failures].sort(([, left], [, right]) => right.length - left.length);
  for (const [kind, seeds] of kinds)
    console.log(`${seeds.length} days (${seeds.slice(0, 8).join(', ')}): ${kind}`);
  process.exitCode = failures.size > 0 ? 1 : 0;
}

/** The same for all failures of one cause. */
function withoutDetails(reason: string): string {
  return reason
    .slice(0, 300)
    .replace(/^[a-z] /, '')
    .replaceAll(/[0-9a-f]{8}-[0-9a-f-]{27}/g, '…')
    .replaceAll(/[A-Z]+-\d{8}-\d{6}-\w{3}/g, '…')
    .replaceAll(/\d+/g, '0');
}
