import type { Database, Storage } from '@marwinto/object-store';
import {
  buildShopSkuKey,
  type CostMovement,
  calculateMovingAverageCost,
  compareCostMovements,
  hasOpenStock,
  type KnownCostState,
  type OpeningStock,
  readOpeningStock,
  resolveOpeningCost,
  withOpeningCost,
} from '@marwinto/shared/cost';
import { skuPriceOnFile } from '@marwinto/shared/pricing';
import type { Pause } from '../database/index.ts';
import { writeDerivedChunks } from './derived-rows.ts';

/**
 * The average cost of goods follows from all their movements in order. So that a sale needn't go through them, what the
 * older ones have left is stored for each SKU and shop, and only the newest are gone through again. These take in
 * whatever arrives late from other devices; a movement that is dated back further costs one walk through them all.
 *
 * Triggers forget what is stored as soon as anybody changes a movement that it contains.
 */

const TABLE = 'stock_cost_checkpoints';
/** How many of the newest movements are left out of a checkpoint, and how many make a new one due. */
const NEWEST = 50;
const DUE = 100;
const SKUS_PER_WRITE = 100;

/** The movements of some SKUs in one shop that are to be gone through, and where they go on from. */
export interface StockCostLedger {
  readonly movements: readonly CostMovement[];
  readonly initialStates: readonly KnownCostState[];
}

export interface StockCostScope {
  readonly tenantId: string;
  readonly shopId: string;
  readonly skuBusinessIds: readonly string[];
}

interface StoredMovement extends CostMovement {
  readonly row: number;
  readonly id: string;
}

interface Checkpoint extends KnownCostState {
  /** The last movement that the state contains. */
  readonly place: Pick<StoredMovement, 'at' | 'type' | 'createdAt' | 'id'>;
  /** The last row that was there. */
  readonly lastRow: number;
  /** The rows up to there that the state doesn't contain. */
  readonly newest: readonly number[];
  readonly opening: OpeningStock;
  /** The state holds as long as opening stock is still taken to have cost this. */
  readonly openingCost: number | null;
}

interface SkuLedger {
  readonly checkpoint: Checkpoint | undefined;
  readonly movements: readonly StoredMovement[];
  readonly openingCost: number | null;
}

export function readStockCostLedger(database: Database, scope: StockCostScope): StockCostLedger {
  const ledgers = [...readLedgers(database.storage, scope).values()];
  return {
    movements: ledgers.flatMap(({ movements, openingCost }) => withOpeningCost(movements, openingCost)),
    initialStates: ledgers.flatMap(({ checkpoint }) => checkpoint ?? []),
  };
}

/** Takes older movements into the checkpoints of SKUs that have many new ones. Only inside a transaction. */
export function updateStockCosts({ storage }: Database, scope: StockCostScope): void {
  createTable(storage);
  const skuBusinessIds = skusWithMany(storage, scope);
  for (const [skuBusinessId, { checkpoint, movements, openingCost }] of readLedgers(storage, {
    ...scope,
    skuBusinessIds,
  })) {
    if (movements.length <= DUE) continue;
    const sorted = movements.toSorted(compareCostMovements);
    const contained = sorted.slice(0, -NEWEST);
    const place = contained.at(-1);
    if (!place) continue;
    const costs = calculateMovingAverageCost({
      movements: withOpeningCost(contained, openingCost),
      initialStates: checkpoint && [checkpoint],
    });
    const key = buildShopSkuKey(scope.shopId, skuBusinessId);
    storage.run(`replace into ${TABLE} values (?, ?, ?, ?)`, [
      scope.tenantId,
      skuBusinessId,
      scope.shopId,
      JSON.stringify({
        shopId: scope.shopId,
        skuBusinessId,
        qty: costs.onHandQtyByShopSku.get(key) ?? 0,
        avgCost: costs.avgCostByShopSku.get(key) ?? 0,
        value: costs.valueByShopSku.get(key) ?? 0,
        hasCostBasis: costs.hasCostBasisByShopSku.get(key) ?? false,
        place: { at: place.at, type: place.type, createdAt: place.createdAt, id: place.id },
        lastRow: Math.max(checkpoint?.lastRow ?? 0, ...movements.map(({ row }) => row)),
        newest: sorted.slice(-NEWEST).map(({ row }) => row),
        opening: readOpeningStock(contained, checkpoint?.opening),
        openingCost,
      } satisfies Checkpoint),
    ]);
  }
}

/** The SKUs with many movements. Most have few, which the index tells without a look at the rows. */
function skusWithMany(storage: Storage, { tenantId, shopId, skuBusinessIds }: StockCostScope): string[] {
  const rows = storage.all<{ id: string }>(
    `select distinct sku.value as id from json_each(?1) as sku
    where exists (
      select 1 from ${TABLE} where tenant_id = ?2 and sku_business_id = sku.value and shop_id = ?3
    ) or exists (
      select 1 from stock_movements
      where tenant_id = ?2 and sku_business_id = sku.value and shop_id = ?3 limit 1 offset ${DUE}
    )`,
    [JSON.stringify(skuBusinessIds), tenantId, shopId],
  );
  return rows.map(({ id }) => id);
}

/** Goes through all goods of a tenant, so that not even their first sale has to. Others have their turn in between. */
export async function prepareStockCosts(database: Database, tenantId: string, pause?: Pause): Promise<void> {
  const sql = `select shop_id as shopId, sku_business_id as skuId from sku_inventory_balances where tenant_id = ?`;
  const stocked = database.storage.all<{ shopId: string; skuId: string }>(sql, [tenantId]);
  for (const [shopId, balances] of Map.groupBy(stocked, (balance) => balance.shopId)) {
    const update = (skuBusinessIds: readonly string[]) => {
      updateStockCosts(database, { tenantId, shopId, skuBusinessIds });
      return skuBusinessIds.length;
    };
    const skuIds = balances.map(({ skuId }) => skuId);
    await writeDerivedChunks(database, skuIds, SKUS_PER_WRITE, update, pause);
  }
}

function readLedgers(storage: Storage, scope: StockCostScope): Map<string, SkuLedger> {
  const skuBusinessIds = [...new Set(scope.skuBusinessIds)];
  const checkpoints = readCheckpoints(storage, { ...scope, skuBusinessIds });
  const newer = readMovements(storage, scope, skuBusinessIds, checkpoints);
  const open = skuBusinessIds.filter((id) => hasOpenStock(newer.get(id) ?? [], checkpoints.get(id)?.opening));
  const onFile = readCostsOnFile(storage, scope.tenantId, open);
  const ledgerOf = (id: string, movements: readonly StoredMovement[] = [], checkpoint?: Checkpoint) => {
    const openingCost = resolveOpeningCost(movements, onFile.get(id), checkpoint?.opening);
    return { checkpoint, movements, openingCost };
  };
  const ledgers = new Map<string, SkuLedger>(
    skuBusinessIds.map((id) => [id, ledgerOf(id, newer.get(id), checkpoints.get(id))]),
  );
  const outdated = Array.from(ledgers).flatMap(([id, ledger]) => (isOutdated(ledger) ? [id] : []));
  for (const [id, movements] of readMovements(storage, scope, outdated, new Map())) {
    ledgers.set(id, ledgerOf(id, movements));
  }
  return ledgers;
}

function isOutdated({ checkpoint, movements, openingCost }: SkuLedger): boolean {
  if (!checkpoint) return false;
  const { place } = checkpoint;
  return (
    openingCost !== checkpoint.openingCost ||
    movements.some((movement) => compareCostMovements(movement, place) < 0)
  );
}

function readCheckpoints(storage: Storage, scope: StockCostScope): Map<string, Checkpoint> {
  if (!hasTable(storage)) return new Map();
  const rows = storage.all<{ id: string; checkpoint: string }>(
    `select sku_business_id as id, checkpoint from ${TABLE}
    where tenant_id = ? and sku_business_id in (select value from json_each(?)) and shop_id = ?
      -- Older programs knew less of opening stock without a cost.
      and checkpoint -> '$.opening.others' is not null`,
    [scope.tenantId, JSON.stringify(scope.skuBusinessIds), scope.shopId],
  );
  return new Map(rows.map(({ id, checkpoint }) => [id, JSON.parse(checkpoint) as Checkpoint]));
}

const MOVEMENT = `m.rowid as row, m.id, m.shop_id as shopId, m.sku_business_id as skuBusinessId, m.type, m.quantity,
  m.unit_cost as unitCost, m.total_cost as totalCost, m.occurred_at as at, m.created_at as createdAt`;

/** The movements that the checkpoints don't contain, by SKU. The row closes the index, so older ones aren't looked at. */
function readMovements(
  storage: Storage,
  { tenantId, shopId }: StockCostScope,
  skuBusinessIds: readonly string[],
  checkpoints: ReadonlyMap<string, Checkpoint>,
): Map<string, StoredMovement[]> {
  if (skuBusinessIds.length === 0) return new Map();
  const skus = skuBusinessIds.map((id) => [id, checkpoints.get(id)?.lastRow ?? 0]);
  const newest = skuBusinessIds.flatMap((id) => (checkpoints.get(id)?.newest ?? []).map((row) => [id, row]));
  const movements = storage.all<StoredMovement>(
    `select ${MOVEMENT}
    from json_each(?1) as sku cross join stock_movements as m
    where m.tenant_id = ?2 and m.sku_business_id = sku.value ->> 0 and m.shop_id = ?3 and m.rowid > sku.value ->> 1
      and m.is_deleted = 0
    union all
    select ${MOVEMENT}
    from json_each(?4) as known cross join stock_movements as m
    where m.rowid = known.value ->> 1 and +m.sku_business_id = known.value ->> 0
      and +m.tenant_id = ?2 and +m.shop_id = ?3 and m.is_deleted = 0`,
    [JSON.stringify(skus), tenantId, shopId, JSON.stringify(newest)],
  );
  return Map.groupBy(movements, ({ skuBusinessId }) => skuBusinessId);
}

function readCostsOnFile(storage: Storage, tenantId: string, skuIds: readonly string[]): Map<string, number> {
  if (skuIds.length === 0) return new Map();
  const rows = storage.all<{ id: string; skuCost: number | null; productCost: number | null }>(
    `select sku.business_id as id, sku.cost_price as skuCost, product.cost_price as productCost
    from product_skus as sku left join products as product on product.tenant_id = sku.tenant_id
      and product.business_id = sku.product_business_id and product.is_latest = 1 and product.is_deleted = 0
    where sku.tenant_id = ? and sku.business_id in (select value from json_each(?))
      and sku.is_latest = 1 and sku.is_deleted = 0`,
    [tenantId, JSON.stringify(skuIds)],
  );
  return new Map(
    rows.flatMap(({ id, skuCost, productCost }) => {
      const cost = skuPriceOnFile(skuCost, productCost);
      return cost === null ? [] : [[id, cost] as const];
    }),
  );
}

function hasTable(storage: Storage): boolean {
  return storage.first('select 1 from sqlite_master where name = ?', [TABLE]) !== null;
}

const COUNTED = [
  'tenant_id',
  'shop_id',
  'sku_business_id',
  'type',
  'quantity',
  'unit_cost',
  'total_cost',
  'occurred_at',
  'created_at',
  'is_deleted',
];

/** The table belongs to the file, like its triggers: a change counts even while nobody asks for costs. */
function createTable(storage: Storage): void {
  if (hasTable(storage)) return;
  storage.run(
    `create table ${TABLE}
    (tenant_id text, sku_business_id text, shop_id text, checkpoint text not null,
      primary key (tenant_id, sku_business_id, shop_id)) without rowid`,
  );
  const forget = (movement: 'old' | 'new', condition = '') => `delete from ${TABLE}
    where tenant_id = ${movement}.tenant_id and sku_business_id = ${movement}.sku_business_id
      and shop_id = ${movement}.shop_id and checkpoint ->> 'lastRow' >= old.rowid ${condition};`;
  const unlessNewest = `and not exists (select 1 from json_each(checkpoint, '$.newest') where value = old.rowid)`;
  const changed = COUNTED.map((column) => `old.${column} is not new.${column}`).join(' or ');
  storage.run(
    `create trigger ${TABLE}_changed after update of ${COUNTED.join(', ')} on stock_movements
    when ${changed} begin ${forget('old', unlessNewest)} ${forget('new', unlessNewest)} end`,
  );
  // Another movement can get the number of a deleted row.
  storage.run(`create trigger ${TABLE}_deleted after delete on stock_movements begin ${forget('old')} end`);
}
