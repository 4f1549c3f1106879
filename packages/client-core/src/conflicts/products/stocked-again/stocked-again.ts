import { setImmediate } from 'node:timers/promises';
import { type Database, eq, type Model, type RowOf } from '@marwinto/object-store';
import { composeSkuCode } from '@marwinto/shared/sku';
import {
  Product,
  ProductSku,
  ProductSkuSupplier,
  ProductSupplier,
  StockMovement,
  Supplier,
} from '../../../database/index.ts';
import {
  findProductCodeConflict,
  prepareNextProductVersion,
  prepareNextSkuSupplierVersion,
  prepareNextSkuVersion,
  prepareNextSupplierVersion,
} from '../../../products/index.ts';
import {
  loadSkuAttributeNameMaps,
  queryMutationAuthoritativeSkuBalancesGroupedByShop,
  skuSpecNamesOf,
} from '../../../reads/index.ts';
import { SkuCreationPipeline, type SkuRow, storedSpecNames } from '../../../sku-materialisation/index.ts';
import {
  commitPreparedMutationBatch,
  noticeOfRow,
  type PulledChanges,
  readPendingRows,
  runSyncMutationRun,
  runSyncMutationWrite,
  writeWithSyncNotices,
} from '../../../sync/index.ts';

/*
 * Goods can only be deleted when no shop has any, but some may come back: a sale is voided, or another till had bought
 * them before it heard of the deletion. Then their product is restored, or nobody could sell or count them.
 */

const STOCKED_AGAIN = '这款商品已删除，但又有了库存，已放回商品列表';
const SPEC_STOCKED_AGAIN = '这款商品有个已删除的规格又有了库存，已放回';

type Movement = Partial<Pick<RowOf<StockMovement>, 'sku_business_id' | 'quantity'>>;

const skusThatCameIn = (movements: readonly Movement[]): readonly string[] =>
  movements.flatMap(({ sku_business_id: id, quantity = 0 }) => (id && quantity > 0 ? id : []));

/** Restores deleted products that are in stock again after a write of this till. */
export async function followCommittedStock(
  database: Database,
  committed: readonly Model[],
  mayEditGoods: () => boolean,
): Promise<void> {
  const movements = committed.flatMap((model) => (model instanceof StockMovement ? model.raw : []));
  await bringBackStocked(database, mayEditGoods, 'sku', skusThatCameIn(movements));
}

/** Restores deleted products that are in stock again after a pull, and those that a killed program has left undone. */
export async function followPulledStock(
  database: Database,
  changes: PulledChanges | undefined,
  mayEditGoods: () => boolean,
): Promise<void> {
  const pulled = (table: string) => [
    ...(changes?.[table]?.created ?? []),
    ...(changes?.[table]?.updated ?? []),
  ];
  const deleted = pulled('product_skus').filter(({ is_deleted }) => is_deleted === true);
  const skuIds = [
    ...skusThatCameIn([...pulled('stock_movements'), ...readPendingRows(database, StockMovement)]),
    ...deleted.map(({ business_id }) => String(business_id)),
  ];
  await bringBackStocked(database, mayEditGoods, 'sku', skuIds, isDeletionKnown(database));
}

const SEARCHED_KEY = 'stocked-again.searched';
const PRODUCTS_AT_ONCE = 20;

/** Searches all products once for each database file, for stock that came in before it was followed. */
export async function searchStockedProducts(database: Database, mayEditGoods: () => boolean): Promise<void> {
  const { storage } = database;
  if (storage.getLocal(SEARCHED_KEY) !== null || !mayEditGoods()) return;
  const products = storage.all<{ id: string }>('select business_id as id from products where is_latest = 1');
  for (let first = 0; first < products.length; first += PRODUCTS_AT_ONCE) {
    const ids = products.slice(first, first + PRODUCTS_AT_ONCE).map(({ id }) => id);
    await bringBackStocked(database, mayEditGoods, 'product', ids, isDeletionKnown(database));
    await setImmediate();
  }
  storage.setLocal(SEARCHED_KEY, String(Date.now()));
}

/**
 * Leaves out products whose deletion still waits: the server takes the counts that emptied other shops only together
 * with it, and it then comes with a pull. A product that the server keeps refusing comes with each pull again, and is
 * left out after some tries.
 */
function isDeletionKnown(database: Database): (product: RowOf<Product>) => boolean {
  return (product) => {
    const isWaiting = product.is_deleted && product._status !== 'synced';
    return !isWaiting && countTries(database, product) < MOST_TRIES;
  };
}

const MOST_TRIES = 3;
const triesOf = new WeakMap<Database, Map<string, number>>();

function countTries(database: Database, { id, last_modified }: RowOf<Product>, more = 0): number {
  const tries = triesOf.get(database) ?? new Map<string, number>();
  const deletion = `${id} ${last_modified}`;
  const count = (tries.get(deletion) ?? 0) + more;
  triesOf.set(database, tries.set(deletion, count));
  return count;
}

/** Restores those of the given SKUs or products that are deleted and in stock. */
async function bringBackStocked(
  database: Database,
  mayEditGoods: () => boolean,
  kind: 'sku' | 'product',
  ids: readonly string[],
  isMeant: (product: RowOf<Product>) => boolean = () => true,
): Promise<void> {
  const findProducts = () => findProductsWithDeletedSkus(database, kind, ids).filter(isMeant);
  if (findProducts().length === 0) return;
  if (!mayEditGoods()) {
    // The server would refuse this user's change. Another till restores them, or this one for a permitted user.
    database.storage.removeLocal(SEARCHED_KEY);
    return;
  }
  await runSyncMutationRun(database, () =>
    runSyncMutationWrite(database, () => {
      for (const product of findProducts()) bringBackIfStocked(database, product);
    }),
  );
}

function findProductsWithDeletedSkus(
  database: Database,
  kind: 'sku' | 'product',
  ids: readonly string[],
): RowOf<Product>[] {
  if (ids.length === 0) return [];
  const rows = database.storage.all<{ id: string }>(
    `select distinct p.id from product_skus s
    join products p on p.business_id = s.product_business_id and +p.tenant_id = s.tenant_id
    where ${kind === 'sku' ? 's' : 'p'}.business_id in (select value from json_each(?))
      and +s.is_latest = 1 and +p.is_latest = 1 and (+p.is_deleted = 1 or +s.is_deleted = 1)`,
    [JSON.stringify([...new Set(ids)])],
  );
  return rows.flatMap(({ id }) => database.collection(Product).findRow(id) ?? []);
}

function bringBackIfStocked(database: Database, product: RowOf<Product>): void {
  const { tenant_id: tenantId, business_id: productBusinessId, code, is_deleted: isProductDeleted } = product;
  const skus = database
    .collection(ProductSku)
    .query(eq('tenant_id', tenantId), eq('product_business_id', productBusinessId), eq('is_latest', true))
    .rows();
  const isStocked = readStock(database, tenantId, skus);
  if (!skus.some((sku) => (isProductDeleted || sku.is_deleted) && isStocked(sku))) return;

  const changes: Model[] = [];
  const reason = [isProductDeleted ? STOCKED_AGAIN : SPEC_STOCKED_AGAIN];
  const there = skus.filter((sku) => !sku.is_deleted);
  const deleted = skus.filter((sku) => sku.is_deleted && (isProductDeleted || isStocked(sku)));
  const stockedFirst = deleted.toSorted((left, right) => Number(isStocked(right)) - Number(isStocked(left)));
  for (const sku of stockedFirst) {
    const isTaken = there.some((other) => isSameSku(sku, other));
    if (isTaken && !isStocked(sku)) continue;
    const own = isTaken ? prepareOwnColor(database, code, sku, there) : undefined;
    const next = prepareNextSkuVersion(database, sku, { eventType: 'updated', updates: own?.updates });
    changes.push(...(own?.ops ?? []), next);
    there.push(next.raw);
    if (own) reason.push(`另一份「${own.colorName}」记为「${own.newName}」`);
  }
  if (isProductDeleted) {
    // The product's code may have been given to another one.
    const newCode = findProductCodeConflict(database, { tenantId, code })?.suggestedCode;
    const updates = { code: newCode };
    changes.push(
      prepareNextProductVersion(database, product, { eventType: 'updated', updates }),
      ...prepareSupplierLinks(database, product),
    );
    if (newCode) reason.push(`款号改为 ${newCode}`);
  }
  countTries(database, product, 1);
  writeWithSyncNotices(database, [noticeOfRow('products', { ...product, code }, reason.join('，'))], () =>
    commitPreparedMutationBatch(database, changes),
  );
}

type SupplierLink = RowOf<ProductSupplier> | RowOf<ProductSkuSupplier>;

/** Restores the links that went with the product, unless their supplier is gone by now or delivers it anew. */
function prepareSupplierLinks(database: Database, product: RowOf<Product>): Model[] {
  const ofProduct = [
    eq('tenant_id', product.tenant_id),
    eq('product_business_id', product.business_id),
    eq('is_latest', true),
  ] as const;
  const isPending = product._status !== 'synced';
  const wentWithIt = (link: SupplierLink): boolean => {
    const isOfThen = isPending ? link._status !== 'synced' : link.last_modified >= product.last_modified;
    return isOfThen && database.collection(Supplier).findRow(link.supplier_id)?.is_deleted === false;
  };
  const missing = <Link extends SupplierLink>(links: readonly Link[]): Link[] => {
    const ofWhat = (link: Link) => ('sku_business_id' in link ? link.sku_business_id : '');
    const alike = Map.groupBy(links, (link) => `${link.supplier_id} ${ofWhat(link)}`);
    const gone = [...alike.values()].filter((group) => group.every((link) => link.is_deleted));
    return gone.flatMap((group) => group.find(wentWithIt) ?? []);
  };
  const links = database.collection(ProductSupplier).query(...ofProduct);
  const skuLinks = database.collection(ProductSkuSupplier).query(...ofProduct);
  const there = { eventType: 'updated' };
  return [
    ...missing(links.rows()).map((link) => prepareNextSupplierVersion(database, link, there)),
    ...missing(skuLinks.rows()).map((link) => prepareNextSkuSupplierVersion(database, link, there)),
  ];
}

/** Tells which of the SKUs some shop has. */
function readStock(database: Database, tenantId: string, skus: readonly SkuRow[]): (sku: SkuRow) => boolean {
  const ids = skus.map((sku) => sku.business_id);
  const shops = [...queryMutationAuthoritativeSkuBalancesGroupedByShop(database, tenantId, ids).values()];
  return ({ business_id }) => shops.some((balances) => (balances.get(business_id) ?? 0) > 0);
}

/** Gives a colour another name: two tills have made it, there is stock of both, and the SKUs need names of their own. */
function prepareOwnColor(database: Database, code: string, sku: SkuRow, others: readonly SkuRow[]) {
  const names = loadSkuAttributeNameMaps(database, sku.tenant_id, [sku]);
  const { colorName, sizeName } = storedSpecNames(skuSpecNamesOf(sku, names));
  const codes = new Set(others.map((other) => other.sku));
  let number = 2;
  while (codes.has(composeSkuCode(code, `${colorName}~${number}`, sizeName))) number++;
  const newName = `${colorName}~${number}`;
  const { ops, colorId } = new SkuCreationPipeline(database).prepareColor(sku.tenant_id, newName);
  const updates = { colorId, sku: composeSkuCode(code, newName, sizeName) };
  return { colorName, newName, ops, updates };
}

/** Whether two SKUs are the same to the server, which takes only one of them. */
function isSameSku(sku: SkuRow, other: SkuRow): boolean {
  const isSameSpec = sku.color_id === other.color_id && sku.size_id === other.size_id;
  return sku.sku === other.sku || (Boolean(sku.color_id && sku.size_id) && isSameSpec);
}
