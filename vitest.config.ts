import { defineConfig } from 'vitest/config';
import { ClosingLine } from './scripts/closing-line.ts';

/** These leave nothing behind in their process, so that the next file can go on in it. */
const TIDY = 'packages/{shared,client-core}/**/*.test.ts';

export default defineConfig({
  test: {
    exclude: ['**/node_modules/**', '**/dist/**', 'tests/windows/**'],
    reporters: ['default', new ClosingLine()],
    // A busy machine makes a test slow, not wrong. A test whose subject is speed sets its own limit.
    testTimeout: 120_000,
    hookTimeout: 120_000,
    expect: { poll: { timeout: 15_000 } },
    // They run in the order of their names: what takes long begins first.
    projects: [
      {
        extends: true,
        test: {
          name: 'application',
          include: ['{packages,apps,tools,tests}/**/*.test.{ts,tsx}'],
          exclude: [TIDY],
          globalSetup: 'apps/desktop/src/page/testing/shared-browser.ts',
        },
      },
      { extends: true, test: { name: 'packages', include: [TIDY], isolate: false } },
    ],
  },
});
