import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { MOBILE_MODEL_CLASSES, schema } from '@marwinto/client-core/database';
import { Database, type SqlRow, Storage } from '@marwinto/object-store';
import { keysToCamelPlain, parseSyncRecord } from '@marwinto/shared/sync';
import { getOrderedSyncManifestTables } from '@marwinto/shared/tables';
import { validateLocalSyncWriteRecord } from '@marwinto/shared/write-policy';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { generateShop, type ShopEventKind, storeShop, writeShopFile } from './index.ts';

const shop = generateShop({ skus: 400, movements: 6000 });
const folder = mkdtempSync(join(tmpdir(), 'shop-'));
let database: Database;

function openDatabase(file: string): Database {
  return new Database(new Storage({ file, schema }), MOBILE_MODEL_CLASSES);
}

function query(...sql: readonly string[]): SqlRow[] {
  return database.storage.all(sql.join(' '));
}

beforeAll(() => {
  const file = join(folder, 'shop.db');
  writeShopFile(file, shop);
  database = openDatabase(file);
});

afterAll(() => {
  database.storage.close();
  rmSync(folder, { recursive: true });
});

it('has as many goods and movements as asked for, and documents of every kind', () => {
  const counted = new Map<string, number>();
  for (const { kind } of shop.events()) counted.set(kind, (counted.get(kind) ?? 0) + 1);
  const kinds: readonly ShopEventKind[] = [
    ...(['opening', 'products', 'sale', 'exchange', 'purchase', 'purchaseReturn', 'check'] as const),
    ...(['transfer', 'receipt', 'payment', 'expense', 'topUp', 'pointsAdjustment', 'void'] as const),
  ];
  expect([...counted.keys()].sort()).toEqual(kinds.toSorted());

  const [skus] = query('select count(*) as count from product_skus');
  const [movements] = query('select count(*) as count from stock_movements');
  expect(skus?.count).toBe(400);
  expect(movements?.count).toBeGreaterThanOrEqual(6000);
  expect(movements?.count).toBeLessThan(6200);
});

it('files goods that have never moved when fewer movements are wanted', () => {
  const rows = [...generateShop({ skus: 500, movements: 10 }).events()].flatMap((event) => event.rows);
  expect(rows.filter(({ table }) => table === 'product_skus')).toHaveLength(500);
});

it('makes the same business of the same seed, in whatever zone it runs', () => {
  const written = (seed: number, zone: string) => {
    process.env.TZ = zone;
    return JSON.stringify([...generateShop({ skus: 50, movements: 300, seed }).events()]);
  };
  const zone = process.env.TZ;
  try {
    expect(written(7, 'America/New_York')).toBe(written(7, 'Asia/Shanghai'));
    expect(written(7, 'UTC')).not.toBe(written(8, 'UTC'));
  } finally {
    if (zone === undefined) delete process.env.TZ;
    else process.env.TZ = zone;
  }
});

it('stores the same rows through the writer of the client as in bulk', async () => {
  const written = openDatabase(':memory:');
  await storeShop(written, shop);
  for (const table of getOrderedSyncManifestTables()) {
    const rows = `select * from ${table} order by id`;
    expect([table, written.storage.all(rows)]).toEqual([table, query(rows)]);
  }
  written.storage.close();
});

it('has only rows that the server and the rules of users accept', () => {
  const context = { tenantId: shop.tenantId, permissions: ['*'] };
  for (const { kind, rows } of shop.events()) {
    for (const { table, values } of rows) {
      const record = keysToCamelPlain(database.collections.get(table)?.rowFrom(values) ?? {});
      expect(() => parseSyncRecord(table, record)).not.toThrow();
      // The rows of the organisation come from the server, and no till may write them.
      if (kind !== 'opening') validateLocalSyncWriteRecord(table, record, { context });
    }
  }
});

const LIVE = `is_latest = 1 and event_type <> 'cancelled'`;

describe('the books', () => {
  it('hold the stock that the documents in force have moved', () => {
    const lines = (table: string, quantity: string) =>
      `select shop_id, sku_business_id, ${quantity} as quantity from ${table} where ${LIVE}`;
    const transferred = (shopColumn: string, sign: string) =>
      `select ${shopColumn}, sku_business_id, ${sign}quantity
       from (select * from inventory_transfer_details where ${LIVE}) as line
       join inventory_transfers as transfer on transfer.id = transfer_id`;
    const documented = [
      lines('purchase_order_details', 'quantity'),
      lines('purchase_return_details', '-quantity'),
      lines('sales_order_details', '-quantity'),
      lines('sales_exchange_return_details', 'quantity'),
      lines('sales_exchange_out_details', '-quantity'),
      lines('inventory_check_details', 'actual_quantity - book_quantity'),
      transferred('source_shop_id', '-'),
      transferred('target_shop_id', ''),
      `select shop_id, sku_business_id, quantity from stock_movements where type = 'init'`,
    ].join(' union all ');
    const stock = (source: string) =>
      query(
        'select shop_id, sku_business_id, round(sum(quantity), 4) as quantity',
        `from (${source}) group by 1, 2 order by 1, 2`,
      );
    const moved = stock('select * from stock_movements');
    expect(moved).toEqual(stock(documented));
    expect(moved.filter(({ quantity }) => Number(quantity) < 0)).toEqual([]);
  });

  it('hold what partners owe by their documents in force, receipts and payments', () => {
    const documents = (table: string, partner: string, amount: string) =>
      `select shop_id, ${partner} as partner_id, ${amount} as amount from ${table} where ${LIVE}`;
    const notFromStoredValue = `and payment_method <> 'balance'`;
    const documented = [
      `${documents('sales_orders', 'customer_id', 'final_amount - paid_amount')} ${notFromStoredValue}`,
      `${documents('sales_exchanges', 'customer_id', 'net_amount - paid_amount')} ${notFromStoredValue}`,
      documents('purchase_orders', 'supplier_id', 'paid_amount - final_amount'),
      documents('purchase_returns', 'supplier_id', 'total_amount'),
      `select shop_id, customer_id, -amount from receipts
       where reference_type like 'manual_receipt%' and receipt_kind is null`,
      `select shop_id, supplier_id, amount from payments where reference_type like 'manual_payment%'`,
      `select shop_id, partner_id, amount from partner_ar_flows where reference_no = 'OPEN'`,
    ].join(' union all ');
    const balances = (source: string) =>
      query(
        'select shop_id, partner_id, round(sum(amount), 2) as balance',
        `from (${source}) group by 1, 2 having balance <> 0 order by 1, 2`,
      );
    const booked = balances('select * from partner_ar_flows');
    expect(booked).toEqual(balances(documented));
    expect(booked.length).toBeGreaterThan(20);
  });

  it('settle no document beyond its amount', () => {
    const open = [
      'select bill_no, final_amount - paid_amount as unpaid from sales_orders',
      'select bill_no, net_amount - paid_amount from sales_exchanges',
      'select bill_no, final_amount - paid_amount from purchase_orders',
    ].join(' union ');
    const settled = query(
      'select order_bill_no, round(sum(amount), 2) as settled, round(unpaid, 2) as unpaid',
      `from settlement_allocations join (${open}) on bill_no = order_bill_no group by order_bill_no`,
    );
    expect(settled.length).toBeGreaterThan(50);
    for (const row of settled) {
      expect(Number(row.settled)).toBeGreaterThanOrEqual(0);
      expect(Number(row.settled)).toBeLessThanOrEqual(Number(row.unpaid));
    }
  });

  it('keep nothing of voided documents', () => {
    const headers = ['sales_orders', 'sales_exchanges', 'purchase_orders', 'purchase_returns'];
    const voided = [...headers, 'inventory_checks', 'inventory_transfers']
      .map((table) => `select bill_no from ${table} where status = 'cancelled'`)
      .join(' union ');
    expect(query(voided).length).toBeGreaterThan(5);
    const remains = (table: string, amount: string, reference: string, ...keys: readonly string[]) =>
      query(
        `select ${[reference, ...keys]}, round(sum(${amount}), 4) as remains from ${table}`,
        `where ${reference} in (${voided}) group by ${[reference, ...keys]} having remains <> 0`,
      );
    expect(remains('stock_movements', 'quantity', 'reference_no', 'shop_id', 'sku_business_id')).toEqual([]);
    expect(remains('stock_movements', 'total_cost', 'reference_no', 'shop_id')).toEqual([]);
    expect(remains('partner_ar_flows', 'amount', 'reference_no')).toEqual([]);
    expect(remains('receipts', 'amount', 'reference_no')).toEqual([]);
    expect(remains('payments', 'amount', 'reference_no')).toEqual([]);
    expect(remains('settlement_allocations', 'amount', 'source_bill_no')).toEqual([]);
  });
});
