import { setImmediate } from 'node:timers/promises';
import type { Database } from '@marwinto/object-store';
import { toQuantityTicks } from '@marwinto/shared/money';
import { assertInventoryCheckForPersistence } from '@marwinto/shared/validation';
import type { StockWriteCostPolicyService } from '../../cost/index.ts';
import {
  type DbTransaction,
  forEachChunk,
  InventoryCheck,
  ProductSku,
  StockMovement,
  ValidationError,
} from '../../database/index.ts';
import {
  type BaseOrderService,
  type EventStore,
  type LoadedLineSnapshot,
  loadDocumentLineSnapshotsBySkuBusinessIds,
} from '../../documents/index.ts';
import { queryInventoryBySkuBusinessIds } from '../../reads/index.ts';
import {
  assertInventoryProductQuantity,
  type CartItem,
  type SkuMaterializer,
} from '../../sku-materialisation/index.ts';
import { mapInSlices } from '../long-lists.ts';
import {
  buildInventoryCheckSubmitDetailsFromMaterialized,
  InventoryCheckNoDifferenceError,
  type InventoryCheckSubmitDetail,
} from './details.ts';
import { beginInventoryCheck, type InventoryCheckHeader } from './prepare.ts';

export interface InventoryCheckHeaderInput extends InventoryCheckHeader {
  readonly permissions?: readonly string[] | undefined;
}

/** The counted goods: SKUs as they are, or lines that may name colours and sizes the catalogue lacks. */
export type InventoryCheckSource =
  readonly InventoryCheckSubmitDetail[] | { readonly items: readonly CartItem[] };

export interface InventoryCheckDependencies {
  readonly database: Database;
  readonly eventStore: EventStore;
  readonly skuMaterializer: Pick<SkuMaterializer, 'ensureSkuEntities'>;
  readonly costPolicy: Pick<
    StockWriteCostPolicyService,
    'getBatchFallbackUnitCosts' | 'applyMaterializedBaselines'
  >;
}

interface CheckReads extends Pick<BaseOrderService, 'checkDuplicateBillNo'> {
  loadInventoryCheckCosts(
    tenantId: string,
    shopId: string,
    skuBusinessIds: readonly string[],
  ): Map<string, number>;
}

export interface NewCheck {
  readonly check: InventoryCheck;
  /** Compares the books once more, if any goods have moved since. */
  readonly assertBooksStillUnchanged: () => void;
}

/** This many SKUs are read at a time, so that the counter goes on in between. */
const SKUS_AT_ONCE = 500;

/** Adds all rows of a new check, and refuses it when the stock has moved since it was counted. */
export async function addNewCheck(
  dependencies: InventoryCheckDependencies & { readonly service: CheckReads },
  tenantId: string,
  header: InventoryCheckHeaderInput,
  source: InventoryCheckSource,
  transaction: DbTransaction,
): Promise<NewCheck> {
  const { database, eventStore, costPolicy, service } = dependencies;
  const { shopId, billNo } = header;
  const isGiven = !('items' in source);
  const details = isGiven
    ? source
    : await materializeDetails(dependencies, { tenantId, shopId }, source.items, transaction);
  assertInventoryCheckForPersistence(header, details);
  service.checkDuplicateBillNo(InventoryCheck, billNo, tenantId);

  const movements = database.collection(StockMovement).sql;
  const compared = movements.changeCount;
  assertBooksUnchanged(database, tenantId, shopId, details);
  const snapshotBySkuBusinessId = new Map<string, LoadedLineSnapshot>();
  const costs = new Map<string, number>();
  await forEachChunk(details, SKUS_AT_ONCE, async (chunk) => {
    await setImmediate();
    const ids = chunk.map(({ skuBusinessId }) => skuBusinessId);
    const snapshots = loadDocumentLineSnapshotsBySkuBusinessIds(database, tenantId, ids, transaction.ops);
    if (isGiven) assertUnitsFit(chunk, snapshots);
    for (const [id, snapshot] of snapshots) snapshotBySkuBusinessId.set(id, snapshot);
    for (const [id, cost] of service.loadInventoryCheckCosts(tenantId, shopId, ids)) costs.set(id, cost);
  });
  const costMap = costPolicy.applyMaterializedBaselines(newSkusOf(transaction), costs);
  const begun = beginInventoryCheck({
    database,
    eventStore,
    tenantId,
    header,
    details,
    snapshotBySkuBusinessId,
    costMap,
  });
  const lines = await mapInSlices(begun.details, begun.prepareLine);
  transaction.add(begun.check, lines.flat());
  return {
    check: begun.check,
    assertBooksStillUnchanged: () => {
      if (movements.changeCount !== compared) assertBooksUnchanged(database, tenantId, shopId, details);
    },
  };
}

async function materializeDetails(
  { skuMaterializer }: InventoryCheckDependencies,
  shop: { readonly tenantId: string; readonly shopId: string },
  counted: readonly CartItem[],
  tx: DbTransaction,
): Promise<InventoryCheckSubmitDetail[]> {
  const { items } = await skuMaterializer.ensureSkuEntities(counted, {
    ...shop,
    scene: 'inventoryCheck',
    tx,
  });
  const details = buildInventoryCheckSubmitDetailsFromMaterialized(items);
  if (details.length === 0) throw new InventoryCheckNoDifferenceError(items.length);
  return details;
}

/** Throws when the books have changed since the count: booked on other books, it would undo a sale made meanwhile. */
function assertBooksUnchanged(
  database: Database,
  tenantId: string,
  shopId: string,
  details: readonly InventoryCheckSubmitDetail[],
): void {
  const ids = details.map(({ skuBusinessId }) => skuBusinessId);
  const stock = queryInventoryBySkuBusinessIds(database, tenantId, shopId, ids);
  const conflicts = details.flatMap(({ skuBusinessId, bookQuantity }) => {
    const current = stock.get(skuBusinessId) ?? 0;
    if (toQuantityTicks(current) === toQuantityTicks(bookQuantity)) return [];
    return `${skuBusinessId}: expected ${bookQuantity}, current ${current}`;
  });
  if (conflicts.length === 0) return;
  throw new ValidationError(`[InventoryService] inventory snapshot conflict: ${conflicts.join('; ')}`);
}

function assertUnitsFit(
  details: readonly InventoryCheckSubmitDetail[],
  products: ReadonlyMap<string, LoadedLineSnapshot>,
): void {
  for (const { skuBusinessId, actualQuantity } of details) {
    const { measureUnit, productCode = '' } = products.get(skuBusinessId) ?? {};
    assertInventoryProductQuantity(actualQuantity, { measureUnit }, { signed: true, productCode });
  }
}

function newSkusOf({ ops }: DbTransaction) {
  return ops
    .filter((model) => model instanceof ProductSku)
    .map(({ businessId: skuBusinessId, costPrice }) => ({ skuBusinessId, costPrice }));
}
