/*
 * Runs the Windows tests with Vitest, directly on Windows and through Wine elsewhere, and ends
 * with their exit code. Further arguments go to Vitest.
 */
import { spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { installPackages } from '../../scripts/system-packages.ts';
import { runUnderWine } from './wine.ts';

/** The last package brings the linker for the one library that Wine lacks. */
const PACKAGES = ['wine', 'wine64', 'cups', 'cups-client', 'binutils-mingw-w64-x86-64'];
const PROGRAMS = ['/usr/bin/wine', '/usr/sbin/cupsd', '/usr/sbin/lpadmin', '/usr/bin/x86_64-w64-mingw32-ld'];
const VITEST = ['node_modules/vitest/vitest.mjs', 'run', '--config', 'tests/windows/vitest.config.ts'];

const root = join(import.meta.dirname, '..', '..');
const args = [...VITEST, ...process.argv.slice(2)];

if (process.platform === 'win32') {
  const tests = spawn(process.execPath, args, { cwd: root, stdio: 'inherit' });
  tests.once('exit', (code) => {
    // The code is null when a signal ended the tests, which counts as a failure.
    process.exitCode = code ?? 1;
  });
} else if (canHaveWine()) {
  process.exitCode = await runUnderWine(root, args);
} else {
  console.log('The tests of Windows were not run: they need Windows, or Debian on x64 and its root.');
  // Skipped tests fail a CI run, but not one on a developer's machine.
  process.exitCode = process.env.CI ? 1 : 0;
}

function canHaveWine(): boolean {
  const isRoot = process.getuid?.() === 0;
  // Installs only as the last resort, when one of the programs is absent.
  return process.arch === 'x64' && isRoot && (PROGRAMS.every(existsSync) || installPackages(PACKAGES));
}
