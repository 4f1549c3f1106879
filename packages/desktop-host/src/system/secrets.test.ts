import {
  chmodSync,
  cpSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { afterAll, expect, it, vi } from 'vitest';
import { openSecrets } from './secrets.ts';

const root = mkdtempSync(join(tmpdir(), 'secrets-'));
afterAll(() => rmSync(root, { recursive: true, force: true }));

const TEXT = '{"token":"口令"}';

it('keeps a text encrypted until it is cleared', async () => {
  const directory = join(root, 'kept');
  (await openSecrets(directory)).write('login', TEXT);
  const secrets = await openSecrets(directory);
  expect(secrets.read('login')).toBe(TEXT);
  expect(secrets.read('other')).toBeUndefined();
  for (const name of readdirSync(directory)) {
    expect(readFileSync(join(directory, name), 'utf8')).not.toContain('口令');
    if (process.platform !== 'win32') expect(statSync(join(directory, name)).mode & 0o077).toBe(0);
  }
  secrets.clear('login');
  expect(secrets.read('login')).toBeUndefined();
});

it('opens nothing that was changed, renamed or encrypted with another key', async () => {
  const directory = join(root, 'changed');
  const secrets = await openSecrets(directory);
  secrets.write('login', TEXT);
  const file = join(directory, 'login.secret');
  cpSync(file, join(directory, 'renamed.secret'));
  expect(secrets.read('renamed')).toBeUndefined();

  const elsewhere = await openSecrets(join(root, 'elsewhere'));
  cpSync(file, join(root, 'elsewhere', 'login.secret'));
  expect(elsewhere.read('login')).toBeUndefined();

  const bytes = readFileSync(file);
  bytes[bytes.length - 1] = (bytes.at(-1) ?? 0) ^ 1;
  writeFileSync(file, bytes);
  expect(secrets.read('login')).toBeUndefined();
});

it.skipIf(process.platform === 'win32')('keeps its key in the keyring, or for good in a file', async () => {
  vi.stubEnv('PATH', `${root}${delimiter}${process.env.PATH}`);
  const installKeyring = (script: string): void => {
    writeFileSync(join(root, 'secret-tool'), `#!/bin/sh\ncd '${root}'\n${script}`);
    chmodSync(join(root, 'secret-tool'), 0o755);
  };
  const open = (name: string) => openSecrets(join(root, name));
  try {
    installKeyring('exit 1');
    (await open('locked')).write('login', TEXT);
    installKeyring('if [ "$1" = store ]; then cat > keyring; else cat keyring; fi');
    (await open('unlocked')).write('login', TEXT);
    expect(readdirSync(join(root, 'unlocked'))).toEqual(['login.secret']);
    expect((await open('unlocked')).read('login')).toBe(TEXT);
    expect((await open('locked')).read('login')).toBe(TEXT);

    installKeyring('exit 1');
    const lockedOnce = await open('unlocked');
    expect(lockedOnce.read('login')).toBeUndefined();
    lockedOnce.write('device', 'written meanwhile');
    installKeyring('if [ "$1" = store ]; then cat > keyring; else cat keyring; fi');
    const again = await open('unlocked');
    expect([again.read('login'), again.read('device')]).toEqual([TEXT, 'written meanwhile']);
  } finally {
    vi.unstubAllEnvs();
  }
});
