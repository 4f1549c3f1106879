/*
 * Kills a child process with SIGKILL while it writes to a database file, then opens the file here
 * and checks that shelf, books and SQLite's own check agree. Each writer has its own file, so the
 * tests can run at the same time. The kills of one writer follow each other on the same file, so a
 * round starts from what the last kill left behind.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { setTimeout } from 'node:timers/promises';
import { afterAll, describe, expect, it } from 'vitest';
import { quickCheck } from './index.ts';
import { openLibrary, Shelf } from './testing/library.ts';

const folder = mkdtempSync(join(tmpdir(), 'object-store-crash-'));
afterAll(() => rmSync(folder, { recursive: true }));

const WRITERS = 4;
const KILLS_EACH = 8;

describe('a process that is killed while it stores a batch', () => {
  it.concurrent.each(Array.from({ length: WRITERS }, (_, writer) => writer))(
    'leaves all of the batch or none (%i)',
    async (writer) => {
      const file = join(folder, `${writer}.db`);
      const shelfId = await setUp(file);
      for (let kill = 0; kill < KILLS_EACH; kill++) {
        const confirmed = await writeUntilKilled(file, shelfId, Math.random() * 40);

        const { storage, database, books } = openLibrary(file);
        const edition = Number(database.collection(Shelf).find(shelfId).name);
        const editions = books.query().rows();
        storage.close();

        // The file may be ahead of the report, as the kill can fall between a commit and its line:
        // confirmed 6 with edition 7 passes, confirmed 7 with edition 6 is a lost batch.
        expect(edition, 'a batch reported as stored is there').toBeGreaterThanOrEqual(confirmed);
        expect(editions).toHaveLength(400);
        expect(new Set(editions.map(({ pages }) => pages))).toEqual(new Set([edition]));
        expect(quickCheck(file)).toBe('ok');
      }
    },
    60_000,
  );
});

async function setUp(file: string): Promise<string> {
  const { storage, database } = openLibrary(file);
  const shelf = await database.write(() => {
    const shelf = database.collection(Shelf).prepareCreate((it) => {
      it.name = '0';
    });
    database.batch([shelf]);
    return shelf;
  });
  storage.close();
  return shelf.id;
}

/** Kills the writer at some moment after its first batch and answers the last edition that it has reported. */
async function writeUntilKilled(file: string, shelfId: string, ms: number): Promise<number> {
  const writer = spawn(
    process.execPath,
    [join(import.meta.dirname, 'testing/batch-writer.ts'), file, shelfId],
    {
      stdio: ['ignore', 'pipe', 'inherit'],
    },
  );
  // Registered before anything is awaited, since a 'close' that had already fired would leave the
  // promise pending for good.
  const ended = once(writer, 'close');
  let confirmed = 0;
  const lines = createInterface(writer.stdout).on('line', (line) => {
    confirmed = Number(line);
  });
  // A writer that dies before its first line would never settle the first promise, so its end
  // settles the race too, and the signal check below then fails.
  await Promise.race([once(lines, 'line'), ended]);
  await setTimeout(ms);
  writer.kill('SIGKILL');
  const [, signal] = await ended;
  expect(signal).toBe('SIGKILL');
  return confirmed;
}
