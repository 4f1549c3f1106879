import { performance } from 'node:perf_hooks';
import { report, summarise } from '@marwinto/tools/bench';
import { openShop } from '@marwinto/tools/shop';
import { prepareProductSearch } from '../search/index.ts';
import { matchPurchaseImage } from './index.ts';

/** A photographed delivery note of 100 rows is matched, in the worker that also sells. */

const ROWS = 100;
const ROUNDS = 20;

const { database, tenantId, shopIds, close } = openShop({ skus: 100_000, movements: 1_000_000 });
const [shopId = ''] = shopIds;
const scope = { online: true, tenantId, shopId, userId: 'u', permissions: ['*'] };
await prepareProductSearch(database, tenantId, async () => {});

const [supplier] = database.storage.all<{ id: string }>(
  `select supplier_id as id from product_suppliers group by 1 order by count(*) desc limit 1`,
);
const goods = database.storage.all<{ code: string; cost: number }>(
  `select code, cost_price as cost from products where is_latest = 1 and is_deleted = 0 order by id limit ?`,
  [ROWS * ROUNDS],
);
const times: number[] = [];
for (let round = 0; round < ROUNDS; round++) {
  const rows = goods
    .slice(round * ROWS, (round + 1) * ROWS)
    .map(({ code, cost }) => ({ code, unitPrice: cost, rawQuantity: 12, rawUnit: '件' }));
  const start = performance.now();
  const { matches } = matchPurchaseImage(database, scope, { supplierId: supplier?.id ?? '', rows });
  times.push(performance.now() - start);
  if (!matches.some(Boolean)) throw new Error('Nothing was matched');
}
report(`match a photographed note of ${ROWS} rows`, summarise(times), { maxMs: 300 });
close();
