import { appendFileSync } from 'node:fs';
import type { Reporter, SerializedError, TestModule } from 'vitest/node';

/**
 * Ends a run with its totals on one plain line, for whoever reads the log by machine. Where several runs make up one,
 * the line goes to the file that CLOSING_LINES names, to be added up.
 */
export class ClosingLine implements Reporter {
  onTestRunEnd(modules: readonly TestModule[], errors: readonly SerializedError[]): void {
    // A process that ended before its tests has none that could have failed.
    const totals = { passed: 0, failed: errors.length, skipped: 0, pending: 0 };
    for (const module of modules) {
      for (const test of module.children.allTests()) totals[test.result().state]++;
      if (module.errors().length > 0) totals.failed++;
    }
    const skipped = totals.skipped > 0 ? `, ${totals.skipped} skipped` : '';
    const line = `${totals.passed} passed, ${totals.failed} failed${skipped}`;
    const { CLOSING_LINES: file } = process.env;
    if (file) appendFileSync(file, `${line}\n`);
    else console.log(line);
  }
}
