import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { expect, it, onTestFinished, vi } from 'vitest';
import { startLocalServer } from './local-server.ts';

const LAST_ADDRESS = 'http://127.0.0.1:24680';

/** A data directory whose server has answered before. */
function createDirectories() {
  const directory = mkdtempSync(join(tmpdir(), 'own-server-'));
  onTestFinished(() => rmSync(directory, { recursive: true, force: true, maxRetries: 5 }));
  const home = join(directory, 'local-server');
  mkdirSync(home);
  writeFileSync(join(home, 'address'), LAST_ADDRESS);
  return { directory, home };
}

it('leaves the till its last address while the server can’t start, says so, and tries again', async () => {
  const { directory, home } = createDirectories();
  const other = new DatabaseSync(join(home, 'server.db'));
  other.exec('pragma locking_mode = exclusive; begin exclusive');
  const onTrouble = vi.fn();
  expect(await startLocalServer({ directory, isEmpty: true, onTrouble })).toBe(LAST_ADDRESS);
  expect(onTrouble).toHaveBeenLastCalledWith(
    '本机业务服务没有启动，正在重试：这个目录里的数据正在被另一个本机服务使用',
  );

  other.close();
  await vi.waitFor(() => expect(onTrouble).toHaveBeenLastCalledWith(''), 20_000);
});

it('says where the data were when they are damaged, and leaves the place to the owner', async () => {
  const { directory, home } = createDirectories();
  writeFileSync(join(home, 'server.db'), 'x'.repeat(5000));
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const onTrouble = vi.fn();
  expect(await startLocalServer({ directory, isEmpty: true, onTrouble })).toBe(LAST_ADDRESS);
  expect(onTrouble).toHaveBeenCalledExactlyOnceWith(expect.stringContaining(`丢失或损坏，位置是「${home}」`));
  expect(vi.getTimerCount()).toBe(0);
});
