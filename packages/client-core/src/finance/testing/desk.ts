import { generateBillNo } from '@marwinto/shared/documents';
import type { SettlementOrderTable } from '@marwinto/shared/finance';
import { Customer, Supplier } from '../../database/index.ts';
import { SELLER, SHOP, TENANT } from '../../database/testing/shop.ts';
import { storeCurrentRows } from '../../documents/testing/rows.ts';
import { PartnerAccountProjectionService } from '../../projections/index.ts';
import {
  fetchLiveHeads,
  loadDocumentSettlementFactsBatch,
  queryPartnerAccountBalance,
  type SettlementFactsWithUnpaid,
} from '../../reads/index.ts';
import type { SalesOrderItem } from '../../sales/index.ts';
import { type CounterOptions, TestCounter } from '../../sales/testing/counter.ts';
import {
  executeFinanceWriteCommand,
  type FinanceRuntime,
  type FinanceWriteAction,
} from '../commands/index.ts';
import { buildDocumentSettlementTarget } from '../document-settlement/index.ts';
import { MoneyFlowService } from '../money-flow-service.ts';

export const scope = { tenantId: TENANT, shopId: SHOP, userId: SELLER, permissions: ['*'] } as const;

/** A shop that sells on credit and settles later. */
export class TestDesk implements FinanceRuntime {
  readonly counter: TestCounter;
  readonly money: MoneyFlowService;
  readonly accounts: PartnerAccountProjectionService;
  private readonly goods: SalesOrderItem;

  private constructor(counter: TestCounter, goods: SalesOrderItem) {
    const { database } = counter.catalogue;
    this.counter = counter;
    this.goods = goods;
    this.money = new MoneyFlowService({ ...counter.catalogue, onlineTrade: counter.onlineTrade });
    this.accounts = new PartnerAccountProjectionService(database);
  }

  static async open(options?: CounterOptions): Promise<TestDesk> {
    const counter = await TestCounter.open(options);
    return new TestDesk(counter, await counter.stock('A1', 100_000, 100_000));
  }

  get database() {
    return this.counter.catalogue.database;
  }

  async addPartner(partnerType: 'customer' | 'supplier'): Promise<string> {
    const row = { name: '王姐' };
    const [partner] =
      partnerType === 'customer'
        ? await storeCurrentRows(this.database, Customer, row)
        : await storeCurrentRows(this.database, Supplier, row);
    if (!partner) throw new Error('no partner was stored');
    return partner.id;
  }

  /** Sells one piece, and returns the number of the sale. */
  async sell(customerId: string, price: number, paidAmount = 0): Promise<string> {
    const billNo = nextBillNo('SO');
    const items = [{ ...this.goods, unitPrice: price }];
    await this.counter.sell(items, { customerId, billNo, paidAmount, permissions: ['*'] });
    return billNo;
  }

  voidSale(billNo: string) {
    return this.counter.service.cancel({ billNo, tenantId: TENANT, cancelledBy: SELLER, permissions: ['*'] });
  }

  execute(action: FinanceWriteAction, permissions: readonly string[] = ['*']) {
    return executeFinanceWriteCommand(this.database, { ...scope, permissions }, action, this);
  }

  async receive(customerId: string, amount: number): Promise<string> {
    const input = { customerId, amount, billNo: nextBillNo('RC') };
    return (await this.execute({ kind: 'createReceipt', input })).billNo;
  }

  /** The server takes everything that waits to be pushed. */
  synchronise(): void {
    const { collections, storage } = this.database;
    for (const table of collections.keys()) {
      storage.run(`update "${table}" set _status = 'synced', _changed = '' where _status <> 'synced'`);
    }
  }

  balance(partnerType: 'customer' | 'supplier', partnerId: string): number {
    return queryPartnerAccountBalance(this.database, { ...scope, partnerType, partnerId });
  }

  factsOf(table: SettlementOrderTable, billNo: string): SettlementFactsWithUnpaid {
    const headers = fetchLiveHeads(this.database, table, TENANT, [billNo]);
    const query = { database: this.database, tenantId: TENANT, table, headers, includeEmbeddedCash: false };
    const facts = loadDocumentSettlementFactsBatch(query).get(billNo);
    if (!facts) throw new Error(`${billNo} is not there`);
    return facts;
  }

  /** The document as the user sees it right before he settles it. */
  targetOf(billNo: string, table: SettlementOrderTable = 'sales_orders') {
    const [head] = fetchLiveHeads(this.database, table, TENANT, [billNo]);
    const target =
      head && buildDocumentSettlementTarget(table, head, scope, this.factsOf(table, billNo).unpaid);
    if (!target) throw new Error(`${billNo} can't be settled`);
    return target;
  }
}

let numbers = 0;

/** Numbers made within one second could be the same. */
export function nextBillNo(prefix: string): string {
  numbers += 1;
  return `${generateBillNo(prefix)}${numbers}`;
}
