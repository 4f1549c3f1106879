/*
 * Writes to a real file under fake timers and reads its size to see when the log is copied into
 * it.
 */
import { mkdtempSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { openLibrary } from './testing/library.ts';

it('a long log is copied into the file in a quiet moment, not by a commit', () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const folder = mkdtempSync(join(tmpdir(), 'checkpoints-'));
  const file = join(folder, 'library.db');
  const { storage } = openLibrary(file);
  onTestFinished(() => {
    vi.useRealTimers();
    storage.close();
    rmSync(folder, { recursive: true });
  });
  const megabytes = () => Math.round(statSync(file).size / 2 ** 20);
  const store = (key: string, length: number) =>
    storage.transaction(() => storage.setLocal(key, 'x'.repeat(length * 2 ** 20)));

  store('a', 3);
  vi.advanceTimersByTime(5000);
  // At 4096 bytes a page, 3 MB are some 770 pages, fewer than `LONG_LOG`, so even a long pause
  // copies nothing.
  expect(megabytes()).toBe(0);
  store('b', 3);
  vi.advanceTimersByTime(900);
  // This commit starts the wait anew: the copy comes 1000 ms after it, not after `b`.
  store('c', 1);
  vi.advanceTimersByTime(900);
  expect(megabytes()).toBe(0);
  vi.advanceTimersByTime(100);
  expect(megabytes()).toBe(7);
  store('d', 1);
  storage.bulkStep(() => storage.setLocal('e', 'x'));
  vi.advanceTimersByTime(5000);
  storage.endBulk();
  expect(storage.getLocal('e')).toBe('x');
});
