/*
 * Runs a small business on simulated time and checks when its server may return to an earlier copy
 * of its files. One till saves a supplier and syncs, the server files are copied, and the same
 * till then renames that supplier and syncs twice. The server must be open first, since opening a
 * till throws without it.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { Random } from '../shop/random.ts';
import { Business } from './business.ts';
import { Diary } from './diary.ts';
import { takeOver } from './take-over.ts';
import type { Till } from './till.ts';
import { SimulatedTime } from './time.ts';

it('the server is not set back while a till would keep a name that only the lost server knew', async () => {
  const directory = mkdtempSync(join(tmpdir(), 'simulation-'));
  const time = new SimulatedTime(Date.UTC(2026, 2, 1, 1));
  const random = new Random(1);
  const isUnlucky = false;
  const giveBack = takeOver(time, random, { isUnlucky });
  const business = new Business({ seed: 1, time, random, diary: new Diary(time), isUnlucky, directory });

  // The five-minute sleep carries the clock past copiedAt, which keepCopy sets one minute ahead.
  // Without it, the last pull might not count as later than the copy.
  const renameSupplier = async () => {
    await business.openTills();
    const till = business.tills[0] as Till;
    const save = (name: string, id?: string) =>
      till.do(() => till.run('savePartner', { partnerType: 'supplier', name, ...(id && { id }) }));
    const sync = () => till.do(() => till.run('sync'));
    await save('赵敏');
    await sync();
    business.keepCopy();
    await time.sleep(5 * 60_000);
    const answers = [business.canBeSetBack];
    await save('钱多多', till.rows<{ id: string }>('select id from suppliers')[0]?.id);
    await sync();
    answers.push(business.canBeSetBack);
    // Only the next pull notes a place behind the new name.
    await sync();
    // The till's name stays in pushedSinceCopy until the next keepCopy, so only a lastPulledAt
    // beyond copiedAt turns this answer true.
    return [...answers, business.canBeSetBack];
  };
  try {
    await business.open();
    expect(await time.passUntilEndOf(renameSupplier())).toEqual([true, false, true]);
  } finally {
    await business.close();
    giveBack();
    rmSync(directory, { recursive: true });
  }
});
