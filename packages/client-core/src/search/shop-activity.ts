/*
 * Answers when each of some products was last sold and last came in at a shop, from an index kept
 * in memory for each database. The index is first built backwards in time from the stock
 * movements, either in steps with pauses through prepareShopActivity or in one go by the first
 * read. After that a read takes in the movements with higher row numbers, then reads those
 * products anew whose movements were noted as changed or cancelled. What is kept may reach further
 * back than a read asks for, so the cutoff is applied again on the way out.
 */
import type { Database, Value } from '@marwinto/object-store';
import { DAY_MS } from '@marwinto/shared/calendar';
import { EFFECT_CANCEL_REFERENCE_TYPES_BY_TABLE, referenceFamilyOf } from '@marwinto/shared/documents';
import {
  isProductShopInboundMovementType,
  isProductShopSaleMovementType,
  productShopActivityLookbackCutoffMs,
} from '@marwinto/shared/product-identity';
import { sqlStringLiteral } from '@marwinto/shared/text';
import { BusinessReadContext } from '../reads/index.ts';
import { ChangeNotes } from '../text-search/index.ts';

/** Epoch milliseconds; 0 for none within the look-back window. */
export interface ProductShopActivity {
  readonly lastSaleAtMs: number;
  readonly lastInboundAtMs: number;
}

interface Movement {
  readonly shopId: string;
  readonly skuId: string;
  readonly productId: string;
  readonly type: string;
  readonly referenceType: string;
  readonly referenceNo: string;
  readonly occurredAt: number;
}

const CANCELLATIONS = EFFECT_CANCEL_REFERENCE_TYPES_BY_TABLE.get('stock_movements') ?? new Set<string>();
const NO_ACTIVITY: ProductShopActivity = { lastSaleAtMs: 0, lastInboundAtMs: 0 };

/**
 * Ends in "and", so a condition has to follow. In SQLite the unary plus keeps a column from being
 * looked up through an index, which leaves that choice to the appended condition, and cross join
 * keeps the movements as the outer loop. The join drops movements whose SKU has no latest,
 * undeleted row.
 */
const MOVEMENTS_SQL = `select m.shop_id as shopId, m.sku_business_id as skuId, k.product_business_id as productId,
    m.type, m.reference_type as referenceType, m.reference_no as referenceNo, m.occurred_at as occurredAt
  from stock_movements m
  cross join product_skus k on k.business_id = m.sku_business_id
  where +m.tenant_id = ? and +m.is_deleted = 0 and k.is_latest = 1 and k.is_deleted = 0 and `;
const PRODUCTS_OF_SKUS = `select distinct product_business_id as id from product_skus
  where business_id in (select value from json_each(?))`;
const IS_OF_PRODUCTS = `m.sku_business_id in (select business_id from product_skus
  where product_business_id in (select value from json_each(?)))`;
/** Reading the movements of so long a time holds up a search for a few milliseconds at most. */
const BUILD_STEP_MS = DAY_MS / 4;

/**
 * When each product was last sold and last came in, by shop. It is read once from the movements of the last months and
 * then kept up with, so that no search waits for a shop's history.
 */
class ShopActivityIndex {
  readonly tenantId: string;
  private readonly database: Database;
  private readonly withdrawals: ChangeNotes;
  private readonly deletions: ChangeNotes;
  /** The activity by shop and then by product. */
  private readonly shops = new Map<string, Map<string, ProductShopActivity>>();
  /**
   * Unset once the past has been read in full. While it is set, older activity may still be
   * lacking.
   */
  private building: Generator<void> | undefined;
  /**
   * While true, a read doesn't run the build to its end but makes do with what is there.
   */
  private isPreparing = false;
  /**
   * The highest row number taken in so far. Rows above it are read by the next refresh.
   */
  private lastMovement = 0;

  constructor(database: Database, tenantId: string) {
    this.database = database;
    this.tenantId = tenantId;
    this.withdrawals = new ChangeNotes(database, 'withdrawn_movements', [
      {
        table: 'stock_movements',
        noted: 'sku_business_id',
        columns: ['sku_business_id', 'shop_id', 'type', 'occurred_at', 'is_deleted'],
        // Other new movements only add to what is known.
        newRows: `new.reference_type in (${Array.from(CANCELLATIONS, sqlStringLiteral).join(', ')})`,
      },
    ]);
    // Notes the row numbers themselves, as lastMovement has to step back behind a deleted row.
    this.deletions = new ChangeNotes(database, 'deleted_movements', [
      { table: 'stock_movements', noted: 'rowid', columns: ['id'], newRows: '0' },
    ]);
  }

  read(
    shopId: string,
    productIds: readonly string[],
    since: number,
  ): ReadonlyMap<string, ProductShopActivity> {
    this.refresh(since);
    const ofShop = this.shops.get(shopId);
    return new Map(
      productIds.flatMap((id) => {
        // Nothing is removed from the index when it grows too old, so each time is checked against
        // the cutoff here. With a cutoff of 100, a sale at 90 and an arrival at 120 give 0 and
        // 120; had the arrival been at 95, the product would be left out.
        const { lastSaleAtMs, lastInboundAtMs } = ofShop?.get(id) ?? NO_ACTIVITY;
        const activity = {
          lastSaleAtMs: lastSaleAtMs >= since ? lastSaleAtMs : 0,
          lastInboundAtMs: lastInboundAtMs >= since ? lastInboundAtMs : 0,
        };
        return activity.lastSaleAtMs || activity.lastInboundAtMs ? [[id, activity] as const] : [];
      }),
    );
  }

  /** Reads the past movements step by step. Meanwhile searches rank by the newest ones, which are read first. */
  async prepare(since: number, pause: () => Promise<unknown>): Promise<void> {
    this.takeWithdrawals(since);
    this.isPreparing = true;
    try {
      // The field is looked up anew in each round because a search during a pause may have put a
      // fresh build in its place. One step runs without interruption, and others get their turn
      // only in the pause.
      while (this.building && !this.building.next().done) await pause();
      this.building = undefined;
    } finally {
      // Also reached when a pause fails. The unfinished build then stays, and the next read
      // completes it.
      this.isPreparing = false;
    }
  }

  private refresh(since: number): void {
    // Has to come first: it may empty the index, start a new build and move lastMovement, on which
    // the steps below rely.
    const withdrawn = this.takeWithdrawals(since);
    if (!this.isPreparing) {
      // The work is done in the condition: each call of next reads one more step, until the
      // generator is done.
      while (this.building && !this.building.next().done);
      this.building = undefined;
    }

    const newest = this.newestMovement();
    if (newest > this.lastMovement) {
      // With lastMovement 40 and a newest row 43, this reads rows 41 to 43. lastMovement moves on
      // only after they are taken in, so a failed read is tried again.
      this.takeIn(this.readMovements('m.rowid > ? and +m.occurred_at >= ?', [this.lastMovement, since]));
      this.lastMovement = newest;
    }
    if (withdrawn.length > 0) this.readAgain(withdrawn, since);
  }

  /** Answers the SKUs of which movements were withdrawn since the last call, once all are read. */
  private takeWithdrawals(since: number): readonly string[] {
    const withdrawn = this.withdrawals.take();
    // A new movement may get the row number of a deleted one.
    for (const row of this.deletions.take() ?? []) {
      // If row 57 is deleted while lastMovement is 60, it falls back to 56 and rows from 57 on are
      // read again. A row met twice does no harm where its time is already known, since takeIn
      // wants a later one.
      this.lastMovement = Math.min(this.lastMovement, Number(row) - 1);
    }
    // During a build a withdrawal forces a fresh start: the build may already have passed the time
    // of a new cancellation and would later take in the very sale it cancels. The same happens
    // when the notes give no list at all.
    const canGoOn = withdrawn && (withdrawn.length === 0 || !this.building);
    if (canGoOn) return withdrawn;
    this.shops.clear();
    // What exists by now is left to the build; only rows added later are read by their number.
    this.lastMovement = this.newestMovement();
    this.building = this.build(since);
    return [];
  }

  /** Reads from the newest to the oldest, so that a cancellation is known before what it cancels. */
  private *build(since: number): Generator<void> {
    // Shared by all steps, so a cancellation from a newer step still holds for a movement in an
    // older one.
    const withdrawn = new Set<string>();
    // Without an upper bound in the first step, movements dated ahead of the clock are included.
    let end = Number.MAX_SAFE_INTEGER;
    // Steps of six hours, each ending where the one before began, so none overlap. If the cutoff
    // lies 14 hours back, they start 6, 12 and 14 hours ago, the last being cut short by the
    // maximum below.
    for (let start = Date.now() - BUILD_STEP_MS; end > since; start -= BUILD_STEP_MS) {
      const from = Math.max(start, since);
      this.takeIn(this.readMovements('m.occurred_at >= ? and m.occurred_at < ?', [from, end]), withdrawn);
      end = from;
      yield;
    }
  }

  private readAgain(skuIds: readonly string[], since: number): void {
    const products = this.database.storage.all<{ id: string }>(PRODUCTS_OF_SKUS, [JSON.stringify(skuIds)]);
    const productIds = products.map(({ id }) => id);
    // takeIn can only move a time forward, so the old entries must go before an earlier time can
    // take their place. They go from each shop, as a changed movement may have belonged to another
    // one.
    for (const ofShop of this.shops.values()) for (const id of productIds) ofShop.delete(id);
    const condition = `${IS_OF_PRODUCTS} and +m.occurred_at >= ?`;
    this.takeIn(this.readMovements(condition, [JSON.stringify(productIds), since]));
  }

  private takeIn(movements: readonly Movement[], withdrawn = new Set<string>()): void {
    // Cancellations are gathered in a pass of their own because the query gives its rows no order.
    for (const movement of movements) {
      if (CANCELLATIONS.has(movement.referenceType)) withdrawn.add(effectKeyOf(movement));
    }
    for (const movement of movements) {
      if (CANCELLATIONS.has(movement.referenceType)) continue;
      const isSale = isProductShopSaleMovementType(movement.type);
      if (!isSale && !isProductShopInboundMovementType(movement.type)) continue;
      const { shopId, productId, occurredAt } = movement;
      const ofShop = this.shops.get(shopId) ?? new Map<string, ProductShopActivity>();
      this.shops.set(shopId, ofShop);
      const known = ofShop.get(productId) ?? NO_ACTIVITY;
      const field = isSale ? 'lastSaleAtMs' : 'lastInboundAtMs';
      // The latest time wins, in whatever order the rows come.
      if (occurredAt <= known[field] || withdrawn.has(effectKeyOf(movement))) continue;
      // A new object is stored, as known may be the shared NO_ACTIVITY, which must stay at zero.
      ofShop.set(productId, { ...known, [field]: occurredAt });
    }
  }

  private readMovements(condition: string, params: readonly Value[]): readonly Movement[] {
    return this.database.storage.all<Movement>(MOVEMENTS_SQL + condition, [this.tenantId, ...params]);
  }

  private newestMovement(): number {
    const sql = 'select max(rowid) as id from stock_movements';
    // The maximum of an empty table is null, which counts as 0, below the first row number SQLite
    // gives by itself.
    return this.database.storage.first<{ id: number | null }>(sql)?.id ?? 0;
  }
}

/** A cancellation and what it cancels have the same key. */
function effectKeyOf({ shopId, skuId, referenceNo, referenceType }: Movement): string {
  return [shopId, skuId, referenceNo, referenceFamilyOf(referenceType)].join(' ');
}

/** A database holds one tenant's shops. */
const indexes = new WeakMap<Database, ShopActivityIndex>();

/**
 * Another tenant on the same database replaces the index, and the next read or preparation builds
 * it from nothing.
 */
function activityIndexOf(database: Database, tenantId: string): ShopActivityIndex {
  const known = indexes.get(database);
  if (known?.tenantId === tenantId) return known;
  const index = new ShopActivityIndex(database, tenantId);
  indexes.set(database, index);
  return index;
}

/**
 * Does the long first read ahead of time, calling pause between steps. Searches work without it,
 * but the first one then reads the whole look-back window itself.
 */
export function prepareShopActivity(
  database: Database,
  tenantId: string,
  pause: () => Promise<unknown>,
): Promise<void> {
  const since = productShopActivityLookbackCutoffMs(Date.now());
  return activityIndexOf(database, tenantId).prepare(since, pause);
}

export class ProductShopActivityRepository {
  private readonly database: Database;
  private readonly reads: BusinessReadContext;

  constructor(database: Database, reads = new BusinessReadContext(database)) {
    this.database = database;
    this.reads = reads;
  }

  /** Products without activity are left out. */
  readBySpu(
    tenantId: string,
    shopId: string,
    productBusinessIds: readonly string[],
    nowMs: number,
  ): Promise<ReadonlyMap<string, ProductShopActivity>> {
    // Repeated and empty ids are dropped before the lookup.
    const ids = [...new Set(productBusinessIds)].filter((id) => id !== '');
    const since = productShopActivityLookbackCutoffMs(nowMs);
    return this.reads.withConsistentRead(() =>
      activityIndexOf(this.database, tenantId).read(shopId, ids, since),
    );
  }
}
