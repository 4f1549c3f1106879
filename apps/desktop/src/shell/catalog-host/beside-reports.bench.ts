import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { PurchaseImageInput } from '@marwinto/shared/bridge';
import { report, summarise } from '@marwinto/tools/bench';
import { cachedShopFile } from '@marwinto/tools/shop';
import { writeLargeCatalog } from '../../../e2e/large-business.ts';
import { createCatalogReader } from './catalog-reader.ts';
import { currentGeneration, openCatalogDirectory } from './generation.ts';
import { runIn, serveCustomers, type Times } from './testing/customers.ts';

/** Times a cashier while reports of a year are read and a delivery note is matched, and the same work alone. */

const SIZE = { skus: 100_000, movements: 1_000_000 };
const ROUNDS = 6;
const ROUND_MS = 4000;
/** The rows of a photographed delivery note. */
const NOTE_ROWS = 100;

const home = mkdtempSync(join(tmpdir(), 'beside-reports-'));
const { tenantId, ownerId: userId, shopIds, walkInCustomerId: customerId } = cachedShopFile(SIZE);
const retailSettlement = { enabled: false, everEnabled: false };
const place = { tenantId, userId, shopId: shopIds[0] ?? '' };
const scope = { ...place, online: true, permissions: ['*'], retailSettlement };
const folder = currentGeneration(openCatalogDirectory(home, scope));
mkdirSync(folder, { recursive: true });
await writeLargeCatalog(join(folder, 'catalog.db'), SIZE, [['sync.last-pulled-at', String(Date.now())]]);

const readCatalog = createCatalogReader({ program: join(import.meta.dirname, '../../worker/main.ts') });
const run = runIn(readCatalog, home, scope);
const counter = { run, customerId, goods: await findGoods() };
const year = await findLastYear();
const note = await readNote();
const matching: number[] = [];
await serveCustomers(counter, sleep(ROUND_MS));

// Measured in turns, so that a busy moment of the machine falls on both.
const alone: Times = { search: [], scan: [], sale: [], ticket: [] };
const beside: Times = { search: [], scan: [], sale: [], ticket: [] };
for (let round = 0; round < ROUNDS; round++) {
  add(alone, await serveCustomers(counter, sleep(ROUND_MS)));
  add(beside, await serveCustomers(counter, readReports()));
}
for (const [name, duty] of [
  ['a keystroke', 'search'],
  ['a scan', 'scan'],
  ['a sale', 'sale'],
] as const) {
  report(`${name} beside a year's reports`, summarise(beside[duty]), {
    beside: { name: 'alone', measured: summarise(alone[duty]) },
    maxRatio: 1.2,
  });
}
report(`a note of ${NOTE_ROWS} rows, matched beside sales`, summarise(matching), { maxMs: 300 });
await readCatalog.close();
rmSync(home, { recursive: true });

async function findGoods(): Promise<{ readonly productId: string; readonly barcode: string }> {
  const { products } = await run('searchProducts', '', { limit: 100 });
  const found = products.find(({ specMode, barcode }) => specMode === 'single' && barcode);
  if (!found?.barcode) throw new Error('The shop has no goods with a hang tag');
  return { productId: found.businessId, barcode: found.barcode };
}

async function findLastYear(): Promise<{ readonly startDay: string; readonly endDay: string }> {
  const { rows } = await run('listDocumentTimeline', { keyword: '', hideVoided: true, offset: 0, limit: 1 });
  const endDay = rows[0]?.dayKey ?? '';
  return { startDay: `${Number(endDay.slice(0, 4)) - 1}${endDay.slice(4)}`, endDay };
}

async function readReports(): Promise<void> {
  await run('readBusinessReports', year);
  await run('readSellerRanking', year);
  await run('purchaseBreakdown', year);
  await run('staffDocuments', { ...year, staffId: userId });
  await scrollThroughStatement();
  const start = performance.now();
  const { matches } = await run('matchPurchaseImage', note);
  matching.push(performance.now() - start);
  if (!matches.some(Boolean)) throw new Error('Nothing was matched');
}

async function scrollThroughStatement(): Promise<void> {
  let part = await run('readPartnerStatement', 'customer', customerId, { limit: 30 });
  while (part.hasMore) {
    const after = part.flows.at(-1);
    part = await run('readPartnerStatement', 'customer', customerId, { limit: 100, after });
  }
}

async function readNote(): Promise<PurchaseImageInput> {
  const pages = ['', '春', '秋'].map((keyword) => run('searchProducts', keyword, { limit: 50 }));
  const goods = (await Promise.all(pages)).flatMap(({ products }) => products);
  const rows = goods
    .slice(0, NOTE_ROWS)
    .map(({ code, costPrice }) => ({ code, unitPrice: costPrice, rawQuantity: 12 }));
  if (rows.length < NOTE_ROWS) throw new Error(`The shop has only ${rows.length} goods for the note`);
  return { supplierId: '', rows };
}

function add(times: Times, more: Times): void {
  for (const duty of ['search', 'scan', 'sale', 'ticket'] as const) times[duty].push(...more[duty]);
}
