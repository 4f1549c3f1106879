import { fork } from 'node:child_process';
import { existsSync, mkdirSync, readdirSync, readFileSync, rmdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

const GROUPS = '/sys/fs/cgroup/cpu';
/** So short that a slowed program never seems to stand still. */
const PERIOD_US = 4000;
const LOOK_MS = 20;

/**
 * From now on what this process starts runs as on a computer so many times slower: each thread gets that share of a core.
 * What runs in this process, such as the business server, keeps its speed. Answers false where the system can't do it,
 * which takes root on a Linux with the first version of control groups.
 */
export function slowDownChildren(times: number): boolean {
  const group = join(GROUPS, `slow-${process.pid}`);
  ifThere(() => mkdirSync(group));
  if (!existsSync(join(group, 'cpu.cfs_quota_us'))) return false;
  const keeper = fork(import.meta.filename, [group, String(process.pid), String(PERIOD_US / times)]);
  keeper.unref();
  keeper.channel?.unref();
  return true;
}

/** Gives each new thread a group of its own, until the process that asked for it has ended. */
function keepSlow(group: string, parent: string, quota: string): void {
  let known = new Set<string>();
  setInterval(() => {
    const threads = new Set(childrenOf(parent).flatMap(threadsBelow));
    for (const thread of threads) {
      if (known.has(thread)) continue;
      const own = join(group, thread);
      mkdirSync(own);
      writeFileSync(join(own, 'cpu.cfs_period_us'), String(PERIOD_US));
      writeFileSync(join(own, 'cpu.cfs_quota_us'), quota);
      ifThere(() => writeFileSync(join(own, 'tasks'), thread));
    }
    for (const thread of known) if (!threads.has(thread)) ifThere(() => rmdirSync(join(group, thread)));
    known = threads;
  }, LOOK_MS);
  process.once('disconnect', () => {
    for (const thread of known) {
      ifThere(() => writeFileSync(join(GROUPS, 'tasks'), thread));
      ifThere(() => rmdirSync(join(group, thread)));
    }
    ifThere(() => rmdirSync(group));
    process.exit();
  });
}

function threadsBelow(id: string): readonly string[] {
  if (id === String(process.pid)) return [];
  return [...threadsOf(id), ...childrenOf(id).flatMap(threadsBelow)];
}

function childrenOf(id: string): readonly string[] {
  return threadsOf(id).flatMap((thread) => {
    const children = ifThere(() => readFileSync(`/proc/${id}/task/${thread}/children`, 'utf8'));
    return children?.split(' ').filter(Boolean) ?? [];
  });
}

function threadsOf(id: string): readonly string[] {
  return ifThere(() => readdirSync(`/proc/${id}/task`)) ?? [];
}

/** A thread may end at any moment. */
function ifThere<Result>(work: () => Result): Result | undefined {
  try {
    return work();
  } catch {
    return undefined;
  }
}

if (import.meta.main) {
  const [group = '', parent = '', quota = ''] = process.argv.slice(2);
  keepSlow(group, parent, quota);
}
