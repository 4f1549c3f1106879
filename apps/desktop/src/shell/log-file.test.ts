import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { FULL_LOG_BYTES, openLog } from './log-file.ts';

it('keeps one full file beside the current one', () => {
  const directory = mkdtempSync(join(tmpdir(), 'logs-'));
  onTestFinished(() => rmSync(directory, { recursive: true }));
  const file = join(directory, 'log');
  const log = openLog(file);
  writeFileSync(file, 'x'.repeat(FULL_LOG_BYTES - 1));
  log({ event: 'last' });
  log({ event: 'first' });
  expect(readFileSync(`${file}.1`, 'utf8')).toContain('"last"');
  expect(readFileSync(file, 'utf8')).toMatch(/^\{"ts":"[^"]+Z","event":"first"\}\n$/);
});
