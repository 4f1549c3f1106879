/*
 * Plays the sales counter of a simulated shop: its duties sell goods, void and replace sales, take
 * goods back, exchange them and collect what is still open. They pick their customer, goods or
 * bill from the rows that the clerk's till holds, so they act on what this till knows, which may
 * lag behind the others. New bills go through submit, which may send a form again when its fate is
 * unknown; voids go through voidBill, which notes them in the diary. sellByMistake and
 * reopenWhatOthersVoid read that diary to find their bill.
 */
import type { Clerk } from '../clerk.ts';
import { isRefused, submit, voidBill } from './forms.ts';
import { findGoods, lineOf, lineWith, pickGoods, totalOf } from './goods.ts';

const CUSTOMERS_SQL = 'select id from customers where is_deleted = 0 order by id';
const SALES_SQL = `
  select bill_no as billNo, customer_id as customerId, id, final_amount as amount from sales_orders
  where is_latest = 1 and event_type <> 'cancelled' and shop_id = ? order by bill_no`;

/**
 * Wraps SALES_SQL, so it takes the same single shop id and yields the same columns; reopenSale
 * relies on this when it draws one of the two queries.
 */
const PAID_SALES_SQL = `
  select * from (${SALES_SQL}) where billNo in (
    select order_bill_no from settlement_allocations where source_bill_no like 'RC-%'
  )`;

interface Sale {
  readonly billNo: string;
  readonly customerId: string;
  readonly id: string;
  readonly amount: number;
}

export async function sell(clerk: Clerk): Promise<void> {
  const { random } = clerk;
  const customer = clerk.pick<{ id: string }>(CUSTOMERS_SQL);
  const goods = pickGoods(clerk, 3);
  if (!customer || goods.length === 0) return;
  const items = goods.map((each) => ({
    productId: each.productId,
    ...lineOf(each, random.between(1, 5), each.price),
  }));
  const total = totalOf(items);
  // Made outside the form because the 'next' action below needs the same id, whether or not the
  // sale was booked.
  const requestId = crypto.randomUUID();
  const discountAmount = random.chance(0.2) ? 1 : 0;
  const due = total - discountAmount;
  // Retail tills take the whole sum. Elsewhere due stands twice among four choices: half of the
  // sales are paid in full, a quarter not at all, a quarter by half. A total of 40 with a discount
  // of 1 gives 39, 0 or 19.
  const cash = clerk.till.isRetail ? due : random.pick([due, due, 0, Math.floor(due / 2)]);
  const paymentMethod = clerk.till.isRetail ? random.pick(['cash', 'balance'] as const) : 'cash';
  await submit(clerk, 'sales_orders', 'submit', (remark) => ({
    requestId,
    customerId: customer.id,
    items,
    cash,
    discountAmount,
    paymentMethod,
    remark,
  }));
  await clerk.do('next', requestId);
}

export async function voidSale(clerk: Clerk): Promise<void> {
  const sale = clerk.pick<Sale>(SALES_SQL, clerk.till.scope.shopId);
  if (sale) await voidBill(clerk, 'sales_orders', 'voidSale', sale.billNo);
}

/** Sells the wrong goods, notices it at once and voids the sale. */
export async function sellByMistake(clerk: Clerk): Promise<void> {
  await sell(clerk);
  // submit fills in the number only after an attempt is done, so a sale that got no answer has
  // none here and is not voided.
  const { billNo } = clerk.diary.bills.findLast(({ till }) => till === clerk.till.name) ?? {};
  if (billNo) await voidBill(clerk, 'sales_orders', 'voidSale', billNo);
}

/** Voids a sale on which somebody has paid something later. */
export async function voidPaidSale(clerk: Clerk): Promise<void> {
  const sale = clerk.pick<Sale>(PAID_SALES_SQL, clerk.till.scope.shopId);
  if (sale) await voidBill(clerk, 'sales_orders', 'voidSale', sale.billNo);
}

/** Voids a sale to put it right: another one takes its place, with its money. */
export async function reopenSale(clerk: Clerk): Promise<void> {
  const sale = clerk.pick<Sale>(clerk.random.pick([SALES_SQL, PAID_SALES_SQL]), clerk.till.scope.shopId);
  if (sale) await reopen(clerk, sale);
}

/** Reopens a sale that somebody else has voided, before this till hears of it. */
export async function reopenWhatOthersVoid(clerk: Clerk): Promise<void> {
  const { diary, till } = clerk;
  const sales = till.rows<Sale>(SALES_SQL, till.scope.shopId);
  // The diary also holds the voids of other tills, while the query shows what this till still
  // takes as valid. A match is therefore a void that has not arrived here.
  const sale = sales.find(({ billNo }) => diary.voids.some((voided) => voided.billNo === billNo));
  if (sale) await reopen(clerk, sale);
}

/**
 * Voids the sale, reads its contents back and submits them as a new sale that names the old one in
 * replacesBillNo.
 */
async function reopen(clerk: Clerk, sale: Sale): Promise<void> {
  const attempt = await voidBill(clerk, 'sales_orders', 'voidSale', sale.billNo, true);
  // Only a clear refusal ends it here. After an uncertain answer the void may have been booked, so
  // the copy is still asked for.
  if (isRefused(attempt)) return;
  const copy = await clerk.do('readOrderPrefill', 'salesOrder', sale.billNo);
  if (copy.kind !== 'done') return;
  const { lines, paidAmount, discountAmount, businessDay } = copy.answer;
  // Uses lineWith because recorded quantities are final: lineOf would turn 0.5 of measured goods
  // into 0.125. If one line's goods are gone, findGoods returns nothing and no partial sale is
  // made.
  const items = findGoods(clerk, lines).map(([goods, { quantity, unitPrice }]) => ({
    productId: goods.productId,
    ...lineWith(goods, quantity, unitPrice),
  }));
  if (items.length === 0) return;
  await submit(clerk, 'sales_orders', 'submit', (remark) => ({
    requestId: crypto.randomUUID(),
    customerId: sale.customerId,
    items,
    cash: paidAmount,
    discountAmount,
    businessCalendarDay: businessDay,
    replacesBillNo: sale.billNo,
    remark,
  }));
}

/** Takes back all of a sale or a piece of it, for its money. */
export async function takeBack(clerk: Clerk): Promise<void> {
  const sale = clerk.pick<Sale>(SALES_SQL, clerk.till.scope.shopId);
  if (!sale) return;
  const { billNo } = sale;
  if (clerk.random.chance(0.5)) {
    await clerk.do('returnSale', billNo);
    return;
  }
  const preview = await clerk.do('previewReturn', billNo, 1);
  const remaining = preview.kind === 'done' ? preview.answer.returnQuantity : undefined;
  // A failed preview or a remaining quantity of 0 ends the duty without a return.
  if (remaining) await clerk.do('returnSale', billNo, 1, remaining);
}

/** Takes back goods that somebody brings, and often gives others for them. */
export async function exchange(clerk: Clerk): Promise<void> {
  const { random } = clerk;
  const sale = clerk.pick<Sale>(SALES_SQL, clerk.till.scope.shopId);
  const [back, out] = [pickGoods(clerk, 1)[0], pickGoods(clerk, 1)[0]];
  if (!sale || !back || !out) return;
  const returnItems = [{ productId: back.productId, ...lineOf(back, 1, back.price) }];
  const exchangeItems = random.chance(0.7)
    ? [{ productId: out.productId, ...lineOf(out, random.between(1, 2), out.price) }]
    : [];
  // Negative when the customer gets money back: one piece at 20 returned against two at 15 gives
  // 10, against nothing it gives -20.
  const net = totalOf(exchangeItems) - totalOf(returnItems);
  await submit(clerk, 'sales_exchanges', 'createSalesExchange', (remark) => ({
    customerId: sale.customerId,
    returnItems,
    exchangeItems,
    paidAmount: random.chance(0.7) ? net : 0,
    clientRequestId: crypto.randomUUID(),
    remark,
  }));
}

export async function voidExchange(clerk: Clerk): Promise<void> {
  const bill = clerk.pick<{ billNo: string }>(
    `select bill_no as billNo from sales_exchanges
     where is_latest = 1 and event_type <> 'cancelled' and shop_id = ? order by bill_no`,
    clerk.till.scope.shopId,
  );
  if (bill) await voidBill(clerk, 'sales_exchanges', 'voidSalesExchange', bill.billNo);
}

/** Collects all or half of what is open of a sale. */
export async function collect(clerk: Clerk): Promise<void> {
  const sale = clerk.pick<Sale>(SALES_SQL, clerk.till.scope.shopId);
  if (!sale) return;
  const found = await clerk.do('lookup', sale.billNo);
  const unpaid = found.kind === 'done' ? found.answer.settlementTarget?.expectedUnpaid : undefined;
  if (!unpaid) return;
  // Rounded up, so half of 15 is 8 and half of 1 is still 1, never an empty payment.
  const amount = clerk.random.chance(0.5) ? unpaid : Math.ceil(unpaid / 2);
  await clerk.do('collect', sale.billNo, { amount, expectedUnpaid: unpaid });
}

export async function collectWithOlderProgram(clerk: Clerk): Promise<void> {
  await collect(clerk);
  await clerk.useOlderProgram();
}
