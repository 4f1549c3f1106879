import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { changesOf, created } from '@marwinto/local-server/testing';
import { afterAll, expect, it, vi } from 'vitest';
import { Branch, openBusiness } from '../testing/branch.ts';

const disk = vi.spyOn(fs, 'statfsSync');
syncBuiltinESMExports();
afterAll(() => {
  disk.mockRestore();
  syncBuiltinESMExports();
});

const leave = (megabytes: number) => disk.mockReturnValue({ bavail: megabytes * 256, bsize: 4096 } as never);

it('a first synchronisation stops before the disk is full, and goes on once there is room', async () => {
  const server = await openBusiness({ pageSize: 5 });
  const onInitialPullProgress = vi.fn();
  const till = await Branch.open(server, 'a', { onInitialPullProgress });
  leave(499);
  await expect(till.sync()).rejects.toThrow('磁盘空间不足，请释放磁盘空间，然后重试同步');
  leave(500);
  await till.sync();
  const counts = onInitialPullProgress.mock.calls.map(([{ records }]) => records);
  expect(counts).toEqual(counts.toSorted((a, b) => a - b));
  expect(onInitialPullProgress).toHaveBeenLastCalledWith({
    records: Object.keys(till.rows()).length,
    table: null,
  });
  const whole = await Branch.open(server, 'b');
  await whole.sync();
  expect(till.rows()).toEqual(whole.rows());
});

it('what others have sold leaves room for selling here', async () => {
  const server = await openBusiness();
  const [till, other] = [await Branch.open(server, 'a'), await Branch.open(server, 'b')];
  leave(500);
  const customer = other.desk.customer('王芳', '13900000001');
  const { goods, changes } = other.desk.product('ROOM');
  await other.sync();
  await till.sync();
  const sell = async (sales: number) => {
    await other.write(changesOf(...Array.from({ length: sales }, () => other.desk.sell(customer, goods))));
    await other.sync();
  };
  leave(49);
  await other.write(created({ customers: [customer] }), changes);
  await sell(1);
  await till.sync();
  await sell(100);
  await expect(till.sync()).rejects.toThrow('磁盘空间不足');
  leave(50);
  await till.sync();
  expect(Object.keys(till.rows())).toEqual(Object.keys(other.rows()));
});
