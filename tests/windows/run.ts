import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { installPackages } from '../../scripts/system-packages.ts';
import { runUnderWine } from './wine.ts';

/** The last brings the linker for the one library that Wine lacks. */
const PACKAGES = ['wine', 'wine64', 'cups', 'cups-client', 'binutils-mingw-w64-x86-64'];
const VITEST = ['node_modules/vitest/vitest.mjs', 'run', '--config', 'tests/windows/vitest.config.ts'];

const root = join(import.meta.dirname, '..', '..');
const args = [...VITEST, ...process.argv.slice(2)];

if (process.platform === 'win32') {
  const tests = spawn(process.execPath, args, { cwd: root, stdio: 'inherit' });
  tests.once('exit', (code) => {
    process.exitCode = code ?? 1;
  });
} else if (process.arch === 'x64' && installPackages(PACKAGES)) {
  process.exitCode = await runUnderWine(root, args);
} else {
  console.log(`The tests of Windows were not run: they need Windows, or root on Debian with ${PACKAGES}.`);
  process.exitCode = process.env.CI ? 1 : 0;
}
