import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { startLocalServer } from './local-server.ts';

it('leaves the till its last address while the server can’t start, says so, and tries again', async () => {
  const directory = mkdtempSync(join(tmpdir(), 'own-server-'));
  onTestFinished(() => rmSync(directory, { recursive: true, force: true, maxRetries: 5 }));
  const home = join(directory, 'local-server');
  const lastAddress = 'http://127.0.0.1:24680';
  mkdirSync(home);
  writeFileSync(join(home, 'address'), lastAddress);
  writeFileSync(join(home, 'server.db'), 'x'.repeat(5000));
  const onTrouble = vi.fn();
  expect(await startLocalServer({ directory, isEmpty: true, onTrouble })).toBe(lastAddress);
  expect(onTrouble).toHaveBeenLastCalledWith('本机业务服务没有启动，正在重试');

  rmSync(join(home, 'server.db'));
  await vi.waitFor(() => expect(onTrouble).toHaveBeenLastCalledWith(''), 20_000);
});
