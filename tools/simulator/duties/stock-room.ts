/*
 * Runs the stock room: it keeps the product file, buys and returns goods, counts them, moves them
 * between shops and voids the documents of this work. Product changes are sent once with clerk.do,
 * while stock documents go through submit and so may be repeated and are followed in the diary.
 * buyNewGoods builds on addProduct and buy, and reopenPurchase voids before it reads the old bill
 * back. count differs from the rest in that it can sell during its own booking and then adds what
 * faultsInCount finds to the diary.
 */
import { faultsInCount } from '../books.ts';
import type { Clerk } from '../clerk.ts';
import { sell } from './counter.ts';
import { isRefused, submit, voidBill } from './forms.ts';
import {
  COLOURS,
  findAllGoods,
  findGoods,
  type Goods,
  lineOf,
  lineWith,
  pickGoods,
  pickShopGoods,
  SIZES,
  totalOf,
} from './goods.ts';

/**
 * Only six codes for all products, so different products, also from different tills, soon meet
 * under the same one.
 */
const CODES = ['A1', 'A2', 'A3', 'A4', 'A5', 'A6'];
const BY_WEIGHT = { measureUnit: 'kg' };
const IN_BOXES = { packConversion: { packRatio: 6, packUnitName: '箱' } };

/** Adds a product under a code that others may give to theirs. Its cost and price may not be known yet. */
export async function addProduct(clerk: Clerk): Promise<string | undefined> {
  const { random } = clerk;
  const isMulti = random.chance(0.5);
  // A price that is not drawn is left out of the request altogether, since spreading false adds
  // nothing. Goods without any retail price are later sold for 10, the fallback of the goods
  // query.
  const prices = {
    ...(random.chance(0.8) && { retailPrice: random.between(10, 30) }),
    ...(random.chance(0.7) && { costPrice: 5 }),
  };
  // Two different colours, each in one size with 10 pieces, come to 20 in all, the same stock that
  // a product without colours starts with.
  const skus = isMulti
    ? random
        .sample(COLOURS, 2)
        .map((colorName) => ({ colorName, sizeName: random.pick(SIZES), initialQty: 10 }))
    : undefined;
  // Goods with several colours can only come in boxes, never by weight; a plain product gets one
  // or the other, not both.
  const attempt = await clerk.do('saveProduct', {
    code: random.pick(CODES),
    specMode: isMulti ? 'multi' : 'single',
    ...prices,
    ...(random.chance(0.3) && (isMulti ? IN_BOXES : random.pick([IN_BOXES, BY_WEIGHT]))),
    ...(skus ? { skus } : { singleInitStock: 20 }),
  });
  return attempt.kind === 'done' ? attempt.answer.businessId : undefined;
}

const PRODUCTS_SQL = `select business_id as businessId, code, spec_mode as specMode, status from products
  where is_latest = 1 and is_deleted = 0 order by business_id`;

interface ProductOnFile {
  readonly businessId: string;
  readonly code: string;
  readonly specMode: 'single' | 'multi';
  readonly status: 'active' | 'inactive';
}

/** Changes the prices of a product for all its colours and sizes, or for some. */
export async function changePrice(clerk: Clerk): Promise<void> {
  const { random } = clerk;
  const product = clerk.pick<ProductOnFile>(PRODUCTS_SQL);
  if (!product) return;
  const { businessId, specMode } = product;
  // Now and then the product moves to another code from the common list, which a different product
  // may already use.
  const code = random.chance(0.15) ? random.pick(CODES) : product.code;
  const prices = {
    retailPrice: random.between(10, 30),
    ...(random.chance(0.3) && { costPrice: random.between(4, 8) }),
  };
  if (specMode === 'single' || random.chance(0.5)) {
    await clerk.do('saveProduct', { businessId, code, specMode, ...prices });
    return;
  }
  const onFile = await clerk.do('readProduct', businessId);
  const skus = onFile.kind === 'done' ? (onFile.answer?.skus ?? []) : [];
  // The prices were drawn once above, so all chosen colours and sizes get the same ones. The inner
  // businessId is that of the colour and size and hides the product's.
  const changed = skus
    .filter(() => random.chance(0.5))
    .map(({ businessId, colorName, sizeName }) => ({ businessId, colorName, sizeName, ...prices }));
  await clerk.do('saveProduct', { businessId, code, specMode, skus: changed });
}

/** Notes that a supplier asks for another price than he was last paid. */
export async function correctSupplierPrice(clerk: Clerk): Promise<void> {
  const product = clerk.pick<ProductOnFile>(PRODUCTS_SQL);
  if (!product) return;
  const { businessId, code, specMode } = product;
  const onFile = await clerk.do('readProduct', businessId);
  const suppliers = onFile.kind === 'done' ? (onFile.answer?.suppliers ?? []) : [];
  if (suppliers.length === 0) return;
  // Each supplier gets a price of its own, and only suppliers that are already on file are sent.
  const corrected = suppliers.map(({ supplierId }) => ({
    supplierId,
    supplierPrice: clerk.random.between(4, 8),
  }));
  await clerk.do('saveProduct', { businessId, code, specMode, suppliers: corrected });
}

/** Takes a product off sale at the end of its season, or puts it on sale again. */
export async function changeSaleStatus(clerk: Clerk): Promise<void> {
  const product = clerk.pick<ProductOnFile>(PRODUCTS_SQL);
  if (!product) return;
  const request = {
    ids: [product.businessId],
    operation: product.status === 'active' ? 'inactive' : 'active',
  } as const;
  // The first request may answer with a confirmation instead of the final result. The same request
  // is then sent again with it, so ids and operation must not change in between.
  const asked = await clerk.do('batchProducts', request);
  const confirmation = asked.kind === 'done' ? asked.answer.confirmation : undefined;
  if (confirmation) await clerk.do('batchProducts', { ...request, confirmation });
}

export async function deleteProduct(clerk: Clerk): Promise<void> {
  const [goods] = pickGoods(clerk, 1);
  if (!goods) return;
  const { productId: productBusinessId } = goods;
  // Half of the time the plain deletion is tried, which may meet goods that are still in stock;
  // otherwise the action that also takes the shops into account.
  if (clerk.random.chance(0.5)) {
    await clerk.do('deleteProduct', productBusinessId);
    return;
  }
  const shops = clerk.till.rows<{ id: string; name: string }>('select id, name from shops order by id');
  const { permissions } = clerk.till.scope;
  // The clerk's own permissions are entered for each shop listed, as the action expects them by
  // shop id.
  await clerk.do('zeroAndDeleteProduct', productBusinessId, {
    permissionsByShop: Object.fromEntries(shops.map(({ id }) => [id, permissions])),
    shopNameById: Object.fromEntries(shops.map(({ id, name }) => [id, name])),
  });
}

const supplierOf = (clerk: Clerk) =>
  clerk.pick<{ id: string }>('select id from suppliers where is_deleted = 0 order by id');

/**
 * The default is evaluated anew at each call, so a plain purchase picks fresh goods, while
 * buyNewGoods passes its own list.
 */
export async function buy(clerk: Clerk, goods = pickGoods(clerk, 2)): Promise<void> {
  const { random } = clerk;
  const supplier = supplierOf(clerk);
  const items = goods.map((each) => ({
    productBusinessId: each.productId,
    ...lineOf(each, random.between(1, 20), random.between(4, 8)),
  }));
  if (!supplier || items.length === 0) return;
  const total = totalOf(items);
  // Out of five choices two pay everything, two nothing and one half, rounded down: a total of 45
  // gives 22.
  const paidAmount = random.pick([total, total, 0, 0, Math.floor(total / 2)]);
  await submit(clerk, 'purchase_orders', 'createPurchaseOrder', (remark) => ({
    supplierId: supplier.id,
    items,
    paidAmount,
    clientRequestId: crypto.randomUUID(),
    remark,
  }));
}

/** Buys something that the shop has never had, with goods that it knows. */
export async function buyNewGoods(clerk: Clerk): Promise<void> {
  const productId = await addProduct(clerk);
  const isNew = (goods: Goods) => goods.productId === productId;
  // The goods are read after the product was added, or the new one would be missing. If adding
  // failed, productId is undefined, nothing matches and only known goods are bought. One colour
  // and size of the new product is enough.
  await buy(clerk, [...findAllGoods(clerk).filter(isNew).slice(0, 1), ...pickGoods(clerk, 1)]);
}

/** Voids a purchase to correct a price: another one takes its place, with its money. */
export async function reopenPurchase(clerk: Clerk): Promise<void> {
  const bill = clerk.pick<{ billNo: string; supplierId: string }>(
    `select bill_no as billNo, supplier_id as supplierId from purchase_orders
     where is_latest = 1 and event_type <> 'cancelled' and shop_id = ? order by bill_no`,
    clerk.till.scope.shopId,
  );
  if (!bill) return;
  const { billNo, supplierId } = bill;
  const attempt = await voidBill(clerk, 'purchase_orders', 'voidPurchaseOrder', billNo, true);
  // An uncertain void goes on, because it may have been booked; only a clear refusal leaves the
  // purchase as it is.
  if (isRefused(attempt)) return;
  const copy = await clerk.do('readOrderPrefill', 'purchaseOrder', billNo);
  if (copy.kind !== 'done') return;
  const { lines, paidAmount, businessDay } = copy.answer;
  // Quantities stay as recorded and only the price is drawn again. Ten pieces at 5 with 50 paid
  // may become ten at 7, a bill of 70 on which still 50 is paid.
  const items = findGoods(clerk, lines).map(([goods, { quantity }]) => ({
    productBusinessId: goods.productId,
    ...lineWith(goods, quantity, clerk.random.between(4, 8)),
  }));
  if (items.length === 0) return;
  await submit(clerk, 'purchase_orders', 'createPurchaseOrder', (remark) => ({
    supplierId,
    items,
    paidAmount,
    businessCalendarDay: businessDay,
    replacesBillNo: billNo,
    clientRequestId: crypto.randomUUID(),
    remark,
  }));
}

export async function sendBack(clerk: Clerk): Promise<void> {
  const supplier = supplierOf(clerk);
  // Goods that are off sale can be returned too, as long as their stock is not zero. The price of
  // 5 equals the cost that addProduct enters.
  const items = pickShopGoods(clerk, 1).map((goods) => ({
    productBusinessId: goods.productId,
    ...lineOf(goods, 1, 5),
  }));
  if (!supplier || items.length === 0) return;
  await submit(clerk, 'purchase_returns', 'createPurchaseReturn', (remark) => ({
    supplierId: supplier.id,
    items,
    clientRequestId: crypto.randomUUID(),
    remark,
  }));
}

/** Counts some goods. Sales go on between the look at the books and the booking of the count. */
export async function count(clerk: Clerk): Promise<void> {
  const { random, till, diary } = clerk;
  // Measured goods are left out; the differences drawn below are whole numbers.
  const items = pickShopGoods(clerk, 3)
    .filter(({ measureUnit }) => !measureUnit)
    .map((goods) => {
      const { productId: productBusinessId, skuId, specMode, stock: bookQuantity } = goods;
      // Never below zero: a stock of 2 with a draw of -4 counts as 0. bookQuantity is what the
      // till showed at this moment and is not refreshed afterwards.
      const counted = { actualQuantity: Math.max(0, bookQuantity + random.between(-4, 4)), bookQuantity };
      return specMode === 'multi'
        ? { productBusinessId, allocations: [{ skuBusinessId: skuId, ...counted }] }
        : { productBusinessId, ...counted };
    });
  if (items.length === 0) return;
  // A sale at this point makes the book quantity in the form older than the stock when the count
  // is booked.
  if (random.chance(0.2)) await sell(clerk);
  // No sale runs beside the booking on a retail till or when the clerk's mortality is above zero;
  // otherwise chance decides.
  const isAlone = clerk.mortality > 0 || till.isRetail || random.chance(0.5);
  const book = async () => {
    const booked = await submit(clerk, 'inventory_checks', 'createInventoryCheck', (remark) => ({
      items,
      clientRequestId: crypto.randomUUID(),
      remark,
    }));
    // Checked at once, because a synchronisation may take back what was there.
    if (booked) diary.faults.push(...faultsInCount(till, booked.billNo));
  };
  // Both calls start before either is awaited, so their steps can interleave. The duty ends when
  // both are finished; undefined counts as finished at once.
  await Promise.all([book(), isAlone ? undefined : sell(clerk)]);
}

export async function transfer(clerk: Clerk): Promise<void> {
  const { random, till } = clerk;
  const target = clerk.pick<{ id: string }>(
    'select id from shops where id <> ? and is_deleted = 0 order by id',
    till.scope.shopId,
  );
  // Quantities are drawn without a look at the stock, so a transfer may ask for more than the shop
  // has.
  const items = pickShopGoods(clerk, 2).map(({ productId: productBusinessId, skuId, specMode }) => {
    const quantity = random.between(1, 5);
    return specMode === 'multi'
      ? { productBusinessId, allocations: [{ skuBusinessId: skuId, quantity }] }
      : { productBusinessId, quantity };
  });
  if (!target || items.length === 0) return;
  await submit(clerk, 'inventory_transfers', 'createInventoryTransfer', (remark) => ({
    targetShopId: target.id,
    items,
    clientRequestId: crypto.randomUUID(),
    remark,
  }));
}

/**
 * The keys serve as table names in the query below and in the diary, so each must be a real table
 * with bill_no, is_latest and event_type.
 */
const VOIDS = {
  purchase_orders: 'voidPurchaseOrder',
  purchase_returns: 'voidPurchaseReturn',
  inventory_checks: 'voidInventoryCheck',
  inventory_transfers: 'voidInventoryTransfer',
} as const;

export async function voidStockDocument(clerk: Clerk): Promise<void> {
  const table = clerk.random.pick(Object.keys(VOIDS) as (keyof typeof VOIDS)[]);
  const bill = clerk.pick<{ billNo: string }>(
    `select bill_no as billNo from ${table} where is_latest = 1 and event_type <> 'cancelled' order by bill_no`,
  );
  if (bill) await voidBill(clerk, table, VOIDS[table], bill.billNo);
}
