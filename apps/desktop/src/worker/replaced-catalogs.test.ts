import { randomUUID } from 'node:crypto';
import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { KEPT_FILE, PREVIOUS_GENERATION_FILE } from './messages.ts';
import { removeReplacedCatalogs } from './replaced-catalogs.ts';
import { openCatalogAdapterWithMeta } from './storage.ts';

it('removes the catalogs that this one has replaced, unless they have something of their own', async () => {
  const home = mkdtempSync(join(tmpdir(), 'generations-'));
  onTestFinished(() => {
    process.chdir(tmpdir());
    rmSync(home, { recursive: true });
  });
  const [unsent, damaged, current] = [randomUUID(), randomUUID(), randomUUID()];
  for (const name of ['initial', randomUUID(), unsent, damaged, current]) {
    mkdirSync(join(home, name));
    process.chdir(join(home, name));
    const { adapter } = await openCatalogAdapterWithMeta();
    if (name === unsent) adapter.run(`insert into sales_orders (id, _status) values ('s', 'created')`);
    // Rows that never leave the computer don't count as waiting.
    if (name === 'initial') adapter.run(`insert into ai_conversations (id, _status) values ('c', 'created')`);
    adapter.close();
  }
  writeFileSync(join(home, damaged, KEPT_FILE), '');
  mkdirSync(join(home, 'other'));
  const halfRemoved = join(home, randomUUID());
  mkdirSync(halfRemoved);
  writeFileSync(join(halfRemoved, 'catalog.db.v24.bak'), '');

  // The notices of the last catalog aren't taken over yet.
  writeFileSync(PREVIOUS_GENERATION_FILE, 'initial');
  removeReplacedCatalogs();
  expect(readdirSync(home)).toHaveLength(7);
  rmSync(PREVIOUS_GENERATION_FILE);
  removeReplacedCatalogs();
  expect(readdirSync(home).sort()).toEqual([unsent, damaged, current, 'other'].sort());
});
