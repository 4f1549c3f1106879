/*
 * Tests what depends on the system itself: replacing a file that another program holds, keeping
 * secrets to one account, and starting where no browser is found. The tests share one temporary
 * folder, with Chinese characters and a space in its name.
 */
import { spawnSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Worker } from 'node:worker_threads';
import { openSecrets } from '@marwinto/desktop-host';
import { replaceFile } from '@marwinto/desktop-host/replace-file';
import { afterAll, expect, it, vi } from 'vitest';

const directory = mkdtempSync(join(tmpdir(), '前台 '));
afterAll(() => rmSync(directory, { recursive: true, force: true, maxRetries: 5 }));

/** Opens a file as a virus scanner does: nobody may replace or delete it meanwhile. */
const SCANNER = `
const { parentPort, workerData } = require('node:worker_threads');
const koffi = require('koffi');
const kernel32 = koffi.load('kernel32.dll');
const CreateFile = kernel32.func('void * __stdcall CreateFileW(str16 file, uint32 access, uint32 share, void *security, uint32 disposition, uint32 flags, void *template)');
const CloseHandle = kernel32.func('int __stdcall CloseHandle(void *handle)');
const handle = CreateFile(workerData, 0x80000000, 1, null, 3, 0, null);
parentPort.postMessage('open');
setTimeout(() => CloseHandle(handle), 150);`;

it('replaces a file that a virus scanner holds for a moment', async () => {
  const [file, next] = [join(directory, '设置.json'), join(directory, '设置.json.tmp')];
  writeFileSync(file, 'old');
  writeFileSync(next, 'new');
  // The scanner needs a thread of its own. `replaceFile` is synchronous and blocks this one, so a
  // timer here could not let go of the file meanwhile.
  const scanner = new Worker(SCANNER, { eval: true, workerData: file });
  await new Promise((resolve) => scanner.once('message', resolve));
  // Shows that the file is really held; otherwise the replacement would prove nothing.
  expect(() => rmSync(file)).toThrow();
  // The handle closes 150 ms after the message, so this call has to outlast the refusals until
  // then.
  replaceFile(next, file);
  expect(readFileSync(file, 'utf8')).toBe('new');
});

it('opens no secrets of another account, and keeps its own in their place', async () => {
  const secrets = join(directory, 'secrets');
  (await openSecrets(secrets)).write('login', '口令');
  // Wine takes the name of the account from here.
  vi.stubEnv('WINEUSERNAME', 'somebody');
  const others = await openSecrets(secrets);
  // Secrets of another account read as absent and raise no error.
  expect(others.read('login')).toBeUndefined();
  others.write('login', '别人的');
  // Opened anew, so that the value comes from the disk and not from the object that wrote it.
  expect((await openSecrets(secrets)).read('login')).toBe('别人的');
  vi.unstubAllEnvs();
  // The other account has taken the place, so the first one's password is gone for good and not
  // merely hidden.
  expect((await openSecrets(secrets)).read('login')).toBeUndefined();
});

it('starts as far as a machine without a browser can', () => {
  const project = join(import.meta.dirname, '..', '..');
  const npm = join(directory, 'npm.js');
  // An empty program that ends at once with 0, so the start gets past the install step without a
  // network.
  writeFileSync(npm, '');
  const { stderr, status } = spawnSync(process.execPath, ['scripts/start.mjs'], {
    cwd: project,
    encoding: 'utf8',
    env: { ...process.env, npm_execpath: npm, ProgramFiles: '', 'ProgramFiles(x86)': '', LOCALAPPDATA: '' },
  });
  // Only the browser is named, since fonts are looked for on Linux alone. The install through
  // `apt-get` is refused on Windows, which leads to this sentence and to exit code 1.
  expect(stderr).toBe('Please install Edge, Chrome or Chromium, then run the command again.\n');
  expect(status).toBe(1);
});
