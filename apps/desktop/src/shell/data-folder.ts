import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

const REFUSALS: ReadonlySet<unknown> = new Set(['EACCES', 'EPERM', 'EROFS', 'ENOTDIR', 'EEXIST']);

/** Nothing works without it, the window least of all. */
export function assertWritable(directory: string): void {
  const trial = join(directory, '.writable');
  try {
    // The books of the shop lie here: nobody else on this computer is to read them.
    mkdirSync(directory, { recursive: true, mode: 0o700 });
    writeFileSync(trial, '');
    rmSync(trial, { force: true });
  } catch (cause) {
    // On a full disk, for example, the till still opens.
    if (!REFUSALS.has(Object(cause).code)) return;
    throw new Error(`数据目录不能写入：${directory}。请检查它的权限，或用 --directory 换一个目录。`, {
      cause,
    });
  }
}
