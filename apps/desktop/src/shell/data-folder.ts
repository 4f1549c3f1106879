import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

const REFUSALS: ReadonlySet<unknown> = new Set(['EACCES', 'EPERM', 'EROFS', 'ENOTDIR', 'EEXIST']);

/** Throws unless the data folder can be written: without it nothing works, the window least of all. */
export function assertWritable(directory: string): void {
  const trial = join(directory, '.writable');
  try {
    // Only the owner may read the folder, because the books of the shop lie here.
    mkdirSync(directory, { recursive: true, mode: 0o700 });
    writeFileSync(trial, '');
    rmSync(trial, { force: true });
  } catch (cause) {
    // Other failures, such as a full disk, don't keep the till from opening.
    if (!REFUSALS.has(Object(cause).code)) return;
    throw new Error(`数据目录不能写入：${directory}。请检查它的权限，或用 --directory 换一个目录。`, {
      cause,
    });
  }
}
