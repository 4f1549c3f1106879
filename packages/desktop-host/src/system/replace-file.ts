import { renameSync, writeFileSync } from 'node:fs';

const ATTEMPTS = 10;
const REFUSALS: ReadonlySet<unknown> = new Set(['EPERM', 'EACCES', 'EBUSY']);

/** Stores a file for the user alone. After a power cut it is as it was before, or all there. */
export function writeWhole(file: string, content: string | Uint8Array): void {
  writeFileSync(`${file}.tmp`, content, { mode: 0o600, flush: true });
  replaceFile(`${file}.tmp`, file);
}

/**
 * Puts a file in the place of another, which is never half there. Windows refuses that while a virus scanner or an
 * indexer reads one of them, which takes moments.
 */
export function replaceFile(source: string, target: string): void {
  for (let attempt = 1; ; attempt++) {
    try {
      renameSync(source, target);
      return;
    } catch (error) {
      const { code }: NodeJS.ErrnoException = Object(error);
      if (process.platform !== 'win32' || attempt === ATTEMPTS || !REFUSALS.has(code)) throw error;
      sleep(attempt * 10);
    }
  }
}

function sleep(ms: number): void {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms);
}
