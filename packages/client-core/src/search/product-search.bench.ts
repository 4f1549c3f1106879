import { performance } from 'node:perf_hooks';
import { setImmediate } from 'node:timers/promises';
import { type Measured, report, summarise } from '@marwinto/tools/bench';
import { type OpenShop, openShop } from '@marwinto/tools/shop';
import { createDatabaseLocalStorage } from '../database/index.ts';
import {
  bindProjectionHintStorage,
  InventoryProjectionService,
  PartnerAccountProjectionService,
} from '../projections/index.ts';
import { lookupBarcodeScanCandidates, resolveLiveBarcodeIdentity } from './hang-tag.ts';
import { searchPartnerPage } from './partners.ts';
import { prepareProductSearch } from './prepare.ts';
import { ProductSearchService } from './product-search.ts';

/** The keywords that a cashier types, key by key, at the counter of a shop with years of history. */

const QUICK_CATALOGUE = { limit: 30, searchScene: 'selection', inputSource: 'keyboard' } as const;
const FILTERS = { status: 'active', browseAll: true } as const;
const KEYWORDS = {
  'in Chinese': ['连衣裙', '碎花', '牛仔裤', '羊毛大衣', '半身裙', '春', '打底衫', '儿童'],
  'that only sound alike': ['连一群', '牛崽裤', '养毛大衣', '搭底衫'],
  'in pinyin': ['lianyiqun', 'lian', 'suihua', 'lyq', 'nzk', 'dadi', 'ymdy', 'l'],
  'of style numbers': ['1962', '4526', '25', '夏4700', '冬2554', '6', '301', '1046圆领'],
  'of colours and barcodes': ['墨绿色', '690000004', '浅灰', '3XL'],
};
const CUSTOMERS = ['广州', '138', 'hj', 'hejing', '何京', '刘'];
const ROUNDS = 12;

const large = await openCounter(openShop({ skus: 100_000, movements: 1_000_000 }));
const small = await openCounter(openShop({ skus: 100_000, movements: 100_000 }));
report('longest step of the preparation', summarise([large.longestStepMs]));

for (const [kind, keywords] of Object.entries(KEYWORDS)) {
  const times: Record<'large' | 'small', number[]> = { large: [], small: [] };
  for (const keyword of rounds(keywords)) {
    // Both shops take turns, so that a busy moment of the machine falls on both.
    times.large.push(await timeOf(() => large.search(keyword)));
    times.small.push(await timeOf(() => small.search(keyword)));
  }
  const beside = { name: 'with a tenth of the history', measured: summarise(times.small) };
  reportTimes(`search ${kind}`, times.large, 15, 40, beside);
}
const afterChange: number[] = [];
for (const keyword of rounds(KEYWORDS['in Chinese'])) {
  large.changeProduct();
  afterChange.push(await timeOf(() => large.search(keyword)));
}
reportTimes('search after a product was changed', afterChange, 40, 60);

const scans: number[] = [];
for (let place = 0; place < 500; place++) scans.push(await timeOf(() => large.scan(place)));
reportTimes('look up a scanned barcode', scans, 5, 5);

const customers: number[] = [];
for (const keyword of rounds(CUSTOMERS)) customers.push(await timeOf(() => large.findCustomer(keyword)));
reportTimes('find a customer', customers, 15, 40);

large.close();
small.close();

async function openCounter({ database, tenantId, shopIds, close }: OpenShop) {
  const { storage } = database;
  const newest = storage.first<{ at: number }>('select max(occurred_at) as at from stock_movements');
  // The generated history ends some time ago.
  Date.now = () => newest?.at ?? 0;
  storage.run(`update products set barcode = 'B' || rowid`);
  bindProjectionHintStorage(database, createDatabaseLocalStorage(database));
  await new InventoryProjectionService(database).initialBuildForTenant(tenantId);
  await new PartnerAccountProjectionService(database).initialBuildForTenant(tenantId);

  let longestStepMs = 0;
  let start = performance.now();
  await prepareProductSearch(database, tenantId, async () => {
    longestStepMs = Math.max(longestStepMs, performance.now() - start);
    await setImmediate();
    start = performance.now();
  });
  const [shopId = ''] = shopIds;
  return {
    close,
    longestStepMs,
    search: (keyword: string) =>
      new ProductSearchService(database, tenantId).search({ ...QUICK_CATALOGUE, shopId, keyword }, FILTERS),
    changeProduct: () =>
      storage.run('update products set code = code where id = (select id from products limit 1)'),
    scan: (place: number) => {
      const barcode = `b${place + 1}`;
      const match = resolveLiveBarcodeIdentity(
        barcode,
        lookupBarcodeScanCandidates(database, tenantId, [barcode]),
      );
      if (match.kind !== 'hit') throw new Error(`${barcode} was not found`);
    },
    findCustomer: (keyword: string) =>
      searchPartnerPage(database, {
        entity: 'customers',
        tenantId,
        shopId,
        keyword,
        offset: 0,
        limit: 50,
        sortMode: 'debtDesc',
        pinDefaultCustomer: true,
      }),
  };
}

function rounds(keywords: readonly string[]): readonly string[] {
  return Array.from({ length: ROUNDS }, () => keywords).flat();
}

async function timeOf(work: () => unknown): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

function reportTimes(
  name: string,
  times: readonly number[],
  medianMs: number,
  slowMs: number,
  beside?: { readonly name: string; readonly measured: Measured },
): void {
  report(name, summarise(times), { maxMs: medianMs, ...(beside && { beside }) });
  const slow = times.toSorted((a, b) => a - b)[Math.floor(times.length * 0.95)] ?? Number.NaN;
  report(`${name}, 95th percentile`, { median: slow, fastest: slow }, { maxMs: slowMs });
}
