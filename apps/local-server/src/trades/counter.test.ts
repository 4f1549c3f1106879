/*
 * Checks which unit cost is booked when a preorder is checked out for goods with no stock, with
 * stock of unknown cost, or with stock already used up. Each case pushes its own customer, product
 * and opening stock through one shared till, sells by preorder, then pulls the rows back and looks
 * at the stock movement of the last bill.
 */
import { randomUUID } from 'node:crypto';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { created, Desk } from '../testing/desk.ts';
import { type OpenServer, openServer } from '../testing/open-server.ts';
import type { Till } from '../testing/till.ts';

let server: OpenServer;
let till: Till;

beforeAll(async () => {
  server = await openServer();
  till = await server.signIn();
});
afterAll(() => server.close());

// The last value is the expected cost of one piece. In the first two cases no cost is known from
// stock, so the 12 on the SKU applies; in the third, 100 for 5 pieces gives 20, which must still
// hold after all 5 are sold.
it.each<
  readonly [string, { stock?: number; totalCost?: number | null; collected?: readonly number[] }, number]
>([
  ['never came in', {}, 12],
  ['came in before anybody knew their cost', { stock: 9 }, 12],
  ['are sold out', { stock: 5, totalCost: 100, collected: [5, 2] }, 20],
])('a preorder of goods that %s costs what it would at the counter', async (name, goodsOf, unitCost) => {
  const { stock = 0, totalCost = null, collected = [2] } = goodsOf;
  const desk = new Desk(till);
  const customer = desk.customer(name, `138${String(Math.random()).slice(2, 10)}`);
  const { goods, changes } = desk.product(name);
  const [sku] = changes.product_skus?.created ?? [];
  const opening = desk.row('stock_movements', {
    shopId: till.shopId,
    skuBusinessId: goods.skuId,
    sku: goods.code,
    type: 'init',
    quantity: stock,
    totalCost,
    operatedBy: till.userId,
    isPackPrice: false,
    referenceType: 'product_init',
    referenceNo: goods.productId,
  });
  // The SKU is sent as a copy with its cost price added. With a stock of 0 no opening movement is
  // sent at all.
  await till.push({
    ...changes,
    ...created({
      customers: [customer],
      product_skus: [{ ...sku, costPrice: 12 }],
      stock_movements: stock ? [opening] : [],
    }),
  });

  const sellPreorder = async (quantity: number) => {
    const line = {
      productBusinessId: goods.productId,
      productCode: goods.code,
      skuBusinessId: goods.skuId,
      quantity,
      unitPrice: 30,
      isPackPrice: false,
      packRatio: null,
      packUnitName: null,
    };
    // Saving and checkout share this request id, which ties them to the same preorder; each call
    // of the function makes a new one.
    const preorder = { requestId: randomUUID(), customerId: String(customer.id) };
    const spec = { specMode: 'single', specLabel: '默认规格', colorName: '', sizeName: '' } as const;
    const inShop = { shopId: till.shopId };
    await till.client.command('preorder.save', { ...preorder, items: [{ ...line, ...spec }] }, inShop);
    return await till.client.command(
      'preorder.checkout',
      { ...preorder, discount: 0, paidAmount: 30 * quantity, paymentMethod: 'cash', items: [line] },
      { ...inShop, idempotencyKey: randomUUID() },
    );
  };
  let billNo = '';
  // The sales run one after another, as the second must find the stock that the first left.
  // `billNo` keeps the last bill, which is for 2 pieces in each case.
  for (const quantity of collected) ({ billNo } = await sellPreorder(quantity));
  const { rows } = await till.pull();
  const movement = rows.stock_movements?.find(({ referenceNo }) => referenceNo === billNo);
  // Goods going out are booked as negative, so a unit cost of 20 gives a total of -40, and 12
  // gives -24.
  expect(movement).toMatchObject({ quantity: -2, totalCost: -2 * unitCost });
});
