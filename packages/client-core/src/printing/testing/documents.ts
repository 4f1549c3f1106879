/*
 * Fills a test database with two shops and a set of linked documents whose figures agree with each
 * other. Shared header and line constants are spread into the rows, and each document overrides
 * what differs. Header and detail rows belong together by bill number alone, so a changed number
 * must be changed in both.
 */
import type { Database } from '@marwinto/object-store';
import {
  Expense,
  InventoryCheck,
  InventoryCheckDetail,
  InventoryTransfer,
  InventoryTransferDetail,
  Payment,
  PurchaseOrder,
  PurchaseOrderDetail,
  PurchaseReturn,
  PurchaseReturnDetail,
  Receipt,
  SalesExchange,
  SalesExchangeOutDetail,
  SalesExchangeReturnDetail,
  Shop,
} from '../../database/index.ts';
import { CUSTOMER, OTHER_SHOP, SHOP } from '../../database/testing/shop.ts';
import { storeCurrentRows } from '../../documents/testing/rows.ts';

/**
 * Month 0 is January. The time is built in the local zone, so it reads as 09:30 wherever the tests
 * run.
 */
const DAY = new Date(2026, 0, 1, 9, 30).getTime();
const HEAD = { sequence: 1, event_type: 'created', status: 'completed', bill_date: DAY } as const;
/**
 * The amount is 2 × 30 = 60, which is also the total of the purchase headers that own such a line.
 */
const LINE = {
  sequence: 1,
  event_type: 'created',
  product_code: 'A1',
  color_name: '红',
  size_name: 'M',
  quantity: 2,
  unit_price: 30,
  amount: 60,
} as const;

/** One document of every kind but a sale, all of one morning. */
export async function storeDocuments(database: Database): Promise<void> {
  const supplier = { supplier_name: '杭州服装厂', total_amount: 60 };
  const customer = { customer_id: CUSTOMER, customer_name: '张三' };
  await storeCurrentRows(database, Shop, { id: SHOP, name: '一号店' }, { id: OTHER_SHOP, name: '二号店' });
  // 60 less the discount of 5 gives 55; with 20 paid, 35 remains open.
  await storeCurrentRows(database, PurchaseOrder, {
    ...HEAD,
    ...supplier,
    bill_no: 'PO-1',
    discount_amount: 5,
    final_amount: 55,
    paid_amount: 20,
  });
  await storeCurrentRows(database, PurchaseOrderDetail, { ...LINE, bill_no: 'PO-1' });
  await storeCurrentRows(database, PurchaseReturn, { ...HEAD, ...supplier, bill_no: 'PR-1' });
  await storeCurrentRows(database, PurchaseReturnDetail, { ...LINE, bill_no: 'PR-1' });
  // 100 going out less 60 coming back less 5 discount gives the net 35, paid in full.
  await storeCurrentRows(database, SalesExchange, {
    ...HEAD,
    ...customer,
    bill_no: 'SE-1',
    return_total_amount: 60,
    out_total_amount: 100,
    discount_amount: 5,
    net_amount: 35,
    paid_amount: 35,
    payment_method: 'cash',
  });
  await storeCurrentRows(database, SalesExchangeReturnDetail, { ...LINE, bill_no: 'SE-1' });
  // The amount is overridden to match the outgoing total of the header, while quantity and unit
  // price stay as in the shared line.
  await storeCurrentRows(database, SalesExchangeOutDetail, { ...LINE, bill_no: 'SE-1', amount: 100 });
  // One receipt refers to two bills in a single comma-separated string. Its date has a field of
  // its own, so the shared header isn't spread here.
  await storeCurrentRows(database, Receipt, {
    ...customer,
    bill_no: 'RCT-1',
    amount: 80,
    receipt_date: DAY,
    payment_method: 'cash',
    reference_type: 'manual_receipt',
    reference_no: 'SO-1,SO-2',
    remark: '关联收款: SO-1,SO-2',
  });
  // Takes just the name, because the supplier object also carries a total that belongs to the
  // purchase documents.
  const { supplier_name } = supplier;
  await storeCurrentRows(database, Payment, {
    bill_no: 'PMT-1',
    supplier_name,
    amount: 80,
    payment_date: DAY,
  });
  await storeCurrentRows(database, Expense, {
    bill_no: 'EX-1',
    expense_type: 'rent',
    amount: 3000,
    expense_date: DAY,
    payee: '房东',
  });
  // A check keeps its date under another name, so the bill date is taken out of the shared header
  // and put back as check_date.
  const { bill_date: check_date, ...check } = HEAD;
  // The difference is the sum over the two lines below: (1 - 3) + (5 - 5) = -2.
  await storeCurrentRows(database, InventoryCheck, {
    ...check,
    check_date,
    bill_no: 'IC-1',
    diff_quantity: -2,
  });
  // Unit price and amount are pulled out just to keep them off the count and transfer lines; the
  // quantity is used again for the transfer.
  const { quantity, unit_price, amount, ...counted } = LINE;
  await storeCurrentRows(
    database,
    InventoryCheckDetail,
    { ...counted, bill_no: 'IC-1', book_quantity: 3, actual_quantity: 1 },
    { ...counted, bill_no: 'IC-1', book_quantity: 5, actual_quantity: 5 },
  );
  // The row belongs to the sending shop, as shop_id equals the source. Its header counts 2 pieces,
  // while the line below holds -2 for goods that leave.
  await storeCurrentRows(database, InventoryTransfer, {
    ...HEAD,
    bill_no: 'IT-1',
    shop_id: OTHER_SHOP,
    source_shop_id: OTHER_SHOP,
    target_shop_id: SHOP,
    total_quantity: quantity,
  });
  await storeCurrentRows(database, InventoryTransferDetail, {
    ...counted,
    bill_no: 'IT-1',
    quantity: -quantity,
  });
}
