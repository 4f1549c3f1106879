import { randomUUID } from 'node:crypto';
import { buildOpeningBalanceAdjustment } from '@marwinto/shared/finance';
import {
  compileCancelReceiptLedger,
  compileCancelSaleLedger,
  compileExchangeLedger,
  compileSaleLedger,
} from '@marwinto/shared/ledger';
import { keysToCamelPlain, type SyncChangeSet, type SyncRecord } from '@marwinto/shared/sync';
import { DEFAULT_RETAIL_POINTS_RULES } from '@marwinto/shared/tenant';
import {
  type Bill,
  cancelVersions,
  exchangeRows,
  RowWriter,
  type ShopRow,
  saleRows,
} from '../books/index.ts';
import { completeRecord } from '../store/index.ts';
import type { Till } from './till.ts';

export interface Goods {
  readonly productId: string;
  readonly skuId: string;
  readonly code: string;
}

/** A document with the rows that a till has written of it. */
export interface Written {
  readonly bill: Bill;
  readonly rows: readonly ShopRow[];
  /** The versions that gave way to it, whole. */
  readonly replaced?: readonly ShopRow[];
}

const NO_RETAIL = {
  retailEnabled: false,
  storedValueBalance: 0,
  effectivePointsEnabled: false,
  pointsSettings: DEFAULT_RETAIL_POINTS_RULES,
  availablePointsBefore: 0,
};

/** Writes what a till writes by itself, as it would push it. */
export class Desk {
  readonly till: Till;
  private readonly write = new RowWriter({ id: randomUUID });
  private number = 0;

  constructor(till: Till) {
    this.till = till;
  }

  /** A row with the columns that all have. */
  row(table: string, fields: SyncRecord): SyncRecord {
    const columns = {
      id: randomUUID(),
      tenantId: this.till.tenantId,
      isDeleted: false,
      createdAt: Date.now(),
    };
    return completeRecord(table, { ...columns, ...fields });
  }

  customer(name: string, phone: string): SyncRecord {
    return this.row('customers', { name, phone, tags: '[]' });
  }

  product(code: string): { readonly goods: Goods; readonly changes: SyncChangeSet } {
    const [productId, skuId] = [randomUUID(), randomUUID()];
    const head = () => ({ sequence: 1, eventType: 'created', isLatest: true, eventId: randomUUID() });
    const product = this.row('products', {
      ...head(),
      businessId: productId,
      code,
      specMode: 'single',
      status: 'active',
      images: '[]',
    });
    const sku = this.row('product_skus', {
      ...head(),
      businessId: skuId,
      productBusinessId: productId,
      productId: product.id,
      sku: code,
    });
    return {
      goods: { productId, skuId, code },
      changes: created({ products: [product], product_skus: [sku] }),
    };
  }

  bill(prefix = 'SO'): Bill {
    const { tenantId, shopId, userId: operatedBy } = this.till;
    const billNo = `${prefix}-20260101-120000-${this.till.deviceId}${++this.number}`;
    return { tenantId, shopId, billNo, billDate: new Date(), operatedBy };
  }

  sell(
    customer: SyncRecord,
    goods: Goods,
    { quantity = 2, unitPrice = 10, paidAmount = 0, alsoSold = [] as readonly Goods[] } = {},
  ): Written {
    const bill = this.bill();
    const partner = { id: String(customer.id), name: String(customer.name) };
    const ledger = compileSaleLedger({
      ...bill,
      ...NO_RETAIL,
      customerId: partner.id,
      customerName: partner.name,
      walkIn: false,
      paymentMethod: 'cash',
      paidAmount,
      items: [goods, ...alsoSold].map((sold) => itemOf(sold, quantity, unitPrice)),
    });
    const sale = { customer: partner, ledger, paymentMethod: 'cash', remark: undefined };
    return { bill, rows: saleRows(this.write, bill, sale).rows };
  }

  void({ bill, rows }: Written): Written {
    const versions = cancelVersions(this.write, rows, { ...bill, operatedBy: this.till.userId }, '');
    const { values: header } = rows.find(({ table }) => table === 'sales_orders') ?? { values: {} as never };
    const ledger = compileCancelSaleLedger({
      ...bill,
      customerId: String(header.customer_id),
      customerName: String(header.customer_name),
      cancelledBy: this.till.userId,
      cancelledAt: new Date(),
      finalAmount: Number(header.final_amount),
      embeddedPaidAmount: Number(header.paid_amount),
      paymentMethod: 'cash',
      details: rows
        .filter(({ table }) => table === 'sales_order_details')
        .map(({ values }) => ({
          skuBusinessId: String(values.sku_business_id),
          quantity: Number(values.quantity),
        })),
    });
    return {
      bill,
      rows: [...versions.rows, ...this.write.ledger({ ...bill, operatedBy: this.till.userId }, ledger)],
      replaced: versions.changes.map(({ table, values }) => {
        const version = rows.find((row) => row.values.id === values.id);
        return { table, values: { ...version?.values, ...values } };
      }),
    };
  }

  /** A receipt that pays a part of a bill. */
  allocation({ bill: { billNo }, rows }: Written, amount: number) {
    const { shopId, userId } = this.till;
    const source = this.bill('RC').billNo;
    const customerId = rows.find(({ table }) => table === 'sales_orders')?.values.customer_id;
    const receipt = this.row('receipts', {
      shopId,
      billNo: `RCT-${source}`,
      customerId,
      amount,
      paymentMethod: 'cash',
      referenceType: 'manual_receipt',
      referenceNo: billNo,
      createdBy: userId,
    });
    const paid = this.row('partner_ar_flows', {
      shopId,
      partnerType: 'customer',
      partnerId: customerId,
      flowType: 'receipt',
      amount: -amount,
      referenceType: 'manual_receipt',
      referenceNo: source,
      operatedBy: userId,
    });
    const allocation = this.row('settlement_allocations', {
      shopId,
      direction: 'receipt',
      sourceType: 'receipt',
      sourceBillNo: source,
      orderTable: 'sales_orders',
      orderBillNo: billNo,
      allocationKey: `v3:${randomUUID()}`,
      action: 'allocate',
      amount,
      origin: 'client',
      operatedBy: userId,
    });
    return {
      source,
      allocation,
      changes: created({
        receipts: [receipt],
        partner_ar_flows: [paid],
        settlement_allocations: [allocation],
      }),
    };
  }

  /** The void of a receipt; automatic because the only sale that it paid is void. */
  cancelReceipt(sourceBillNo: string, customer: SyncRecord, amount: number, automatic = true): Written {
    const bill = { ...this.bill('RC'), billNo: sourceBillNo };
    const ledger = compileCancelReceiptLedger({
      ...bill,
      sourceBillNo,
      customerId: String(customer.id),
      customerName: String(customer.name),
      paymentMethod: 'cash',
      amount,
      automatic,
      storedValueBalance: 0,
      deallocations: [],
    });
    return { bill, rows: this.write.ledger(bill, ledger) };
  }

  /** Changes the opening balance of a customer from one amount to another. */
  adjustOpeningBalance(customer: SyncRecord, flowIds: readonly string[], before: number, after: number) {
    const { tenantId, shopId, userId } = this.till;
    const flowId = randomUUID();
    const partner = { partnerType: 'customer', partnerId: String(customer.id) } as const;
    const snapshot = { tenantId, shopId, ...partner, openingBalance: before, flowIds };
    const { changes, ...draft } = buildOpeningBalanceAdjustment(snapshot, after, flowId);
    const flow = this.row('partner_ar_flows', {
      ...draft,
      ...partner,
      id: flowId,
      shopId,
      operatedBy: userId,
    });
    const log = this.row('operation_logs', {
      userId,
      operationType: 'update',
      module: 'customer',
      action: 'adjust_customer_opening_balance',
      resourceType: 'opening_balance_adjustment',
      resourceId: flowId,
      changes: JSON.stringify(changes),
    });
    return { flowId, changes: created({ partner_ar_flows: [flow], operation_logs: [log] }) };
  }

  /** Takes goods of a sale back, at its prices. */
  takeBack({ rows }: Written, goods: Goods, quantity: number): Written {
    const header = rows.find(({ table }) => table === 'sales_orders')?.values;
    const line = rows.find(({ table }) => table === 'sales_order_details')?.values;
    const bill = this.bill('EX');
    const customer = { id: String(header?.customer_id), name: String(header?.customer_name) };
    const unitPrice = Number(line?.unit_price);
    const ledger = compileExchangeLedger({
      ...bill,
      ...NO_RETAIL,
      customerId: customer.id,
      customerName: customer.name,
      walkIn: false,
      paymentMethod: 'cash',
      paidAmount: -quantity * unitPrice,
      discountAmount: 0,
      returnItems: [{ ...itemOf(goods, quantity, unitPrice), originalDetailId: String(line?.id) }],
      outItems: [],
      storedValueEverEnabled: false,
      hasOriginalOrder: true,
      pointsRefunded: 0,
      pointsClawback: 0,
      pointsEarned: 0,
      returnCreditAllocations: [],
    });
    const originalOrderId = String(header?.id);
    return { bill, rows: exchangeRows(this.write, bill, { customer, ledger, originalOrderId }).rows };
  }
}

function itemOf({ productId, skuId, code }: Goods, quantity: number, unitPrice: number) {
  return {
    productBusinessId: productId,
    productCode: code,
    skuBusinessId: skuId,
    sku: code,
    colorName: '均色',
    sizeName: '均码',
    quantity,
    unitPrice,
    isPackPrice: false,
  };
}

export function created(rows: Readonly<Record<string, readonly SyncRecord[]>>): SyncChangeSet {
  return Object.fromEntries(
    Object.entries(rows).map(([table, records]) => [table, { created: records, updated: [], deleted: [] }]),
  );
}

export function updated(table: string, ...records: readonly SyncRecord[]): SyncChangeSet {
  return { [table]: { created: [], updated: records, deleted: [] } };
}

/** The changes as a till's store collects them: new rows, and known ones with their changes. */
export function changesOf(...documents: readonly Written[]): SyncChangeSet {
  const recordsOf = (rows: readonly ShopRow[], table: string) =>
    rows
      .filter((row) => row.table === table)
      .map(({ values }) => completeRecord(table, keysToCamelPlain(values)));
  const written = documents.flatMap(({ rows }) => rows);
  const replaced = documents.flatMap((document) => document.replaced ?? []);
  const tables = new Set([...written, ...replaced].map(({ table }) => table));
  return Object.fromEntries(
    Array.from(tables, (table) => [
      table,
      { created: recordsOf(written, table), updated: recordsOf(replaced, table), deleted: [] },
    ]),
  );
}
