/*
 * Plays a year of trade in two shops, to give tests a large and mixed body of documents. `live`
 * sets the simulated clock, has `open` lay in partners and goods, then walks through the days and
 * lets `deal` run one randomly picked kind of business at each moment; at the end it brings the
 * projections up to date. One seeded `Random` makes the choices, so an added, dropped or moved
 * draw changes what follows it for the same seed. Refusals meant for a user are passed over, while
 * other errors end the run.
 */
import type { CatalogScope, SaleItem } from '@marwinto/shared/bridge';
import { DAY_MS, formatDate, localDayRangeFromIso, shiftIsoDay } from '@marwinto/shared/calendar';
import { safeAdd, safeSubtract, sumLineAmounts } from '@marwinto/shared/money';
import { DEFAULT_CUSTOMER } from '@marwinto/shared/tenant';
import { Random } from '@marwinto/tools/shop';
import { vi } from 'vitest';
import { Customer } from '../../database/index.ts';
import { CUSTOMER, TENANT } from '../../database/testing/shop.ts';
import { storeCurrentRows } from '../../documents/testing/rows.ts';
import {
  createCashReturnDesk,
  createSalesExchangeAdmin,
  voidSalesExchangeAdmin,
} from '../../exchanges/index.ts';
import {
  executeFinanceWriteCommand,
  executePartnerBackfillReconciliation,
  type FinanceWriteAction,
} from '../../finance/index.ts';
import { MANAGER, OTHER_MANAGER, StockRoom, SUPPLIER } from '../../inventory/testing/index.ts';
import { savePartnerAdmin } from '../../partners/index.ts';
import { createPurchaseOrderAdmin, createPurchaseReturnAdmin } from '../../purchases/index.ts';
import { submitSale } from '../../sales/index.ts';

/**
 * Both days are included.
 */
export const YEAR = { startDay: '2025-01-01', endDay: '2025-12-31' } as const;

/**
 * Stored by `open` under the default customer's name and phone. Sales and exchanges with this
 * customer are settled in full, while others may leave something unpaid.
 */
const WALK_IN = 'a0000000-0000-4000-8000-000000000010';
const SHOPS = [MANAGER, OTHER_MANAGER];
/** A refusal for the user is in Chinese, a fault of the program is not. */
const REFUSAL = /[\u4e00-\u9fff]/;

/** The tables that bills are voided in, and how the money desk calls it. */
const MONEY = {
  'RCT-RC': ['receipts', 'voidReceiptDoc'],
  'PMT-PY': ['payments', 'voidPaymentDoc'],
  EXP: ['expenses', 'voidExpenseDoc'],
} as const;
/**
 * Exchanges are voided by a command of their own, the other tables through the stock room; see
 * `voidDocument`.
 */
const DOCUMENTS = [
  'sales_orders',
  'sales_exchanges',
  'purchase_orders',
  'purchase_returns',
  'inventory_checks',
  'inventory_transfers',
] as const;

interface Goods {
  readonly productId: string;
  readonly skuId: string;
  /**
   * The selling price, from which `purchaseOf` also derives what the goods cost.
   */
  readonly price: number;
  /**
   * Weighed goods carry quantity and price on the line itself, others in allocations to a SKU.
   * Each method that builds lines has to make this distinction.
   */
  readonly isWeighed: boolean;
}

/** Two shops that buy, sell, take back, count, void, pay and are paid for a year, each time as the screens do it. */
export class TradingYear {
  readonly room: StockRoom;
  /**
   * `open` adds one more partner to each list, so the lists are complete only after it has run.
   */
  readonly partners = { customer: [CUSTOMER, WALK_IN], supplier: [SUPPLIER] };
  /** The number of times that each kind of deal came off. */
  readonly done: Record<string, number> = {};
  private readonly random: Random;
  private readonly goods: Goods[] = [];

  /**
   * Leaves the goods empty, so a year is usable only once `open` has run, which `live` takes care
   * of.
   */
  private constructor(room: StockRoom, seed: number) {
    this.room = room;
    this.random = new Random(seed);
  }

  /** The clock is simulated. */
  static async live(seed: number): Promise<TradingYear> {
    // Comes before the stock room is opened, so that whatever takes its date from the clock there
    // falls into the year.
    vi.setSystemTime(localDayRangeFromIso(YEAR.startDay, YEAR.startDay).startDate);
    const year = new TradingYear(await StockRoom.open(), seed);
    await year.open();
    // ISO days have a fixed width, so comparing them as text gives the order of the calendar.
    for (let day: string = YEAR.startDay; day <= YEAR.endDay; day = shiftIsoDay(day, 1)) {
      const { startDate, endDate } = localDayRangeFromIso(day, day);
      for (const moment of year.momentsBetween(startDate.getTime(), endDate.getTime())) {
        vi.setSystemTime(moment);
        await year.deal(year.random.pick(SHOPS));
      }
      // A local day longer than 24 hours is the one on which the clocks are set back. In a time
      // zone without such a day, this branch doesn't run.
      if (endDate.getTime() - startDate.getTime() > DAY_MS) {
        // A sale in the hour that no other day has.
        vi.setSystemTime(endDate);
        // This sale bypasses `deal`: it isn't counted in `done`, and a refusal would end the run.
        await year.sell(MANAGER);
      }
      // Documents are uploaded in the evening, because only then can they be voided.
      year.room.synchronise();
    }
    // Only now do the projections have to cover all documents; whoever gets the year can read
    // balances and accounts at once.
    const { inventory, accounts } = year.room.runtime;
    await inventory.ensureProjectionReadyForTenant(TENANT);
    await accounts.ensureProjectionReadyForTenant(TENANT);
    return year;
  }

  private async open(): Promise<void> {
    const { room, partners } = this;
    const { database, catalogue, runtime } = room;
    const { NAME: name, PHONE: phone } = DEFAULT_CUSTOMER;
    await storeCurrentRows(database, Customer, { id: WALK_IN, name, phone });
    for (const partnerType of ['customer', 'supplier'] as const) {
      // The customer and the supplier share a name and an opening amount, and differ in type and
      // id.
      const input = { partnerType, name: '王姐', openingAmount: 321.09 };
      partners[partnerType].push((await savePartnerAdmin(database, MANAGER, input, runtime)).id);
    }
    // Three products with five SKUs: one with three specifications, one with a single one, and the
    // last sold by weight.
    const catalogues = [['红/M', '红/L', '蓝/M'], ['黑/均码'], ['均色/均码']];
    for (const [index, skus] of catalogues.entries()) {
      const isWeighed = index === 2;
      const productId = await catalogue.addProduct(`A${index}`, {
        ...(isWeighed ? { measureUnit: 'kg' } : { specMode: 'multi' }),
        skus,
      });
      for (const spec of skus) {
        // The prices come to 33.33, 44.33 and 55.33, so that sums seldom end in whole units.
        this.goods.push({
          productId,
          skuId: room.skuOf(productId, spec),
          price: 33.33 + 11 * index,
          isWeighed,
        });
      }
    }
    // Gives both shops 200 of each of the goods to trade with. These purchases aren't made through
    // `deal`, so a refusal here isn't passed over.
    for (const shop of SHOPS) {
      for (const each of this.goods) await this.buy(shop, each, 200);
    }
  }

  /** The times at which customers come, some with the first stroke of the clock, and some with the last. */
  private momentsBetween(first: number, last: number): number[] {
    const { random } = this;
    // At most three moments, and possibly none, which leaves a day without business.
    const moments = Array.from({ length: random.between(0, 3) }, () =>
      random.pick([first, last, random.between(first, last)]),
    );
    // The first or last moment may be drawn twice and is then kept once. Sorting by number keeps
    // the clock from running backwards within the day.
    return [...new Set(moments)].sort((left, right) => left - right);
  }

  private async deal(shop: CatalogScope): Promise<void> {
    const { random } = this;
    // Nothing is drawn for a deal until it runs, because the arguments are worked out inside the
    // functions. `sellAgain` repeats `sell`, so two of the twelve picks are sales, counted under
    // separate names.
    const deals = {
      sell: () => this.sell(shop),
      sellAgain: () => this.sell(shop),
      exchange: () => this.exchange(shop),
      takeBack: () => this.takeBack(shop),
      buy: () => this.buy(shop, random.pick(this.goods), random.between(5, 30)),
      sendBack: () => this.sendBack(shop),
      moveMoney: () => this.moveMoney(shop),
      reconcile: () => this.reconcile(shop),
      count: () => this.count(shop),
      transfer: () => this.transfer(shop),
      voidDocument: () => this.voidDocument(shop),
      voidMoney: () => this.voidMoney(shop),
    };
    // The pick depends on the order of the keys, so reordering or adding deals changes the year
    // that a seed gives.
    const name = random.pick(Object.keys(deals) as (keyof typeof deals)[]);
    try {
      await deals[name]();
      // Reached only when the deal has gone through, so refused attempts don't count.
      this.done[name] = (this.done[name] ?? 0) + 1;
    } catch (error) {
      // A deal may well be impossible at the moment, such as voiding a bill before there is one.
      // An error without Chinese text is thrown on, so that a real fault isn't hidden.
      if (!REFUSAL.test(String(error))) throw error;
    }
  }

  /** Picks up to `most` lines, without weighed goods where they can't be exchanged. */
  private lines(most: number, mayWeigh = true): SaleItem[] {
    const { random } = this;
    const offered = this.goods.filter(({ isWeighed }) => mayWeigh || !isWeighed);
    return random.sample(offered, random.between(1, most)).map(({ productId, skuId, price, isWeighed }) => {
      // Dividing by 1000 gives weights in steps of a gram, up to 4 kg.
      if (isWeighed) return { productId, quantity: random.between(1, 4000) / 1000, unitPrice: price };
      const allocations = [{ skuBusinessId: skuId, quantity: random.between(1, 4), unitPrice: price }];
      // The line's own quantity and price are 0 because the allocations carry them; `totalOf`
      // reads them from there too.
      return { productId, quantity: 0, unitPrice: 0, allocations };
    });
  }

  private async sell(shop: CatalogScope): Promise<void> {
    const { random, room } = this;
    const items = this.lines(3);
    const customerId = random.pick(this.partners.customer);
    const discountAmount = random.chance(0.4) ? random.between(1, 999) / 100 : 0;
    const due = safeSubtract(totalOf(items), discountAmount);
    // The walk-in customer pays all of it. Others pay all, nothing, or a third rounded down to a
    // whole amount: 33 of 100.
    const cash = customerId === WALK_IN ? due : random.pick([due, 0, Math.floor(due / 3)]);
    const day = shiftIsoDay(formatDate(new Date()), -random.between(1, 40));
    // A day before the year is dropped, and the sale keeps the present date: 15 days back from 10
    // January would be 26 December of the year before.
    const isDatedBack = random.chance(0.2) && day >= YEAR.startDay;
    const input = { requestId: crypto.randomUUID(), customerId, items, cash, discountAmount };
    const dated = isDatedBack ? { ...input, businessCalendarDay: day } : input;
    await submitSale(room.database, shop, dated, room.runtime);
  }

  private async exchange(shop: CatalogScope): Promise<void> {
    const { random, room } = this;
    const returnItems = this.lines(2, false);
    // In about three of ten exchanges nothing is handed out, which makes them plain returns.
    const exchangeItems = random.chance(0.7) ? this.lines(3, false) : [];
    const difference = safeSubtract(totalOf(exchangeItems), totalOf(returnItems));
    // There is a discount only when the customer has to pay more. It is 30 percent, rounded down
    // to the cent: a difference of 33.33 gives 9.99.
    const discountAmount = difference > 0 && random.chance(0.5) ? Math.floor(difference * 30) / 100 : 0;
    const customerId = random.pick(this.partners.customer);
    const isSettled = customerId === WALK_IN || random.chance(0.5);
    // `paidAmount` falls below zero when the goods taken back are worth more than those handed
    // out. An unsettled exchange pays 0, whatever the difference.
    const input = {
      customerId,
      returnItems,
      exchangeItems,
      discountAmount,
      clientRequestId: crypto.randomUUID(),
      paidAmount: isSettled ? safeSubtract(difference, discountAmount) : 0,
    };
    await createSalesExchangeAdmin(room.database, shop, input, room.runtime);
  }

  /** Takes back one piece of a past sale, or all that is left of it. */
  private async takeBack(shop: CatalogScope): Promise<void> {
    const { database, runtime } = this.room;
    const desk = createCashReturnDesk(database, shop, runtime.exchanges);
    const billNo = this.pickBill('sales_orders', shop);
    // What `prepareCashReturn` gives back is handed on unchanged, so the two calls belong together
    // in this order.
    const prepared = await desk.prepareCashReturn(billNo, this.random.chance(0.5) ? 1 : undefined);
    await desk.submitCashReturn(prepared);
  }

  private purchaseOf({ productId, skuId, price, isWeighed }: Goods, quantity: number) {
    // Forty percent of the selling price plus up to 3, rounded down to the cent. For 33.33 and a
    // draw of 150, that is 1483 cents, or 14.83.
    const unitPrice = Math.floor(price * 40 + this.random.between(0, 300)) / 100;
    const allocations = [{ skuBusinessId: skuId, quantity, unitPrice }];
    const line = isWeighed ? { quantity, unitPrice } : { quantity: 0, unitPrice: 0, allocations };
    return {
      supplierId: this.random.pick(this.partners.supplier),
      items: [{ productBusinessId: productId, ...line }],
    };
  }

  private async buy(shop: CatalogScope, goods: Goods, quantity: number): Promise<void> {
    const { random, room } = this;
    // Even 5 pieces at the lowest price of 13.33 come to 66.65, which is above 50 after the
    // discount too. So each purchase leaves something owed to the supplier.
    const terms = { discountAmount: random.pick([0, 3.21]), paidAmount: random.pick([0, 50]) };
    const input = { ...this.purchaseOf(goods, quantity), ...terms, clientRequestId: crypto.randomUUID() };
    await createPurchaseOrderAdmin(room.database, shop, input, room.runtime);
  }

  private async sendBack(shop: CatalogScope): Promise<void> {
    const { random, room } = this;
    // The price is drawn afresh and needn't match that of any earlier purchase.
    const goods = this.purchaseOf(random.pick(this.goods), random.between(1, 3));
    const input = { ...goods, clientRequestId: crypto.randomUUID() };
    await createPurchaseReturnAdmin(room.database, shop, input, room.runtime);
  }

  private async moveMoney(shop: CatalogScope): Promise<void> {
    const { random, partners } = this;
    const money = {
      amount: random.between(1, 30_000) / 100,
      paymentMethod: random.pick(['cash', 'wechat'] as const),
      clientRequestId: crypto.randomUUID(),
    };
    // Spreading `false` adds nothing, so without the mode the key is absent.
    const settled = { ...money, ...(random.chance(0.5) && { allocationMode: 'auto' as const }) };
    // Both partners are drawn although at most one is used, so the number of draws doesn't depend
    // on the action picked.
    const [customerId, supplierId] = [random.pick(partners.customer), random.pick(partners.supplier)];
    await this.settle(
      shop,
      random.pick<FinanceWriteAction>([
        { kind: 'createReceipt', input: { customerId, ...settled } },
        { kind: 'createPayment', input: { supplierId, ...settled } },
        { kind: 'createExpense', input: { expenseType: '房租', ...money } },
      ]),
    );
  }

  private async settle(shop: CatalogScope, action: FinanceWriteAction): Promise<void> {
    await executeFinanceWriteCommand(this.room.database, shop, action, this.room.runtime);
  }

  private async reconcile({
    tenantId,
    shopId,
    userId: operatedBy,
    permissions,
  }: CatalogScope): Promise<void> {
    const partnerType = this.random.pick(['customer', 'supplier'] as const);
    // The partner has to come from the list of the type just drawn, since the command gets both.
    const partner = { partnerType, partnerId: this.random.pick(this.partners[partnerType]) };
    const user = { tenantId, shopId, operatedBy, permissions };
    await executePartnerBackfillReconciliation(this.room.runtime, { ...user, ...partner });
  }

  private async count(shop: CatalogScope): Promise<void> {
    const { productId, skuId, isWeighed } = this.random.pick(this.goods);
    const stock = await this.room.stockOf(skuId, shop.shopId);
    // A count can't go below zero: a stock of 1 less 2 is counted as 0, and so is stock that is
    // oversold by more than the change.
    const actualQuantity = Math.max(0, safeAdd(stock, this.random.pick([-2, -1, 1])));
    // For pieces, the book quantity that the count started from goes along with the result.
    const counted = isWeighed
      ? { actualQuantity }
      : { allocations: [{ skuBusinessId: skuId, actualQuantity, bookQuantity: stock }] };
    await this.room.count([{ productBusinessId: productId, ...counted }], shop);
  }

  private async transfer(shop: CatalogScope): Promise<void> {
    const { productId, skuId, isWeighed } = this.random.pick(this.goods);
    const quantity = this.random.between(1, 5);
    const moved = isWeighed ? { quantity } : { allocations: [{ skuBusinessId: skuId, quantity }] };
    await this.room.transfer([{ productBusinessId: productId, ...moved }], shop);
  }

  private async voidDocument(shop: CatalogScope): Promise<void> {
    const { database, runtime } = this.room;
    const table = this.random.pick(DOCUMENTS);
    const billNo = this.pickBill(table, shop);
    if (table === 'sales_exchanges') await voidSalesExchangeAdmin(database, shop, billNo, runtime);
    else await this.room.void(billNo, shop);
  }

  private async voidMoney(shop: CatalogScope): Promise<void> {
    const prefix = this.random.pick(Object.keys(MONEY) as (keyof typeof MONEY)[]);
    const [table, kind] = MONEY[prefix];
    // The prefix narrows the table to the bills that this kind of voiding is meant for.
    await this.settle(shop, { kind, billNo: this.pickBill(table, shop, prefix) });
  }

  private pickBill(table: string, { shopId }: CatalogScope, prefix = ''): string {
    // Versions of a bill share its number, hence `distinct`. The fixed order makes the same draw
    // give the same bill. Bills voided before aren't filtered out and can be picked again. The
    // table's name can't be a parameter, so it is put into the text; callers pass names from the
    // constants above.
    const bills = this.room.database.storage.all<{ billNo: string }>(
      `select distinct bill_no as billNo from ${table} where shop_id = ? and bill_no like ? order by bill_no`,
      [shopId, `${prefix}%`],
    );
    // The text is in Chinese so that `deal` takes it for a refusal and goes on.
    if (bills.length === 0) throw new Error('还没有单据');
    return this.random.pick(bills).billNo;
  }
}

function totalOf(items: readonly SaleItem[]): number {
  // A line without allocations is summed as its own single entry, which covers weighed goods.
  return safeAdd(...items.map((item) => sumLineAmounts(item.allocations ?? [item])));
}
