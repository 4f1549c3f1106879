import { describe, expect, it } from 'vitest';
import type { Backend } from '../backend.ts';
import { RowStore, ServerDatabase } from '../store/index.ts';
import { documentPage } from './pages.ts';
import { writeStatement, writeTicket } from './statement.ts';

const TENANT = 'tenant';
const DAY = Date.parse('2026-12-24T04:00:00Z');
const ofShop = { tenantId: TENANT, shopId: 'shop', customerId: 'customer' };

function openRows(): RowStore {
  return new RowStore(new ServerDatabase(':memory:'), () => DAY);
}

function sell(rows: RowStore, billNo: string, amount: number, remark = '') {
  const version = { eventType: 'created', sequence: 1, isLatest: true };
  const sums = { totalAmount: amount, finalAmount: amount, actualAmount: amount, paidAmount: 0 };
  return rows.put('sales_orders', {
    id: billNo,
    ...ofShop,
    billNo,
    billDate: DAY,
    ...version,
    ...sums,
    remark,
  });
}

describe('what a customer is shown', () => {
  it('adds up and fits, however long the bill is and whatever stands on it', () => {
    const rows = openRows();
    const { result: sale } = rows.transaction(() => {
      for (let line = 0; line < 240; line++) {
        const goods = { productCode: 'A100', colorName: '蓝'.repeat(60), sizeName: 'M' };
        const sums = { quantity: 1, unitPrice: 10, amount: 10, isLatest: true, eventType: 'created' };
        rows.put('sales_order_details', { id: `${line}`, ...ofShop, billNo: 'SO-1', ...goods, ...sums });
      }
      return sell(rows, 'SO-1', 2400, '急'.repeat(540));
    });
    const ticket = writeTicket({ rows } as Backend, sale);
    expect(ticket.remark).toBe(`${'急'.repeat(499)}…`);
    expect(ticket.lines?.[0]?.colorName).toBe(`${'蓝'.repeat(49)}…`);
    expect(ticket.lines?.at(-1)).toMatchObject({ productCode: '其余 42 行', amount: 420 });
    expect(ticket.lines?.reduce((sum, { amount }) => sum + amount, 0)).toBe(2400);
    const page = documentPage(ticket);
    expect(page).toContain('<td>其余 42 行</td><td>合计</td><td>¥420.00</td>');
    expect(page).not.toContain('优惠');
  });

  it('is refused with its limit when a period has too many documents', () => {
    const rows = openRows();
    rows.transaction(() => {
      rows.put('customers', { id: 'customer', tenantId: TENANT, name: '王芳' });
      rows.put('shops', { id: 'shop', tenantId: TENANT, name: '总店' });
      for (let bill = 0; bill <= 2000; bill++) sell(rows, `SO-${bill}`, 1);
    });
    const backend = { rows, now: () => DAY, database: new ServerDatabase(':memory:') } as unknown as Backend;
    const period = { periodStart: '2026-12-24', periodEnd: '2026-12-24' };
    expect(() => writeStatement(backend, ofShop, period)).toThrow('一份对账单最多 2000 笔往来，请缩短日期');
  });
});
