import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { recordSessionDiagnostic, setDiagnosticSink } from '@marwinto/client-core/diagnostics';
import { expect, it, onTestFinished } from 'vitest';
import { keepFailures } from './index.ts';

it('keeps each kind of failure once an hour, and nothing of the shop', () => {
  const directory = mkdtempSync(join(tmpdir(), 'diagnostics-'));
  onTestFinished(() => {
    setDiagnosticSink(undefined);
    process.removeAllListeners('uncaughtExceptionMonitor');
    rmSync(directory, { recursive: true });
  });
  keepFailures(directory);
  recordSessionDiagnostic('sync.started', { reason: 'manual' });
  for (const durationMs of [5, 6]) {
    recordSessionDiagnostic('sync.failed', { reason: 'manual', durationMs, phone: '13900000000' });
  }
  recordSessionDiagnostic('sync.failed', { reason: 'post_write' });
  const lines = readFileSync(join(directory, 'diagnostics.jsonl'), 'utf8').trim().split('\n');
  expect(lines.map((line) => JSON.parse(line))).toEqual([
    { ts: expect.any(String), event: 'sync.failed', reason: 'manual', durationMs: 5 },
    { ts: expect.any(String), event: 'sync.failed', reason: 'post_write' },
  ]);
});
