import { spawnSync } from 'node:child_process';
import { globSync } from 'node:fs';
import { prepareBrowser } from '../../scripts/prepare-browser.ts';

/** Where the benchmarks lie that open a window. */
const WINDOWS = /^(apps.desktop.e2e|packages.desktop-host)/;

/** Runs every `*.bench.ts` whose path holds one of the given words, each in a process of its own. */
const words = process.argv.slice(2);
const files = globSync('{packages,apps,tools}/**/*.bench.ts', { exclude: ['**/node_modules/**'] })
  .sort()
  .filter((file) => words.length === 0 || words.some((word) => file.includes(word)));

if (files.length === 0) {
  console.error(`No benchmark matches ${words.join(', ')}.`);
  process.exitCode = 1;
}
if (files.some((file) => WINDOWS.test(file))) prepareBrowser();
for (const file of files) {
  console.log(`\n${file}`);
  const { status } = spawnSync(process.execPath, ['--expose-gc', file], { stdio: 'inherit' });
  if (status !== 0) process.exitCode = 1;
}
