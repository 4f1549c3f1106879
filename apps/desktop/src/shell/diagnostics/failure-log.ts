import { join } from 'node:path';
import {
  isFailure,
  recordSessionDiagnostic,
  setDiagnosticSink,
  withoutData,
} from '@marwinto/client-core/diagnostics';
import { openLog } from '../log-file.ts';

const REPEATED_AFTER_MS = 60 * 60 * 1000;

/** Keeps the failures of all processes in a file of the data directory, to find their causes later. */
export function keepFailures(directory: string): void {
  const write = openLog(join(directory, 'diagnostics.jsonl'));
  const written = new Map<string, number>();
  setDiagnosticSink((event, fields) => {
    if (!isFailure(event)) return;
    const kept = withoutData(fields);
    // Repeated failures are noted once, because a day without the network would otherwise push out all others.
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
