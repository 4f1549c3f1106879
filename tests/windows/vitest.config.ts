import { defineConfig } from 'vitest/config';
import { ClosingLine } from '../../scripts/closing-line.ts';

/** What Windows does in its own way: files, processes, printers, the account's encryption. */
export default defineConfig({
  test: {
    root: `${import.meta.dirname}/../..`,
    include: [
      'tests/windows/*.test.ts',
      'packages/object-store/src/**/*.test.ts',
      'packages/desktop-host/src/{system,printing,windows}/*.test.ts',
      'apps/desktop/src/{shell,worker,probe}/**/*.test.ts',
    ],
    exclude: ['**/node_modules/**'],
    reporters: ['default', new ClosingLine()],
    // Wine is slow to start a process.
    testTimeout: 60_000,
  },
});
