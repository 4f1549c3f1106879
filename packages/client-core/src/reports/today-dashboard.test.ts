/*
 * Checks the day's dashboard against rows stored directly: which bills and money count, how the
 * sums come out, which figures a permission opens and how quantities are worded.
 * `openShopOfOneDay` builds the set of bills that several tests share, so a change to it moves
 * their expected numbers. Each test opens its own database, and `read` runs the dashboard on it
 * with a real inventory projection.
 */
import type { Database } from '@marwinto/object-store';
import { safeAdd } from '@marwinto/shared/money';
import { describe, expect, it } from 'vitest';
import {
  Expense,
  Payment,
  Product,
  ProductSku,
  Receipt,
  SalesExchange,
  SalesExchangeOutDetail,
  SalesExchangeReturnDetail,
  SalesOrder,
  SalesOrderDetail,
  StockMovement,
} from '../database/index.ts';
import { OTHER_SHOP } from '../database/testing/shop.ts';
import { openTestDatabase } from '../database/testing/test-database.ts';
import { storeCurrentRows } from '../documents/testing/rows.ts';
import { DAY, LAST_MOMENT, line, NOON, order, runtimeOf, scopeOf } from './testing/documents.ts';
import { readTodayDashboard } from './today-dashboard.ts';

/**
 * The day is fixed by default, so the results don't depend on when the tests run.
 */
const read = (database: Database, permissions: readonly string[] = ['*'], day = DAY) =>
  readTodayDashboard(database, scopeOf(permissions), runtimeOf(database), day);

async function openShopOfOneDay(): Promise<Database> {
  const database = openTestDatabase();
  // Only `A` and `late` count, with 90 and 30.5. The others differ by one trait each, such as a
  // date one millisecond too late, and their 1000 would stand out in any sum.
  await storeCurrentRows(
    database,
    SalesOrder,
    order('A', 100, { discount_amount: 10, final_amount: 90 }),
    order('late', 30.5, { bill_date: LAST_MOMENT }),
    order('tomorrow', 1000, { bill_date: LAST_MOMENT + 1 }),
    order('elsewhere', 1000, { shop_id: OTHER_SHOP }),
    order('voided', 1000, { status: 'cancelled' }),
    order('A', 1000, { is_latest: false }),
  );
  // The lines that count have 3, 2 and 3 pieces, 8 in all.
  await storeCurrentRows(
    database,
    SalesOrderDetail,
    line('A', 60, 3),
    line('A', 40, 2),
    line('A', 1000, 50, { is_latest: false }),
    // A line from before lines kept their cost.
    line('late', 30.5, 3, { total_cost: null, unit_cost_snapshot: 10.005 }),
    line('voided', 1000, 10),
  );
  // Adds 30 to the sales of the day, 80 handed out less 50 taken back.
  await storeCurrentRows(database, SalesExchange, {
    bill_no: 'X',
    bill_date: NOON,
    out_total_amount: 80,
    return_total_amount: 50,
    discount_amount: 0,
    net_amount: 30,
  });
  // Two pieces out and one back raise the quantity from 8 to 9.
  await storeCurrentRows(database, SalesExchangeOutDetail, line('X', 80, 2));
  await storeCurrentRows(database, SalesExchangeReturnDetail, line('X', 50, 1));
  return database;
}

describe(`today's dashboard`, () => {
  it('adds up the sales of the day in the shop, less what came back', async () => {
    // The amount is 90 + 30.5 + 30. The exchange adds to it but isn't counted as an order. The
    // cost of `late` is 3 × 10.005, rounded to 30.02, and the profit is 150.5 - 25 - 30.02 - 10 +
    // 5.
    expect(await read(await openShopOfOneDay())).toMatchObject({
      todaySalesAmount: 150.5,
      todaySalesOrderCount: 2,
      todaySalesQuantity: 9,
      // Costs of 25 and 30.02, 10 for the goods handed out, 5 back.
      todayGrossProfit: 90.48,
    });
  });

  it('counts the money that came in and went out, but nothing that was taken back', async () => {
    const database = openTestDatabase();
    const receipt = { receipt_date: NOON, payment_method: 'cash', reference_type: 'manual_receipt' } as const;
    // The 40 and its reversal cancel out, and the 7 paid from a balance isn't new money, which
    // leaves 100 + 0.1.
    await storeCurrentRows(
      database,
      Receipt,
      { ...receipt, bill_no: 'RCT-1', amount: 100 },
      { ...receipt, bill_no: 'RCT-2', amount: 0.1 },
      { ...receipt, bill_no: 'RCT-3', amount: 40 },
      { ...receipt, bill_no: 'RCT-CAN-3', amount: -40 },
      { ...receipt, bill_no: 'RCT-4', amount: 7, payment_method: 'balance' },
    );
    await storeCurrentRows(database, Payment, {
      bill_no: 'PMT-1',
      payment_date: NOON,
      amount: 30,
      reference_type: 'purchase',
    });
    await storeCurrentRows(database, Expense, { bill_no: 'EXP-1', expense_date: LAST_MOMENT, amount: 5 });
    // The outgoing side is the payment of 30 plus the expense of 5, which falls on the last
    // millisecond of the day.
    expect(await read(database)).toMatchObject({ todayIncome: 100.1, todayExpense: 35 });
  });

  // Null stands for a figure that the user may not see, 0 for one that is allowed but empty: the
  // shared shop has no receipts and no stock movements. Fields that a row doesn't name aren't
  // checked.
  it.each([
    [['reports.sales.view'], { todaySalesAmount: 150.5, todayGrossProfit: null, currentTotalStock: null }],
    [['reports.sales.view', 'sensitive.price.profit'], { todayGrossProfit: 90.48, todayIncome: null }],
    [['reports.account.view'], { todaySalesAmount: null, todaySalesOrderCount: null, todayIncome: 0 }],
    [
      ['sensitive.inventory.view'],
      { currentTotalStock: 0, currentTotalStockText: '0 件', todayIncome: null },
    ],
  ])('shows to %j what they allow', async (permissions, expected) => {
    expect(await read(await openShopOfOneDay(), permissions)).toMatchObject(expected);
  });

  // Each product sells 2 and has 5 in stock. With two different units the numbers are still added,
  // to 4 and 10, but shown without a unit.
  it.each([
    ['all in pairs', ['双'], undefined, { todayWeighedQuantityText: '2双', currentTotalStockText: '5 双' }],
    ['of two units', ['双', '条'], undefined, { todayWeighedQuantityText: '4', currentTotalStockText: '10' }],
    ['in kilograms', [null], 'kg', { todayWeighedQuantityText: '2 kg', currentTotalStockText: '5 kg' }],
  ] as const)('shows the unit of goods %s', async (_, baseUnits, measure_unit, expected) => {
    const database = openTestDatabase();
    for (const [index, base_unit_name] of baseUnits.entries()) {
      const id = `P${index}`;
      await storeCurrentRows(database, Product, { business_id: id, base_unit_name, measure_unit });
      await storeCurrentRows(database, SalesOrder, order(id, 10));
      const goods = { product_business_id: id, pack_unit_name: measure_unit };
      await storeCurrentRows(database, SalesOrderDetail, line(id, 10, 2, goods));
      const sku = { business_id: `${id}-1`, product_business_id: id };
      await storeCurrentRows(database, ProductSku, sku);
      // Stock is stored as a movement, not as a balance, so the expected 5 also shows that the
      // dashboard has the projection brought up to date.
      const movement = { sku_business_id: sku.business_id, type: 'purchase', quantity: 5 } as const;
      await storeCurrentRows(database, StockMovement, movement);
    }
    expect(await read(database)).toMatchObject(expected);
  });

  it('leaves out the unit that everybody expects', async () => {
    expect(await read(await openShopOfOneDay())).not.toHaveProperty('todayWeighedQuantityText');
  });

  // In the last case the sum of 20 is right, but `line` builds the id from bill and amount, so
  // both lines are `bad-10`.
  it.each([
    ['lines of another sum', order('bad', 99.99), [line('bad', 100, 1)]],
    [
      'a discount above its goods',
      order('bad', 5, { discount_amount: 6, final_amount: -1 }),
      [line('bad', 5, 1)],
    ],
    ['a line twice', order('bad', 20), [line('bad', 10, 1), line('bad', 10, 1)]],
  ])('counts all the same, and names the bill that has %s', async (_, header, lines) => {
    // The first reading is the baseline. The doubtful bill must still add its final amount to it,
    // as in 150.5 + 99.99 = 250.49, or 150.5 - 1 = 149.5.
    const database = await openShopOfOneDay();
    const sound = await read(database);
    await storeCurrentRows(database, SalesOrder, header);
    await storeCurrentRows(database, SalesOrderDetail, ...lines);
    const { todaySalesAmount, doubt } = await read(database);
    expect([todaySalesAmount, doubt]).toEqual([
      safeAdd(sound.todaySalesAmount ?? 0, header.final_amount ?? 0),
      '单据 bad 的合计与明细不一致，请核对',
    ]);
  });

  // The month and day lack their leading zeros, and the text is rejected instead of being read
  // loosely.
  it('refuses a text that is no day', async () => {
    await expect(read(openTestDatabase(), ['*'], '2026-3-5')).rejects.toThrow('报表日期格式无效');
  });
});
