/*
 * Takes orders for goods and later sells them to the customer who fetches them. takeOrder saves an
 * order built from catalogue entries; handOver lists the shop's orders, reads one in detail, turns
 * it into a sale and synchronises. The sale goes through submitBy with a sender of its own,
 * because till.sellPreorder is not an action that clerk.do could run by name, yet it needs the
 * same repetition and diary entry as other bills.
 */
import type { PreorderDetail, PreorderProduct } from '@marwinto/shared/bridge';
import { resolveUnknownV2ErrorDisposition } from '@marwinto/shared/server-api';
import type { Clerk } from '../clerk.ts';
import { submitBy } from './forms.ts';
import { pickGoods, totalOf } from './goods.ts';

/** Takes an order of goods that the customer will fetch later. */
export async function takeOrder(clerk: Clerk): Promise<void> {
  const { random, till } = clerk;
  const customer = clerk.pick<{ id: string }>('select id from customers where is_deleted = 0 order by id');
  const goods = pickGoods(clerk, 2);
  if (!customer || goods.length === 0) return;
  const known = await clerk.do(
    'preorderCatalog',
    goods.map(({ productId }) => productId),
  );
  if (known.kind !== 'done') return;
  // Products without any colour and size yield an empty list, so flatMap drops them.
  const items = known.answer.flatMap((product) => lineOfOrder(product, random.between(1, 3)));
  if (items.length === 0) return;
  const order = { requestId: crypto.randomUUID(), customerId: customer.id, items };
  await clerk.try(`savePreorder ${JSON.stringify(order)}`, () =>
    till.clients.preorderApi.save(till.scope.shopId, order),
  );
}

/**
 * Orders the first colour and size of a product. A missing price becomes 10, the same fallback as
 * in the goods query.
 */
function lineOfOrder(product: PreorderProduct, quantity: number) {
  const [sku] = product.skus;
  if (!sku) return [];
  const { businessId: productBusinessId, code: productCode, specMode } = product;
  const { skuBusinessId, colorName, sizeName } = sku;
  return {
    productBusinessId,
    skuBusinessId,
    productCode,
    specMode,
    colorName,
    sizeName,
    specLabel: `${colorName}/${sizeName}`,
    unitPrice: sku.defaultPrice ?? 10,
    quantity,
    isPackPrice: false,
    packRatio: null,
    packUnitName: null,
  };
}

/** Sells the goods of an order to the customer who comes for them, even if another till has done so already. */
export async function handOver(clerk: Clerk): Promise<void> {
  const { till, random } = clerk;
  const { preorderApi } = till.clients;
  const { shopId } = till.scope;
  const found = await clerk.try('listPreorders', () => preorderApi.list(shopId));
  if (found.kind !== 'done' || found.answer.list.length === 0) return;
  const { requestId } = random.pickEarly(found.answer.list);
  const order = await clerk.try(`getPreorderDetail ${requestId}`, () =>
    preorderApi.getDetail(shopId, requestId),
  );
  if (order.kind !== 'done') return;
  // saleOf runs once for all tries, so a repeated sale keeps its own requestId. The order's
  // requestId is passed beside it.
  await submitBy(
    clerk,
    'sales_orders',
    (remark) => saleOf(order.answer, remark),
    (sale) =>
      clerk.try(`confirmPreorderSale ${requestId} ${JSON.stringify(sale)}`, () =>
        till.sellPreorder(sale, requestId).catch(tellOfDoubt),
      ),
  );
  await clerk.do('sync');
}

function saleOf({ detail }: PreorderDetail, remark: string) {
  const items = detail.items.map(({ productBusinessId, skuBusinessId, specMode, quantity, unitPrice }) => {
    const allocations = specMode === 'multi' ? [{ skuBusinessId, quantity, unitPrice }] : undefined;
    return { productId: productBusinessId, quantity, unitPrice, ...(allocations && { allocations }) };
  });
  // The customer pays in full: two at 15 and one at 10 make 40.
  const cash = totalOf(items);
  return { requestId: crypto.randomUUID(), customerId: detail.customerId ?? '', items, cash, remark };
}

/** Reports a failure as uncertain when the server may have sold the goods, and only its answer is lost. */
function tellOfDoubt(error: Error): never {
  // The marker put before the message is what isRefused looks for. With it submitBy counts the
  // outcome as uncertain and may send the sale again; without it a refusal would end the matter.
  // Other errors pass unchanged.
  if (resolveUnknownV2ErrorDisposition(error) !== 'keep_pending') throw error;
  throw new Error(`待确认：${error.message}`, { cause: error });
}
