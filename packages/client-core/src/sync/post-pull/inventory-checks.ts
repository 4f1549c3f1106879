import { type AnyRow, type Database, eq, type Model, type RowOf } from '@marwinto/object-store';
import { toQuantityTicks } from '@marwinto/shared/money';
import {
  evaluateInventoryCheckSnapshots,
  type InventorySnapshotMovement,
  inventoryShopSkuKey,
  isDeleteInducedInventoryCheckRemark,
} from '@marwinto/shared/stock';
import { fetchInFieldChunks, Product, ProductSku, StockMovement } from '../../database/index.ts';
import { createLogger } from '../../diagnostics/index.ts';
import { archiveRecordsBeforeDestructiveCleanup } from '../conflict-archive/index.ts';
import { readPendingRows } from '../helpers/index.ts';
import {
  applyDbMutationPlanWithConflictRecording,
  emptyDbMutationPlan,
  runSyncMutationWrite,
} from '../mutation-plan/index.ts';
import { noticeOfRow, writeWithSyncNotices } from '../notices/index.ts';
import { billKey, fetchPendingChecks, type PendingInventoryCheck } from './pending-checks.ts';

const DRIFTED = '盘点后库存已被其他设备改动，本次盘点未保存，请重新盘点';

const log = createLogger('InventoryCheckSnapshotDriftDiscard');

/**
 * A count corrects the stock by what it found beyond the books. When goods have moved elsewhere meanwhile, the books that it
 * was compared with were wrong, and the goods must be counted again.
 */
export async function discardPendingInventoryChecksWithSnapshotDrift(
  database: Database,
): Promise<{ readonly discarded: number; readonly destroyedRows: number }> {
  const checks = fetchPendingChecks(database);
  const ofShops = Map.groupBy(checks, ({ header }) => inventoryShopSkuKey(header.tenant_id, header.shop_id));
  const stale = [...ofShops.values()].flatMap((ofShop) => findStaleChecks(database, ofShop));
  if (stale.length === 0) return { discarded: 0, destroyedRows: 0 };

  const records = stale.flatMap((check) => modelsOf(database, check));
  const archive = await archiveRecordsBeforeDestructiveCleanup({
    records,
    reason: 'inventory_check_snapshot_drift_discard',
  });
  const notices = stale.map(({ header }) =>
    noticeOfRow('inventory_checks', header, DRIFTED, archive?.archiveId),
  );
  const plan = { ...emptyDbMutationPlan(), destroyRecords: records };
  await runSyncMutationWrite(database, () =>
    writeWithSyncNotices(database, notices, () => applyDbMutationPlanWithConflictRecording(database, plan)),
  );
  const result = { discarded: stale.length, destroyedRows: records.length };
  log.warn('[PULL] Discarded stale local inventory checks before push', result);
  return result;
}

function modelsOf(database: Database, { header, details, movements }: PendingInventoryCheck): Model[] {
  const rows: readonly (readonly [table: string, row: AnyRow])[] = [
    ['inventory_checks', header],
    ...details.map((row) => ['inventory_check_details', row] as const),
    ...movements.map((row) => ['stock_movements', row] as const),
  ];
  return rows.map(([table, row]) => database.collectionNamed(table).modelOf(row));
}

/** Of one shop. */
function findStaleChecks(
  database: Database,
  checks: readonly PendingInventoryCheck[],
): PendingInventoryCheck[] {
  const { baseTicksByShopSku, localNonCheckMovements } = buildBaselineState(database, checks);
  const { rejectedCheckIds } = evaluateInventoryCheckSnapshots({
    baseTicksByShopSku,
    nonCheckMovements: localNonCheckMovements,
    checks: checks.map(({ header, details }) => ({
      id: header.id,
      billNo: header.bill_no,
      shopId: header.shop_id,
      timestampMs: header.created_at,
      details: details.map((detail) => ({
        shopId: header.shop_id,
        skuBusinessId: detail.sku_business_id,
        productBusinessId: detail.product_business_id,
        bookQuantity: detail.book_quantity,
        actualQuantity: detail.actual_quantity,
      })),
    })),
  });
  const rejected = new Set(rejectedCheckIds);
  const stale = checks.filter(({ header }) => rejected.has(header.id));
  const needed = resolveProtectedDeleteInducedCheckIds(database, stale);
  return stale.filter(({ header }) => !needed.has(header.id));
}

interface Baseline {
  /** What the server's movements add up to. */
  readonly baseTicksByShopSku: ReadonlyMap<string, number>;
  readonly localNonCheckMovements: readonly InventorySnapshotMovement[];
}

/** The stock of the counted SKUs without the checks that are judged. */
export function buildBaselineState(database: Database, checks: readonly PendingInventoryCheck[]): Baseline {
  const [first] = checks;
  const skuIds = checks.flatMap(({ details }) => details.map(({ sku_business_id }) => sku_business_id));
  const movements = first
    ? fetchInFieldChunks(database, StockMovement, 'sku_business_id', skuIds, [
        eq('tenant_id', first.header.tenant_id),
        eq('shop_id', first.header.shop_id),
        eq('is_deleted', false),
      ])
    : [];
  const judged = new Set(checks.flatMap((check) => check.movements.map(({ id }) => id)));
  const cancelledBills = new Set(
    movements.filter((row) => row._status === 'synced' && isCancellation(row)).map(keyOfBill),
  );
  const base = new Map<string, number>();
  const local: InventorySnapshotMovement[] = [];
  for (const row of movements) {
    if (judged.has(row.id)) continue;
    if (row._status === 'synced') {
      const key = inventoryShopSkuKey(row.shop_id, row.sku_business_id);
      base.set(key, (base.get(key) ?? 0) + toQuantityTicks(row.quantity));
    } else if (!isCancellation(row) || !cancelledBills.has(keyOfBill(row))) {
      local.push({
        id: row.id,
        shopId: row.shop_id,
        skuBusinessId: row.sku_business_id,
        quantity: row.quantity,
        timestampMs: row.created_at,
      });
    }
  }
  return { baseTicksByShopSku: base, localNonCheckMovements: local };
}

function isCancellation({ reference_type }: RowOf<StockMovement>): boolean {
  return reference_type === 'inventory_check_cancellation';
}

function keyOfBill({ tenant_id, reference_no }: RowOf<StockMovement>): string {
  return billKey(tenant_id, reference_no);
}

/** The checks that empty the stock of goods whose deletion has yet to be pushed: the server would refuse it without them. */
export function resolveProtectedDeleteInducedCheckIds(
  database: Database,
  checks: readonly PendingInventoryCheck[],
): ReadonlySet<string> {
  const induced = checks.filter(({ header }) => isDeleteInducedInventoryCheckRemark(header.remark));
  if (induced.length === 0) return new Set();
  const products = deletedBusinessIds(readPendingRows(database, Product));
  const skus = deletedBusinessIds(readPendingRows(database, ProductSku));
  return new Set(
    induced
      .filter(({ details }) =>
        details.some((row) => products.has(row.product_business_id) || skus.has(row.sku_business_id)),
      )
      .map(({ header }) => header.id),
  );
}

function deletedBusinessIds(
  rows: readonly Pick<RowOf<Product>, 'business_id' | 'is_deleted'>[],
): ReadonlySet<unknown> {
  return new Set(rows.filter(({ is_deleted }) => is_deleted).map(({ business_id }) => business_id));
}
