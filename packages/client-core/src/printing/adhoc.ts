/*
 * Measures how long it takes to render the ticket of one sales order in a large database. It fills
 * a temporary database with orders, their lines and the customers' ledger, renders the same ticket
 * in 20 rounds, and reports the result. The steps run from top to bottom as soon as the module is
 * loaded, and the database has to stay open until the measurement is done.
 */
import { generateId } from '@marwinto/object-store';
import { measureEach, report } from '@marwinto/tools/bench';
import { CUSTOMER, openTemporaryDatabase, SHOP, TENANT } from '../database/testing/shop.ts';
import { renderDocumentTicketByBillNo } from './index.ts';
const { database, close } = openTemporaryDatabase();
const { storage } = database;
/**
 * The values are SQL expressions over the row number n, which runs from 0 to count - 1, so literal
 * text needs its own quotes. Values given here replace the defaults, such as created_at.
 */
function fill(table: string, count: number, values: Readonly<Record<string, string>>): void {
  const row = { id: `'${table}-'||n`, _status: `'synced'`, _changed: `''`, tenant_id: `'${TENANT}'`, shop_id: `'${SHOP}'`, is_deleted: '0', created_at: '1.7e12 + n * 1000', ...values };
  storage.execute(`insert into ${table} (${Object.keys(row).join(', ')})
    with recursive counter (n) as (select 0 union all select n + 1 from counter where n + 1 < ${count})
    select ${Object.values(row).join(', ')} from counter`);
}
const ORDERS = 100000, LINES = 10;
// one customer in 50 sales: 2,000 sales of the customer; 500 products, so each has 2000 lines
const cust = (n: string) => `case when ${n} % 50 = 0 then '${CUSTOMER}' else 'c' || (${n} % 50) end`;
fill('sales_orders', ORDERS, { bill_no: `'SO-'||n`, customer_id: cust('n'), bill_date: '1.7e12+n*1000', sequence: '1', event_type: `'created'`, is_latest: '1', status: `'completed'`, total_amount: '10', final_amount: '10', paid_amount: '10', discount_amount: '0' });
// Integer division puts rows 0 to 9 into SO-0, 10 to 19 into SO-1, and so on. As 7 and 500 have no
// common factor, n*7 % 500 reaches every product equally often.
fill('sales_order_details', ORDERS * LINES, { bill_no: `'SO-'||(n/${LINES})`, created_at: `1.7e12+(n/${LINES})*1000`, product_business_id: `'p'||((n*7)%500)`, sku_business_id: `'s'||n`, sequence: '1', event_type: `'created'`, is_latest: '1', quantity: '1', unit_price: '1', amount: '1', final_amount: '1', product_code: `'A'||((n*7)%500)` });
fill('partner_ar_flows', ORDERS, { partner_type: `'customer'`, partner_id: cust('n'), flow_type: `'receivable'`, amount: '10', reference_type: `'sales'`, reference_no: `'SO-'||n`, occurred_at: '1.7e12 + n * 1000' });
// Gathers statistics after the tables are filled, so that the query planner chooses its plans for
// this amount of data.
storage.execute('analyze');
void generateId;
/**
 * 99950 is a multiple of 50, so this order belongs to the customer with 2,000 sales; it is the
 * last of them.
 */
const one = await measureEach(() => renderDocumentTicketByBillNo(database, { tenantId: TENANT, shopId: SHOP }, { kind: 'salesOrder', billNo: 'SO-99950', printContext: { retailMode: false } }), { rounds: 20 });
report('ticket of a customer with 2,000 sales', one);
close();
