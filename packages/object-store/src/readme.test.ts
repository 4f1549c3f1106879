/*
 * Runs the first `ts` block of the README as a module in the package's folder and compares its
 * output with the comment behind `console.log`. Without such a comment the test fails.
 */
import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';

it('shows an example that prints what it says', () => {
  const folder = join(import.meta.dirname, '..');
  const [, example = ''] = /```ts\n(.*?)```/s.exec(readFileSync(join(folder, 'README.md'), 'utf8')) ?? [];
  const [, promised] = /console\.log.*\/\/ (.*)/.exec(example) ?? [];
  const printed = execFileSync(process.execPath, ['--input-type=module-typescript', '-e', example], {
    cwd: folder,
    encoding: 'utf8',
  });
  expect(printed.trim()).toBe(promised);
});
