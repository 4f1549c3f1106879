import { mkdtempSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, describe, expect, it } from 'vitest';
import { DraftFiles } from './draft-files.ts';

const root = mkdtempSync(join(tmpdir(), 'drafts-'));
afterAll(() => rmSync(root, { recursive: true, force: true }));

describe('the drafts of this computer', () => {
  const owner = { tenantId: 't', userId: 'u', shopId: 's', form: 'sales' };

  it('are there after a restart, each for its own user, shop and form', async () => {
    const directory = join(root, 'kept');
    const files = new DraftFiles(directory);
    void files.keep(owner, 'old');
    void files.keep(owner, 'who');
    await Promise.all([
      files.keep(owner, 'le', true),
      files.keep({ ...owner, shopId: 'other' }, 'elsewhere'),
    ]);
    const restarted = new DraftFiles(directory);
    expect(await restarted.read(owner)).toBe('whole');
    expect(await restarted.read({ ...owner, userId: 'another' })).toBe('');

    await restarted.keep(owner, '');
    await restarted.keep(owner, '');
    expect(await restarted.read(owner)).toBe('');
    const [left = '', ...others] = readdirSync(directory);
    expect(others).toEqual([]);
    if (process.platform !== 'win32') expect(statSync(join(directory, left)).mode & 0o077).toBe(0);
  });

  it('are kept again as soon as the disk allows it', async () => {
    const directory = join(root, 'blocked');
    writeFileSync(directory, '');
    const files = new DraftFiles(directory);
    await expect(files.keep(owner, 'lost')).rejects.toThrow();
    rmSync(directory);
    await files.keep(owner, 'kept');
    expect(await files.read(owner)).toBe('kept');
  });
});
