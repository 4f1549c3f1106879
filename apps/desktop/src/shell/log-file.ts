import { appendFileSync, mkdirSync, renameSync, statSync } from 'node:fs';
import { dirname } from 'node:path';

export const FULL_LOG_BYTES = 256 * 1024;

/** Notes an event, to find the cause of a failure later. */
export type Log = (entry: { readonly event: string } & Readonly<Record<string, unknown>>) => void;

/** Lines of JSON in a file. A full one is kept under another name until the next is full. */
export function openLog(file: string): Log {
  return (entry) => {
    try {
      mkdirSync(dirname(file), { recursive: true });
      const size = statSync(file, { throwIfNoEntry: false })?.size ?? 0;
      if (size >= FULL_LOG_BYTES) renameSync(file, `${file}.1`);
      const line = JSON.stringify({ ts: new Date().toISOString(), ...entry });
      appendFileSync(file, `${line}\n`, { mode: 0o600 });
    } catch {
      // A failure of the log is ignored, because the work matters more.
    }
  };
}
