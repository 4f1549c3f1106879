import { statfsSync } from 'node:fs';
import { expect, it, vi } from 'vitest';
import { Branch, openBusiness } from '../testing/branch.ts';

vi.mock('node:fs', async (importOriginal) => ({
  ...(await importOriginal<typeof import('node:fs')>()),
  statfsSync: vi.fn(),
}));

const leave = (megabytes: number) =>
  vi.mocked(statfsSync).mockReturnValue({ bavail: megabytes * 256, bsize: 4096 } as never);

it('a first synchronisation stops before the disk is full, and goes on once there is room', async () => {
  const server = await openBusiness({ pageSize: 5 });
  const till = await Branch.open(server, 'a');
  leave(499);
  await expect(till.sync()).rejects.toThrow('磁盘空间不足，请释放磁盘空间，然后重试同步');
  leave(500);
  await till.sync();
  const whole = await Branch.open(server, 'b');
  await whole.sync();
  expect(till.rows()).toEqual(whole.rows());
});
