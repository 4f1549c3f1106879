import { defineConfig } from 'vitest/config';
import { ClosingLine } from './scripts/closing-line.ts';

export default defineConfig({
  test: {
    include: ['{packages,apps,tools,tests}/**/*.test.{ts,tsx}'],
    exclude: ['**/node_modules/**', '**/dist/**', 'tests/windows/**'],
    globalSetup: 'apps/desktop/src/page/testing/shared-browser.ts',
    reporters: ['default', new ClosingLine()],
    // A busy machine makes a test slow, not wrong. A test whose subject is speed sets its own limit.
    testTimeout: 30_000,
    expect: { poll: { timeout: 15_000 } },
  },
});
