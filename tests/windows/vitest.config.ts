import { mkdirSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { defineConfig } from 'vitest/config';
import { ClosingLine } from '../../scripts/closing-line.ts';

/** Everything that the tests write lies in a folder such as a shop's. */
const folder = join(tmpdir(), '小店 数据');
mkdirSync(folder, { recursive: true });

/** Runs the tests of all that Windows does in its own way: files, locks, processes, connections, printers, secrets. */
export default defineConfig({
  test: {
    root: `${import.meta.dirname}/../..`,
    include: [
      'tests/windows/*.test.ts',
      'packages/object-store/src/{database,storage}.test.ts',
      'packages/desktop-host/src/{system,windows}/*.test.ts',
      'apps/desktop/src/probe/*.test.ts',
      'apps/desktop/src/worker/*.test.ts',
      'apps/desktop/src/shell/{catalog-host,device-preferences,http,printers}/*.test.ts',
      'apps/desktop/src/shell/bridge/connect-session.test.ts',
    ],
    exclude: ['**/node_modules/**'],
    env: { TEMP: folder, TMP: folder },
    reporters: ['default', new ClosingLine()],
    // Wine serves one call at a time, and takes up to a second to start a process.
    maxWorkers: 4,
    testTimeout: 120_000,
    hookTimeout: 120_000,
    teardownTimeout: 60_000,
  },
});
