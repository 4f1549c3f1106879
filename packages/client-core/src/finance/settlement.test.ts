import type { SettlementOrderTable } from '@marwinto/shared/finance';
import { safeAdd, safeSubtract } from '@marwinto/shared/money';
import type { SettlementDirection } from '@marwinto/shared/tables';
import * as fc from 'fast-check';
import { expect, it } from 'vitest';
import { SELLER, SHOP, TENANT } from '../database/testing/shop.ts';
import { loadSourceNetAllocations } from '../reads/index.ts';
import { OpeningBalanceAdjustmentService } from './opening-balance.ts';
import { executePartnerBackfillReconciliation } from './reconciliation/index.ts';
import { nextBillNo, TestDesk } from './testing/desk.ts';
import { TestExchanges } from './testing/exchanges.ts';
import { TestPurchases } from './testing/purchases.ts';

const user = { tenantId: TENANT, shopId: SHOP, operatedBy: SELLER, permissions: ['*'] };

interface OpenDocument {
  readonly table: SettlementOrderTable;
  readonly total: number;
  readonly paid: number;
}

/** The expected account of a partner, worked out from the steps alone and from nothing that is stored. */
abstract class Account {
  abstract readonly partnerType: 'customer' | 'supplier';
  abstract readonly direction: SettlementDirection;
  readonly documents = new Map<string, OpenDocument>();
  readonly money = new Map<string, number>();
  readonly returns = new Map<string, number>();
  readonly gone: string[] = [];
  readonly desk: TestDesk;
  readonly partnerId: string;
  readonly opening: number;

  constructor(desk: TestDesk, partnerId: string, opening: number) {
    this.desk = desk;
    this.partnerId = partnerId;
    this.opening = opening;
  }

  abstract trade(total: number, paid: number, pick: number): Promise<[SettlementOrderTable, string]>;
  abstract settle(amount: number, documentBillNo?: string): Promise<string>;
  abstract voidDocument(billNo: string): Promise<unknown>;
  abstract voidMoney(billNo: string): Promise<unknown>;
  abstract giveBack(amount: number, documentBillNo?: string): Promise<string>;
  abstract voidReturn(billNo: string): Promise<unknown>;

  factsOf(billNo: string) {
    return this.desk.factsOf(this.tableOf(billNo), billNo);
  }

  protected tableOf(billNo: string): SettlementOrderTable {
    const document = this.documents.get(billNo);
    if (!document) throw new Error(`${billNo} is not there`);
    return document.table;
  }

  reconcile() {
    const { partnerType, partnerId } = this;
    return executePartnerBackfillReconciliation(this.desk.money, { ...user, partnerType, partnerId });
  }

  assertBalanced(): void {
    const { desk, documents, money, returns } = this;
    const owed = [...documents.values()].map(({ total, paid }) => safeSubtract(total, paid));
    const settled = [...money.values(), ...returns.values()];
    const balance = safeSubtract(safeAdd(this.opening, ...owed), safeAdd(...settled));
    expect(desk.balance(this.partnerType, this.partnerId)).toBe(balance);

    const sources = new Map([...money, ...returns]);
    const allocated = loadSourceNetAllocations({
      database: desk.database,
      tenantId: TENANT,
      direction: this.direction,
      sourceBillNos: [...sources.keys(), ...this.gone],
    });
    for (const [source, amount] of sources) {
      expect(allocated.get(source)?.netAllocated).toBeLessThanOrEqual(amount);
    }
    for (const source of this.gone) expect(allocated.get(source)).toEqual({ netAllocated: 0, links: [] });

    const links = [...allocated.values()].flatMap((source) => source.links);
    for (const [billNo, { total, paid }] of documents) {
      const linked = links.filter(({ orderBillNo }) => orderBillNo === billNo).map(({ amount }) => amount);
      const facts = this.factsOf(billNo);
      expect(facts.settled).toBe(safeAdd(paid, ...linked));
      expect(facts.settled).toBeLessThanOrEqual(total);
    }
    expect(links.every(({ orderBillNo }) => documents.has(orderBillNo))).toBe(true);
  }
}

class CustomerAccount extends Account {
  readonly partnerType = 'customer';
  readonly direction = 'receipt';
  private readonly exchanges = new TestExchanges(this.desk.database);

  async trade(total: number, paid: number, pick: number): Promise<[SettlementOrderTable, string]> {
    return pick % 3 === 0
      ? ['sales_exchanges', await this.exchanges.exchange(this.partnerId, total, paid)]
      : ['sales_orders', await this.desk.sell(this.partnerId, total, paid)];
  }

  async settle(amount: number, documentBillNo?: string) {
    const documentTarget = documentBillNo
      ? this.desk.targetOf(documentBillNo, this.tableOf(documentBillNo))
      : undefined;
    const input = { customerId: this.partnerId, amount, documentTarget, billNo: nextBillNo('RC') };
    return (await this.desk.execute({ kind: 'createReceipt', input })).billNo;
  }

  voidDocument(billNo: string): Promise<unknown> {
    return this.tableOf(billNo) === 'sales_orders'
      ? this.desk.voidSale(billNo)
      : this.exchanges.cancel(billNo);
  }

  voidMoney(billNo: string) {
    return this.desk.execute({ kind: 'voidReceiptDoc', billNo });
  }

  giveBack(amount: number, documentBillNo?: string) {
    return this.exchanges.exchange(this.partnerId, -amount, 0, documentBillNo);
  }

  voidReturn(billNo: string) {
    return this.exchanges.cancel(billNo);
  }
}

class SupplierAccount extends Account {
  readonly partnerType = 'supplier';
  readonly direction = 'payment';
  private readonly purchases = new TestPurchases(this.desk);

  async trade(total: number, paid: number): Promise<[SettlementOrderTable, string]> {
    return ['purchase_orders', await this.purchases.order(this.partnerId, total, paid)];
  }

  async settle(amount: number, documentBillNo?: string) {
    const documentTarget = documentBillNo ? this.desk.targetOf(documentBillNo, 'purchase_orders') : undefined;
    const input = { supplierId: this.partnerId, amount, documentTarget, billNo: nextBillNo('PM') };
    return (await this.desk.execute({ kind: 'createPayment', input })).billNo;
  }

  voidDocument(billNo: string) {
    return this.purchases.voidOrder(billNo);
  }

  voidMoney(billNo: string) {
    return this.desk.execute({ kind: 'voidPaymentDoc', billNo });
  }

  giveBack(amount: number, documentBillNo?: string) {
    return this.purchases.giveBack(this.partnerId, amount, documentBillNo);
  }

  voidReturn(billNo: string) {
    return this.purchases.voidReturn(billNo);
  }
}

const STEPS = [
  'trade',
  'settle',
  'settleOne',
  'giveBack',
  'voidDocument',
  'voidMoney',
  'voidReturn',
  'reconcile',
] as const;

interface Step {
  readonly kind: (typeof STEPS)[number];
  readonly cents: number;
  /** Chooses one of the documents, or a part of one. */
  readonly pick: number;
}

const step: fc.Arbitrary<Step> = fc.record({
  kind: fc.constantFrom(...STEPS, 'trade', 'settle'),
  cents: fc.integer({ min: 1, max: 30_000 }),
  pick: fc.integer({ min: 0, max: 99 }),
});

function pickFrom(billNos: Iterable<string>, pick: number): string | undefined {
  const all = [...billNos];
  return all[pick % all.length];
}

async function take(account: Account, { kind, cents, pick }: Step): Promise<void> {
  const { documents, money, returns } = account;
  const amount = cents / 100;
  const document = pickFrom(documents.keys(), pick);
  switch (kind) {
    case 'trade': {
      const paid = pick < 50 ? 0 : Math.floor((cents * pick) / 99) / 100;
      const [table, billNo] = await account.trade(amount, paid, pick);
      documents.set(billNo, { table, total: amount, paid });
      break;
    }
    case 'settle':
      money.set(await account.settle(amount), amount);
      break;
    case 'settleOne': {
      const unpaid = document ? account.factsOf(document).unpaid : 0;
      const part = Math.min(amount, unpaid);
      if (document && part > 0) money.set(await account.settle(part, document), part);
      break;
    }
    case 'giveBack':
      returns.set(await account.giveBack(amount, document), amount);
      break;
    case 'voidDocument':
      if (document) await account.voidDocument(document);
      documents.delete(document ?? '');
      break;
    case 'voidMoney':
      await voidSource(account, money, pick, (billNo) => account.voidMoney(billNo));
      break;
    case 'voidReturn':
      await voidSource(account, returns, pick, (billNo) => account.voidReturn(billNo));
      break;
    case 'reconcile':
      await account.reconcile();
      break;
  }
}

async function voidSource(
  account: Account,
  sources: Map<string, number>,
  pick: number,
  run: (billNo: string) => Promise<unknown>,
): Promise<void> {
  const billNo = pickFrom(sources.keys(), pick);
  if (!billNo) return;
  await run(billNo);
  sources.delete(billNo);
  account.gone.push(billNo);
}

it.each([
  ['customer', CustomerAccount],
  ['supplier', SupplierAccount],
] as const)('keeps the account of a %s balanced, whatever happens', async (partnerType, AccountOf) => {
  const desk = await TestDesk.open();
  const openings = new OpeningBalanceAdjustmentService(desk.database, desk.money.offlineWrites);
  const history = fc.array(step, { minLength: 1, maxLength: 14 });
  await fc.assert(
    fc.asyncProperty(fc.integer({ min: -5000, max: 20_000 }), history, async (openingCents, steps) => {
      const partnerId = await desk.addPartner(partnerType);
      const opening = openingCents / 100;
      if (opening !== 0) {
        const baseline = await openings.read({ ...user, partnerType, partnerId });
        await openings.create(baseline, opening, SELLER, ['*']);
      }
      const account = new AccountOf(desk, partnerId, opening);
      desk.synchronise();
      for (const each of steps) {
        await take(account, each);
        account.assertBalanced();
        desk.synchronise();
      }

      // Money that lies idle by now is put on a document.
      for (const kind of ['trade', 'reconcile'] as const)
        await take(account, { kind, cents: 50_000, pick: 0 });
      account.assertBalanced();

      const voids = [...steps, 'trade'].flatMap(() => ['voidMoney', 'voidReturn', 'voidDocument'] as const);
      for (const kind of voids) await take(account, { kind, cents: 1, pick: 0 });
      account.assertBalanced();
      expect(desk.balance(partnerType, partnerId)).toBe(opening);
    }),
    { numRuns: 40 },
  );
});
