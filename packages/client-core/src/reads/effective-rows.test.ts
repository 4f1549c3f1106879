import { take } from '@marwinto/object-store';
import { describe, expect, it } from 'vitest';
import {
  PurchaseOrder,
  PurchaseOrderDetail,
  Receipt,
  SalesOrder,
  SalesOrderDetail,
} from '../database/index.ts';
import { SHOP, TENANT } from '../database/testing/shop.ts';
import { openTestDatabase } from '../database/testing/test-database.ts';
import { storeCurrentRows } from '../documents/testing/rows.ts';
import { fetchPurchaseAttributeFrequencyMaps } from '../products/admin/purchase-attributes.ts';
import { readEffectiveRows, readEffectiveRowsByField, readLatestPurchaseArrivals } from './effective-rows.ts';

describe('rows in effect', () => {
  it('leave out what belongs to a cancelled document, and old versions unless they are asked for', async () => {
    const database = openTestDatabase();
    const superseded = { is_latest: false, sequence: 1 };
    for (const [bill_no, status] of [
      ['SO-1', 'confirmed'],
      ['SO-2', 'cancelled'],
    ] as const) {
      const latest = { bill_no, sequence: 2 };
      await storeCurrentRows(
        database,
        SalesOrder,
        { bill_no, ...superseded, status: 'confirmed' },
        { ...latest, status },
      );
      await storeCurrentRows(database, SalesOrderDetail, { bill_no, ...superseded }, latest);
    }
    const read = (model: typeof SalesOrder | typeof SalesOrderDetail, historicalDetails: boolean) =>
      readEffectiveRows<SalesOrder | SalesOrderDetail>(database, {
        model,
        tenantId: TENANT,
        historicalDetails,
      }).map((row) => `${row.bill_no}/${row.sequence}`);
    for (const model of [SalesOrder, SalesOrderDetail]) {
      expect(read(model, false)).toEqual(['SO-1/2']);
      expect(read(model, true)).toEqual(['SO-1/1', 'SO-1/2']);
    }
  });

  it('leave out receipts that were taken back', async () => {
    const database = openTestDatabase();
    await storeCurrentRows(
      database,
      Receipt,
      { bill_no: 'RCT-R1', reference_type: 'manual_receipt' },
      { bill_no: 'RCT-CAN-R1', reference_type: 'manual_receipt_cancellation' },
      { bill_no: 'RCT-R2', reference_type: 'manual_receipt' },
    );
    const values = ['RCT-R1', 'RCT-R2'];
    const query = { model: Receipt, tenantId: TENANT, field: 'bill_no', values } as const;
    expect(readEffectiveRowsByField(database, query)).toMatchObject([{ bill_no: 'RCT-R2' }]);
  });

  it('are never paged before they are chosen', () => {
    const query = { model: Receipt, tenantId: TENANT, clauses: [take(1)] };
    expect(() => readEffectiveRows(openTestDatabase(), query)).toThrow(
      'Effective business pagination must follow validity filtering',
    );
  });
});

describe('purchases', () => {
  const arrive = (bill_no: string, sku_business_id: string, created_at: number, color_name = '红') => ({
    bill_no,
    sku_business_id,
    created_at,
    color_name,
    size_name: 'M',
  });

  it('that were cancelled brought nothing in', async () => {
    const database = openTestDatabase();
    await storeCurrentRows(
      database,
      PurchaseOrder,
      { bill_no: 'PO-1', bill_date: 100 },
      { bill_no: 'PO-2', bill_date: 200 },
      { bill_no: 'PO-3', bill_date: 300, status: 'cancelled' },
    );
    const lines = await storeCurrentRows(
      database,
      PurchaseOrderDetail,
      arrive('PO-2', 'shirt', 5),
      arrive('PO-2', 'shirt', 6, '蓝'),
      arrive('PO-1', 'shirt', 9),
      arrive('PO-3', 'shirt', 10),
      arrive('PO-3', 'skirt', 10),
    );
    const { latestBySku, billDates } = readLatestPurchaseArrivals(database, TENANT, SHOP, ['shirt', 'skirt']);
    expect([...latestBySku]).toEqual([['shirt', lines[1]?.raw]]);
    expect([...billDates]).toEqual([
      ['PO-1', 100],
      ['PO-2', 200],
    ]);

    expect(await fetchPurchaseAttributeFrequencyMaps(database, TENANT, 5)).toEqual({
      colors: new Map([
        ['红', 1],
        ['蓝', 1],
      ]),
      sizes: new Map([['M', 2]]),
    });
  });
});
