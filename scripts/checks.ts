/*
 * Runs the project's checks one after another and ends with the names of those that failed. A
 * failed check doesn't stop the later ones, so one run shows all failures.
 */
import { spawn } from 'node:child_process';
import { delimiter, join } from 'node:path';
import { prepareBrowser } from './prepare-browser.ts';

const root = join(import.meta.dirname, '..');

/** Every check runs with this same Node, whatever the machine's own is. */
const environment = {
  ...process.env,
  PATH: `${join(root, 'node_modules', '.bin')}${delimiter}${process.env.PATH}`,
};

/**
 * Arguments of this script reach the tests only, for instance to narrow them to one file.
 */
const checks = [
  { name: 'Types of the shared rules', file: 'typescript/bin/tsc', args: ['-p', 'packages/shared'] },
  { name: 'Types', file: 'typescript/bin/tsc', args: [] },
  { name: 'Format and lint', file: '@biomejs/biome/bin/biome', args: ['check', '--error-on-warnings'] },
  { name: 'Tests', file: 'vitest/vitest.mjs', args: ['run', ...process.argv.slice(2)] },
];

prepareBrowser();
const failed: string[] = [];
for (const { name, file, args } of checks) {
  console.log(`\n${name}`);
  // A check killed by a signal gives null instead of a code, which also counts as failed.
  if ((await run(join(root, 'node_modules', file), args)) !== 0) failed.push(name);
}
if (failed.length > 0) {
  console.error(`\nFailed: ${failed.join(', ')}`);
  process.exitCode = 1;
}

/**
 * A process that can't be started rejects, which ends the whole run.
 */
function run(file: string, args: readonly string[]): Promise<number | null> {
  return new Promise((resolve, reject) => {
    spawn(process.execPath, [file, ...args], { cwd: root, env: environment, stdio: 'inherit' })
      .once('error', reject)
      .once('exit', resolve);
  });
}
