import { existsSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { parseFirstProductImageRef } from '@marwinto/shared/server-api';
import { parseSyncRecord } from '@marwinto/shared/sync';
import { expect, it, onTestFinished } from 'vitest';
import { Backend } from '../backend.ts';
import { Randomness } from '../randomness.ts';
import { RowStore, ServerDatabase } from '../store/index.ts';
import { readSettlement } from '../trades/settlement.ts';
import { fillDatabase } from './fill.ts';
import { listSignIns } from './sign-ins.ts';

it.each([
  ['in the middle of a working day', '2026-03-10T12:00', 1],
  ['before the first customer of the year', '2027-01-01T00:01', 7],
  ['on the last evening of a leap February', '2028-02-29T23:59', 7],
])('trades up to this hour, with staff who can sign in: %s', (_, moment, hoursSinceSale) => {
  const database = new ServerDatabase(':memory:');
  const random = new Randomness();
  const now = Date.parse(`${moment}+08:00`);
  const progress: number[] = [];
  const mediaFolder = mkdtempSync(join(tmpdir(), 'lanpu-media-'));
  onTestFinished(() => rmSync(mediaFolder, { recursive: true }));
  const options = { isEmpty: false, mediaFolder, onProgress: (share: number) => progress.push(share) };
  fillDatabase({ database, random, now: () => now }, options);
  expect(progress.at(-1)).toBe(1);
  expect(progress).toEqual(progress.toSorted((left, right) => left - right));

  const rows = new RowStore(database, () => now);
  expect(rows.newestStamp).toBeLessThan(now);
  const backend = new Backend({ database, rows, random, now: () => now });
  expect(listSignIns(backend).map(({ role }) => role)).toEqual([
    '老板',
    '店员',
    '店员',
    '店员',
    '店员',
    '仓管',
  ]);
  const [tenant] = database.all('select id from tenants');
  const tenantId = String(tenant?.id);
  const dates = rows.select('sales_orders', tenantId).map(({ billDate }) => Number(billDate));
  expect(Math.max(...dates)).toBeLessThanOrEqual(now);
  expect(Math.max(...dates)).toBeGreaterThan(now - hoursSinceSale * 60 * 60 * 1000);

  for (const table of ['customers', 'products', 'sales_orders', 'sales_order_details', 'receipts']) {
    for (const record of rows.select(table, tenantId)) parseSyncRecord(table, record);
  }
  const coat = rows.select('products', tenantId).find(({ code }) => String(code).endsWith('羊毛大衣'));
  const picture = parseFirstProductImageRef(coat?.images)?.assetId ?? 'none';
  expect(existsSync(join(mediaFolder, picture))).toBe(true);
  const allocations = rows.select('settlement_allocations', tenantId, { action: 'allocate' });
  const uncovered = allocations
    .map((allocation) => readSettlement(backend, tenantId, allocation))
    .filter((verdict) => !verdict.isCovered && !verdict.message.includes('已作废'));
  expect(uncovered).toEqual([]);
  database.close();
});
