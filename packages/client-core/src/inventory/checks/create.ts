import type { Database } from '@marwinto/object-store';
import { toQuantityTicks } from '@marwinto/shared/money';
import { assertInventoryCheckForPersistence } from '@marwinto/shared/validation';
import type { StockWriteCostPolicyService } from '../../cost/index.ts';
import { type DbTransaction, InventoryCheck, ProductSku, ValidationError } from '../../database/index.ts';
import {
  type BaseOrderService,
  type EventStore,
  loadDocumentLineSnapshotsBySkuBusinessIds,
} from '../../documents/index.ts';
import { queryInventoryBySkuBusinessIds } from '../../reads/index.ts';
import {
  assertInventoryProductQuantity,
  type CartItem,
  type SkuMaterializer,
} from '../../sku-materialisation/index.ts';
import {
  buildInventoryCheckSubmitDetailsFromMaterialized,
  InventoryCheckNoDifferenceError,
  type InventoryCheckSubmitDetail,
} from './details.ts';
import type { InventoryCheckHeader, InventoryCheckOpsParams } from './prepare.ts';

export interface InventoryCheckHeaderInput extends InventoryCheckHeader {
  readonly permissions?: readonly string[] | undefined;
}

/** What was counted: SKUs as they are, or lines that may name colours and sizes the catalogue lacks. */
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

/** Reads all that a new check needs, and refuses it when the stock has moved since it was counted. */
export async function readNewCheck(
  dependencies: InventoryCheckDependencies & { readonly service: CheckReads },
  check: {
    readonly tenantId: string;
    readonly header: InventoryCheckHeaderInput;
    readonly source: InventoryCheckSource;
  },
  transaction: DbTransaction,
): Promise<InventoryCheckOpsParams> {
  const { database, eventStore, costPolicy, service } = dependencies;
  const { tenantId, header, source } = check;
  const { shopId, billNo } = header;
  const isGiven = !('items' in source);
  const details = isGiven
    ? source
    : await materializeDetails(dependencies, { tenantId, shopId }, source.items, transaction);
  assertInventoryCheckForPersistence(header, details);
  service.checkDuplicateBillNo(InventoryCheck, billNo, tenantId);

  const skuBusinessIds = details.map(({ skuBusinessId }) => skuBusinessId);
  assertBooksUnchanged(details, queryInventoryBySkuBusinessIds(database, tenantId, shopId, skuBusinessIds));
  const snapshotBySkuBusinessId = loadDocumentLineSnapshotsBySkuBusinessIds(
    database,
    tenantId,
    skuBusinessIds,
    transaction.ops,
  );
  if (isGiven) assertUnitsFit(details, snapshotBySkuBusinessId);
  const costMap = costPolicy.applyMaterializedBaselines(
    newSkusOf(transaction),
    service.loadInventoryCheckCosts(tenantId, shopId, skuBusinessIds),
  );
  return { database, eventStore, tenantId, header, details, snapshotBySkuBusinessId, costMap };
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

/** A count says what is there, not what was sold meanwhile: booked on other books, it would undo the sale. */
function assertBooksUnchanged(
  details: readonly InventoryCheckSubmitDetail[],
  stock: ReadonlyMap<string, number>,
): void {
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
  products: InventoryCheckOpsParams['snapshotBySkuBusinessId'],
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
