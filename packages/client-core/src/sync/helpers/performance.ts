import { type DiagnosticFields, recordSessionDiagnostic } from '../../diagnostics/index.ts';

/** Records how long a step has taken since a time of `performance.now()`. */
export function logSyncPerf(label: string, startedAt: number, fields: DiagnosticFields = {}): void {
  const durationMs = Math.round(performance.now() - startedAt);
  recordSessionDiagnostic(`sync.perf.${label}`, { durationMs, ...fields });
}
