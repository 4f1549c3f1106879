import { join } from 'node:path';
import {
  isFailure,
  recordSessionDiagnostic,
  setDiagnosticSink,
  withoutData,
} from '@marwinto/client-core/diagnostics';
import { openLog } from '../log-file.ts';

const REPEATED_AFTER_MS = 60 * 60 * 1000;

/** Keeps what goes wrong in a file of the data directory, for whoever has to find out why. */
export function keepFailures(directory: string): void {
  const write = openLog(join(directory, 'diagnostics.jsonl'));
  const written = new Map<string, number>();
  setDiagnosticSink((event, fields) => {
    if (!isFailure(event)) return;
    const kept = withoutData(fields);
    // A day without the network would otherwise push out all else.
    const words = JSON.stringify([
      event,
      ...Object.values(kept).filter((value) => typeof value === 'string'),
    ]);
    const now = performance.now();
    if (now - (written.get(words) ?? -REPEATED_AFTER_MS) < REPEATED_AFTER_MS) return;
    written.set(words, now);
    write({ event, ...kept });
  });
  process.on('uncaughtExceptionMonitor', (error) => recordSessionDiagnostic('shell.failed', { error }));
}
