import { appendFileSync, mkdirSync, renameSync, statSync } from 'node:fs';
import { dirname } from 'node:path';

export const PRINT_LOG_MAX_BYTES = 256 * 1024;

/** What happened to a print, for whoever has to find out why no paper came. */
export type PrintLog = (entry: { readonly event: string } & Readonly<Record<string, unknown>>) => void;

/** Lines of JSON in a file. A full one is kept under another name until the next is full. */
export function openPrintLog(file: string): PrintLog {
  return (entry) => {
    try {
      mkdirSync(dirname(file), { recursive: true });
      const size = statSync(file, { throwIfNoEntry: false })?.size ?? 0;
      if (size >= PRINT_LOG_MAX_BYTES) renameSync(file, `${file}.1`);
      appendFileSync(file, `${JSON.stringify({ ts: new Date().toISOString(), ...entry })}\n`, {
        mode: 0o600,
      });
    } catch {
      // Paper matters more than its log.
    }
  };
}
