/*
 * Checks three detailed reports: purchases by supplier and by order, the flow of money in pages,
 * and the documents of one staff member. Each case opens its own test database, stores raw rows,
 * calls a reader with a scope built from permissions and compares what comes back. The expected
 * values pin down signs, order, substitute names and rights. A user without the needed right is
 * met with a message, which the cases compare too.
 */
import type { Database } from '@marwinto/object-store';
import type { AccountFlowCursor } from '@marwinto/shared/bridge';
import { buildDeletedSupplierName } from '@marwinto/shared/statements';
import { describe, expect, it } from 'vitest';
import {
  Expense,
  Payment,
  PurchaseOrder,
  PurchaseOrderDetail,
  PurchaseReturn,
  PurchaseReturnDetail,
  Receipt,
  SalesExchange,
  SalesExchangeOutDetail,
  SalesExchangeReturnDetail,
  SalesOrder,
  SalesOrderDetail,
  SettlementAllocation,
  Supplier,
} from '../database/index.ts';
import { openTestDatabase } from '../database/testing/test-database.ts';
import { storeCurrentRows } from '../documents/testing/rows.ts';
import { readReportAccountFlows } from './account-flows.ts';
import { readBusinessReports } from './business-reports.ts';
import { readFigureDocuments } from './figure-documents.ts';
import { readPurchaseBreakdown } from './purchase-breakdown.ts';
import { readStaffDocuments } from './staff-documents.ts';
import { DAY, line, NOON, order, runtimeOf, scopeOf } from './testing/documents.ts';

/**
 * A period of a single day; rows at NOON, give or take some milliseconds, fall inside it.
 */
const TODAY = { startDay: DAY, endDay: DAY };
const OWNER = scopeOf(['*']);

describe('the purchases of a period', () => {
  // The name on the bill differs from the one in the Supplier row, which shows where a report has
  // taken it from. `change` is spread last and can therefore replace it.
  const bill = (bill_no: string, supplier_id: string, total: number, change: object = {}) =>
    ({ ...order(bill_no, total), supplier_id, supplier_name: 'old name', ...change }) as Partial<
      PurchaseOrder['raw']
    >;
  // Purchase lines are stored without the total_cost that the shared fixture supplies; the lines
  // of a purchase return keep it.
  const goods = (billNo: string, amount: number, quantity: number, change: object = {}) => {
    const { total_cost: _, ...rest } = line(billNo, amount, quantity, change);
    return rest;
  };

  it('are listed by supplier and by order', async () => {
    const database = openTestDatabase();
    // Though deleted, the supplier is listed under the name in his row, because that row still
    // holds a real one.
    await storeCurrentRows(database, Supplier, { id: 'S1', name: '李厂', is_deleted: true });
    // Bill 1 brings 450 after its discount and bill 2 brings 100, which makes the 550 expected for
    // S1.
    await storeCurrentRows(
      database,
      PurchaseOrder,
      bill('1', 'S1', 500, { discount_amount: 50, final_amount: 450, paid_amount: 200 }),
      bill('2', 'S1', 100, { paid_amount: 100, bill_date: NOON + 1 }),
    );
    await storeCurrentRows(database, PurchaseOrderDetail, goods('1', 500, 5), goods('2', 100, 1));
    // S2 has no Supplier row and the return gives no name, so a substitute name is expected.
    // Nothing was bought from him, hence the negative amount and quantity and an order count of 0.
    await storeCurrentRows(database, PurchaseReturn, {
      bill_no: 'R',
      bill_date: NOON,
      total_amount: 20,
      supplier_id: 'S2',
    });
    await storeCurrentRows(database, PurchaseReturnDetail, line('R', 20, 2.5, { pack_unit_name: 'kg' }));
    // The allocation adds 100 to the 200 that the bill itself records as paid. That makes 300 of
    // 450, so the bill is partial.
    await storeCurrentRows(database, SettlementAllocation, {
      order_table: 'purchase_orders',
      order_bill_no: '1',
      source_bill_no: 'P1',
      direction: 'payment',
      amount: 100,
      action: 'allocate',
      _status: 'synced',
    });
    const { suppliers, orders } = await readPurchaseBreakdown(database, OWNER, TODAY);
    expect(suppliers).toEqual([
      { supplierId: 'S1', supplierName: '李厂', purchaseAmount: 550, purchaseQuantity: 6, orderCount: 2 },
      {
        supplierId: 'S2',
        supplierName: '未知供应商',
        purchaseAmount: -20,
        purchaseQuantity: -2.5,
        orderCount: 0,
        weighedQuantityText: '-2.5 kg',
      },
    ]);
    // The later bill comes first. Unlike the supplier list, an order shows the name written on the
    // bill.
    expect(orders).toMatchObject([
      { billNo: '2', paidAmount: 100, status: 'completed', totalQuantity: 1 },
      { billNo: '1', paidAmount: 300, status: 'partial', supplierName: 'old name' },
    ]);
  });

  it('name a deleted supplier as his last bill does', async () => {
    const database = openTestDatabase();
    // The row holds the placeholder name of a deleted supplier, so a bill has to supply the real
    // one.
    await storeCurrentRows(database, Supplier, {
      id: 'S1',
      name: buildDeletedSupplierName('S1'),
      is_deleted: true,
    });
    // Bill 2 is stored last but dated earlier; the date decides which name wins, not the order of
    // storing.
    await storeCurrentRows(
      database,
      PurchaseOrder,
      bill('1', 'S1', 10, { supplier_name: '李厂' }),
      bill('2', 'S1', 10, { supplier_name: 'zz', bill_date: NOON - 1 }),
    );
    await storeCurrentRows(database, PurchaseOrderDetail, goods('1', 10, 1), goods('2', 10, 1));
    expect((await readPurchaseBreakdown(database, OWNER, TODAY)).suppliers).toMatchObject([
      { supplierName: '李厂' },
    ]);
  });

  it('name no supplier to those who may not see any', async () => {
    const database = openTestDatabase();
    await storeCurrentRows(database, PurchaseOrder, bill('1', 'S1', 10, { supplier_name: '李厂' }));
    await storeCurrentRows(database, PurchaseOrderDetail, goods('1', 10, 1));
    // Yields three names: one supplier, one order and one document behind the purchase figure.
    // Both readers have to hide the name by the same right.
    const namesFor = async (...permissions: readonly string[]) => {
      const scope = scopeOf(['reports.sales.view', 'sensitive.price.purchase', ...permissions]);
      const { suppliers, orders } = await readPurchaseBreakdown(database, scope, TODAY);
      const { items } = readFigureDocuments(database, scope, { ...TODAY, figure: 'purchased' });
      const names = [...suppliers, ...orders].map(({ supplierName }) => supplierName);
      return [...names, ...items.map(({ partnerName }) => partnerName)];
    };
    expect(await namesFor('goods.purchase.view_supplier')).toEqual(['李厂', '李厂', '李厂']);
    // The rows still come, with the general word for a supplier in place of the name.
    expect(await namesFor()).toEqual(['供应商', '供应商', '供应商']);
  });

  it('are for those who may see what goods cost', async () => {
    const read = readPurchaseBreakdown(openTestDatabase(), scopeOf(['goods.purchase.view']), TODAY);
    // The refusal arrives as a rejected promise, so the check has to be awaited or the case would
    // end before it.
    await expect(read).rejects.toThrow('无权查看采购报表明细');
  });
});

describe('the money of a period', () => {
  const read = (database: Database, cursor?: AccountFlowCursor) =>
    readReportAccountFlows(database, OWNER, TODAY, cursor);

  it('comes in pages, each row once', async () => {
    const database = openTestDatabase();
    const many = <Row>(create: (index: number) => Row) =>
      Array.from({ length: 30 }, (_, index) => create(index));
    // Receipts take the even milliseconds from NOON on and payments the odd ones, so the two kinds
    // alternate and no two rows share a moment.
    const receipts = many((index) => ({
      bill_no: `RCT-${index}`,
      receipt_date: NOON + 2 * index,
      amount: 1,
    }));
    const payments = many((index) => ({
      bill_no: `PMT-${index}`,
      payment_date: NOON + 2 * index + 1,
      amount: 2,
    }));
    await storeCurrentRows(database, Receipt, ...receipts);
    await storeCurrentRows(database, Payment, ...payments);
    const first = await read(database);
    // The cursor counts the rows already delivered of each kind instead of holding one offset: the
    // 50 newest rows are 25 receipts and 25 payments.
    expect(first.nextCursor).toEqual({ receipt: 25, payment: 25, expense: 0 });
    // The optional parameter takes undefined, not null, and without a cursor the reader starts at
    // the first page.
    const second = await read(database, first.nextCursor ?? undefined);
    expect(second.nextCursor).toBeNull();
    // A row lost between the two pages would leave fewer than 60 different ids.
    expect(new Set([...first.items, ...second.items].map(({ id }) => id)).size).toBe(60);
  });

  it('tells what each row is', async () => {
    const database = openTestDatabase();
    // RCT-2 and RCT-CAN-2 cancel each other out, and neither is expected below. The match on an
    // array compares its length too, so a leftover row would fail it.
    await storeCurrentRows(
      database,
      Receipt,
      { bill_no: 'RCT-1', receipt_date: NOON, amount: 50, receipt_kind: 'stored_value_top_up' },
      { bill_no: 'RCT-2', receipt_date: NOON, amount: 5 },
      { bill_no: 'RCT-CAN-2', receipt_date: NOON, amount: -5 },
    );
    const expense = { bill_no: 'EXP-1', expense_date: NOON + 1, amount: 3, description: '水费' };
    await storeCurrentRows(database, Expense, { ...expense, payment_method: 'wechat' });
    // Money that goes out gets a minus sign, so the expense of 3 becomes -3. It is a millisecond
    // later than the receipt and comes first.
    expect((await read(database)).items).toMatchObject([
      {
        documentKind: 'expense',
        typeName: '日常支出',
        amount: -3,
        remark: '水费',
        paymentMethodName: '微信',
      },
      { documentKind: 'receipt', typeName: '充值', amount: 50, remark: null },
    ]);
  });

  it('refuses a page that there is not, and those who may not see money', async () => {
    // The counts in a cursor are positions in lists, so a negative one is refused rather than read
    // as the start.
    const cursor = { receipt: -1, payment: 0, expense: 0 };
    await expect(read(openTestDatabase(), cursor)).rejects.toThrow('资金明细页码无效');
    const seller = scopeOf(['reports.sales.view']);
    await expect(readReportAccountFlows(openTestDatabase(), seller, TODAY)).rejects.toThrow(
      '无权查看资金报表',
    );
  });
});

describe('the documents of a user', () => {
  it('tell what he has sold, not what came back', async () => {
    const database = openTestDatabase();
    const by = { created_by: 'U', bill_date: NOON };
    await storeCurrentRows(
      database,
      SalesOrder,
      order('1', 100, by),
      order('2', 70, { created_by: 'other' }),
      order('3', 30, { created_by: '' }),
    );
    await storeCurrentRows(database, SalesOrderDetail, line('1', 100, 2), line('2', 70, 1), line('3', 30, 1));
    // X hands goods out, Y only takes some back, and the third exchange has neither amounts nor
    // lines, so it isn't expected in the list.
    await storeCurrentRows(
      database,
      SalesExchange,
      {
        ...by,
        bill_no: 'X',
        bill_date: NOON + 1,
        customer_name: '何静',
        out_total_amount: 80,
        net_amount: 80,
      },
      { ...by, bill_no: 'Y', bill_date: NOON - 1, return_total_amount: 20, net_amount: -20 },
      { ...by, bill_no: 'empty' },
    );
    await storeCurrentRows(database, SalesExchangeOutDetail, line('X', 80, 4));
    await storeCurrentRows(database, SalesExchangeReturnDetail, line('Y', 20, 1));
    const read = (permissions: readonly string[], staffId = 'U') =>
      readStaffDocuments(database, scopeOf(permissions), TODAY, staffId);
    // Newest first. The fixture's goods cost 5 apiece, so X earns 80 - 4 × 5 = 60 and order 1
    // earns 100 - 2 × 5 = 90. Y shows 0 for both figures instead of a minus for what came back.
    expect(read(['*'])).toMatchObject([
      { billNo: 'X', customerName: '何静', salesAmount: 80, profit: 60 },
      { billNo: '1', customerName: '散客', salesAmount: 100, profit: 90 },
      { billNo: 'Y', documentType: 'sales_exchange', salesAmount: 0, profit: 0 },
    ]);
    const { staffSales } = await readBusinessReports(database, scopeOf(['*']), runtimeOf(database), TODAY);
    // The id is taken from the ranking, so both reports must agree on who stands behind order 3.
    // If the row weren't found, the default 'U' would apply and the match would fail.
    const unknown = staffSales.find(({ staffName }) => staffName === '未知');
    expect(read(['*'], unknown?.staffId)).toMatchObject([{ billNo: '3', salesAmount: 30 }]);
    expect(read(['reports.sales.view']).every(({ profit }) => profit === null)).toBe(true);
    // This reader throws at once instead of returning a promise, hence the function around the
    // call.
    expect(() => read(['sales.view'])).toThrow('无权查看店员单据');
  });
});
