import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { MOBILE_MODEL_CLASSES, OperationLog } from '@marwinto/client-core/database';
import { InventoryProjectionService } from '@marwinto/client-core/projections';
import { readDefaultBaseUnit } from '@marwinto/client-core/reads';
import { findConfirmedRetailSettlement } from '@marwinto/client-core/tenant-settings';
import { Database, setLastPulledAt } from '@marwinto/object-store';
import type { LongReadName } from '@marwinto/shared/bridge';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { LEFT_TO_THE_TILL, type SyncTransport } from './messages.ts';
import { openReadingSession } from './reading-session.ts';
import { openCatalogAdapterWithMeta } from './storage.ts';

const scope = { online: true, tenantId: 't', userId: 'u', shopId: 's', permissions: ['*'] };
const isLeft = expect.objectContaining({ code: LEFT_TO_THE_TILL });

let folder: string;
let close: () => Promise<void>;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'reading-'));
  process.chdir(folder);
});
afterEach(async () => {
  vi.restoreAllMocks();
  await close();
  process.chdir(tmpdir());
  rmSync(folder, { recursive: true });
});

const openReader = () => openReadingSession({} as SyncTransport, 't');

/** Opens the catalog of the first worker, and a second one that reads beside it. */
async function openBoth() {
  const { adapter } = await openCatalogAdapterWithMeta();
  const reader = await openReader();
  close = async () => {
    await reader.close();
    adapter.close();
  };
  const read = async (name: LongReadName, settings: object, ...args: readonly unknown[]) =>
    (await reader.run({ ...scope, ...settings }, { name, args })).answer;
  return { database: new Database(adapter, MOBILE_MODEL_CLASSES), read };
}

it('leaves a file to the first worker that is still to be made or filled', async () => {
  await expect(openReader()).rejects.toEqual(isLeft);
  const { database, read } = await openBoth();
  await expect(read('listOperationLogs', {}, {})).rejects.toEqual(isLeft);
  setLastPulledAt(database, 1);
  expect(await read('listOperationLogs', {}, {})).toEqual([]);

  await database.write(() =>
    database.batch([database.collection(OperationLog).prepareCreateFromRaw({ id: 'l', tenant_id: 't' })]),
  );
  expect(await read('listOperationLogs', {}, {})).toMatchObject([{ id: 'l' }]);
});

it('knows how the shop counts and settles', async () => {
  const { database, read } = await openBoth();
  setLastPulledAt(database, 1);
  database.storage.setLocal('marwinto.retailSettlement.v1.t', '{"status":"confirmed","enabled":true}');
  await read('listOperationLogs', { defaultBaseUnit: '双' }, {});
  expect(readDefaultBaseUnit('t')).toBe('双');
  expect(findConfirmedRetailSettlement('t')).toMatchObject({ enabled: true });
});

it('waits until the stock is added up, but not for ever', async () => {
  const { database, read } = await openBoth();
  setLastPulledAt(database, 1);
  const range = { startDay: '2026-01-01', endDay: '2026-01-31' };
  const reports = read('readBusinessReports', {}, range);
  await new InventoryProjectionService(database).initialBuildForTenant('t');
  expect(await reports).toMatchObject({ inventorySummary: { totalQuantity: 0 } });

  database.storage.run('update inventory_projection_meta set needs_rebuild = 1');
  vi.spyOn(performance, 'now').mockReturnValueOnce(0).mockReturnValue(3000);
  await expect(read('readBusinessReports', {}, range)).rejects.toEqual(isLeft);
});
