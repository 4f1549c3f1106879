import { randomUUID } from 'node:crypto';
import type { SyncChangeSet, SyncConflict, SyncRecord } from '@marwinto/shared/sync';
import type { ShopRow } from '@marwinto/tools/shop';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { CASHIER_ROLE } from '../organisation/roles.ts';
import { changesOf, created, Desk, type Goods, type Written } from '../testing/desk.ts';
import { type OpenServer, openServer } from '../testing/open-server.ts';
import type { Till } from '../testing/till.ts';

/*
 * A cashier may sell, take back and take in what customers store, and no more than that. Here he sends what no till would
 * write.
 */

const PHONE = '13911111111';

let server: OpenServer;
let owner: Till;
let cashier: Till;
let desk: Desk;
let customer: SyncRecord;
let goods: Goods;
/** The customer's sales by the owner: one that is open, and one that a receipt has paid. */
let open: Written;
let paid: Written;
let receipt: ReturnType<Desk['allocation']>;

beforeAll(async () => {
  server = await openServer();
  owner = await server.signIn('a');
  const inShop = { shopId: owner.shopId };
  await owner.client.patchSettings({ section: 'retail-settlement', patch: { enabled: true } }, inShop);
  const role = (await owner.pull()).rows.roles?.find(({ code }) => code === CASHIER_ROLE.code);
  const shopRoles = [{ shopId: owner.shopId, roleId: String(role?.id), isDefault: true }];
  await owner.client.command('org.addStaff', { phone: PHONE, name: '小李', shopRoles }, inShop);
  cashier = await server.signIn('b', PHONE);
  desk = new Desk(cashier);

  const owners = new Desk(owner);
  customer = owners.customer('王芳', '13900000001');
  const product = owners.product('A100');
  goods = product.goods;
  open = owners.sell(customer, goods, { quantity: 1, unitPrice: 100 });
  paid = owners.sell(customer, goods, { quantity: 1, unitPrice: 100 });
  receipt = owners.allocation(paid, 100);
  for (const changes of [created({ customers: [customer] }), product.changes, changesOf(open, paid)]) {
    await owner.push(changes);
  }
  expect(await owner.push(receipt.changes)).toMatchObject({ success: true });
});

afterAll(() => server.close());

const sell = () => desk.sell(customer, goods, { quantity: 1, unitPrice: 100, paidAmount: 100 });

/** The document with other values in its rows of a table. */
function withValues({ bill, rows }: Written, table: string, values: object): Written {
  const changed = (row: ShopRow) =>
    row.table === table ? { table, values: { ...row.values, ...values } } : row;
  return { bill, rows: rows.map(changed) };
}

const only = ({ bill, rows }: Written, ...tables: readonly string[]) =>
  changesOf({ bill, rows: rows.filter(({ table }) => tables.includes(table)) });

function flow(table: string, fields: SyncRecord): SyncRecord {
  const { shopId, userId: operatedBy } = cashier;
  return desk.row(table, {
    shopId,
    operatedBy,
    operatedAt: 1,
    occurredAt: 1,
    customerId: customer.id,
    ...fields,
  });
}

const storedValue = (referenceNo: string, fields: SyncRecord = {}) =>
  flow('customer_asset_flows', {
    ...{ assetType: 'stored_value', flowType: 'grant', delta: 1000 },
    ...{ referenceType: 'manual_receipt', referenceNo, ...fields },
  });

const topUp = (fields: SyncRecord) =>
  flow('receipts', {
    ...{ amount: 1000, paymentMethod: 'cash', referenceType: 'manual_receipt' },
    ...{ receiptKind: 'stored_value_top_up', billNo: 'RCT-RC-1', ...fields },
  });

const allocation = (fields: SyncRecord) => ({
  ...receipt.allocation,
  ...{ id: randomUUID(), allocationKey: `v3:${randomUUID()}`, operatedBy: cashier.userId, ...fields },
});

/** The next version of the open sale. */
function settled(values: object): Written {
  const [header] = open.rows.filter(({ table }) => table === 'sales_orders');
  const next = { id: randomUUID(), sequence: 2, event_type: 'modified', event_id: randomUUID() };
  const before = { prev_event_id: header?.values.event_id ?? null, operated_by: cashier.userId };
  const version = { ...header?.values, ...next, ...before, ...values } as ShopRow['values'];
  return { bill: open.bill, rows: [{ table: 'sales_orders', values: version }] };
}

const FALSE_BOOKS = '单据与随它入账的收付款、往来或库存不一致';

describe('no cashier gets by a push', () => {
  it.each<[string, () => SyncChangeSet, string]>([
    [
      'goods, by a cause under its column’s name',
      () => {
        const { referenceType, ...movement } = flow('stock_movements', { type: 'sale', quantity: -50 });
        return created({ stock_movements: [{ ...movement, sku: 'A100', reference_type: 'sale' }] });
      },
      '该记录不能由客户端写入',
    ],
    [
      'money, by a cause that an expense has not',
      () =>
        created({ expenses: [{ ...flow('expenses', { billNo: 'E', amount: 5 }), referenceType: 'sales' }] }),
      '日常支出',
    ],
    [
      'a deposit for a sale',
      () => {
        const partner = { partnerType: 'customer', partnerId: customer.id, flowType: 'deposit', amount: 500 };
        return created({
          partner_wallet_flows: [flow('partner_wallet_flows', { ...partner, referenceType: 'sales' })],
        });
      },
      '收尾款',
    ],
    ['a sale paid by its word', () => changesOf(settled({ paid_amount: 100 })), '没有对应的收付款单'],
    [
      'a sale paid by another event',
      () => changesOf(settled({ paid_amount: 100, event_type: 'settled' })),
      '没有对应的收付款单',
    ],
    [
      'a sale paid with the cash of another sale',
      () => {
        const sale = sell();
        const pays = { sourceBillNo: sale.bill.billNo, orderBillNo: open.bill.billNo };
        return { ...changesOf(sale), ...created({ settlement_allocations: [allocation(pays)] }) };
      },
      '可用余额',
    ],
    [
      'a sale paid with somebody else’s receipt',
      () => {
        const other = desk.customer('李雷', '13900000002');
        const sale = desk.sell(other, goods);
        const pays = { orderBillNo: sale.bill.billNo, amount: 1 };
        return {
          ...changesOf(sale),
          ...created({ customers: [other], settlement_allocations: [allocation(pays)] }),
        };
      },
      '客户或供应商不一致',
    ],
    [
      'a payment off a sale',
      () => created({ settlement_allocations: [allocation({ action: 'cancel', amount: -100 })] }),
      '没有作废',
    ],
    [
      'a debt back, by the void of its receipt as a top-up',
      () => {
        const reversal = { billNo: `RCT-CAN-${receipt.source}`, amount: -100 };
        return created({
          receipts: [topUp({ ...reversal, referenceType: 'manual_receipt_cancellation' })],
        });
      },
      '充值作废须与原单一致',
    ],
    [
      'a debt back, by a sale numbered like the void of its receipt',
      () => JSON.parse(JSON.stringify(changesOf(sell())).replaceAll(/SO-[\w-]+/g, `CAN-${receipt.source}`)),
      FALSE_BOOKS,
    ],
    [
      'stored value upon a receipt of something else',
      () => ({
        ...created({ receipts: receipt.changes.receipts?.created ?? [] }),
        ...created({ customer_asset_flows: [storedValue(receipt.source)] }),
      }),
      FALSE_BOOKS,
    ],
    [
      'stored value for stored value',
      () => {
        const receipts = [topUp({ paymentMethod: 'balance' })];
        return created({ receipts, customer_asset_flows: [storedValue('RC-1')] });
      },
      '充值需要现金',
    ],
    [
      'goods for stored value that nobody has',
      () => {
        const sale = withValues(sell(), 'sales_orders', { payment_method: 'balance' });
        const spent = { flowType: 'redeem', delta: -100, referenceType: 'sales' };
        return {
          ...only(sale, 'sales_orders', 'sales_order_details', 'stock_movements'),
          ...created({ customer_asset_flows: [storedValue(sale.bill.billNo, spent)] }),
        };
      },
      '储值余额不足',
    ],
    [
      'cash that is deleted before it is there',
      () => changesOf(withValues(sell(), 'receipts', { is_deleted: true })),
      '流水不能删除',
    ],
    [
      'his cash into the drawer of somebody else',
      () => changesOf(withValues(sell(), 'receipts', { created_by: owner.userId })),
      '销售开单',
    ],
    [
      'cash for a sale of less than nothing',
      () => {
        const sale = withValues(sell(), 'sales_order_details', { quantity: -1, amount: -100 });
        const header = { total_amount: -100, final_amount: -100, paid_amount: -100 };
        return changesOf(withValues(sale, 'sales_orders', header));
      },
      '商品的数量必须大于 0',
    ],
    [
      'a sale that has moved nothing',
      () =>
        only(
          withValues(sell(), 'sales_orders', { event_type: 'opened' }),
          'sales_orders',
          'sales_order_details',
        ),
      '单据的版本顺序不一致',
    ],
    [
      'a bill that closes the list of all bills',
      () => changesOf(withValues(sell(), 'sales_orders', { bill_date: 9e15 })),
      'billDate 不正确',
    ],
  ])('%s', async (_, changes, message) => {
    const { success, conflicts = [] } = await cashier.push(changes());
    expect(success).toBe(false);
    expect(messagesOf(conflicts)).toEqual([expect.stringContaining(message)]);
  });

  it('more for goods that come back than a command gives', async () => {
    const sale = sell();
    expect(await cashier.push(changesOf(sale))).toMatchObject({ success: true });
    const dear = withValues(sale, 'sales_order_details', { unit_price: 1000 });
    const unnamed = { original_detail_id: null };
    for (const back of [
      desk.takeBack(dear, goods, 1),
      withValues(desk.takeBack(dear, goods, 1), 'sales_exchange_return_details', unnamed),
      withValues(desk.takeBack(dear, goods, 1), 'sales_exchanges', { original_order_id: null }),
    ]) {
      expect(await cashier.push(changesOf(back))).toMatchObject({ success: false });
    }
    expect(await cashier.push(changesOf(desk.takeBack(sale, goods, 1)))).toMatchObject({ success: true });
  });

  it('points for goods that come back, which the sale never gave', async () => {
    const sale = sell();
    await cashier.push(changesOf(sale));
    const back = desk.takeBack(sale, goods, 1);
    const points = { assetType: 'points', flowType: 'refund', referenceType: 'sales_exchange_in' };
    const changes = {
      ...changesOf(back),
      ...created({ customer_asset_flows: [storedValue(back.bill.billNo, points)] }),
    };
    expect(await cashier.push(changes)).toMatchObject({ success: false });
  });
});

it('lets a cashier void no receipt but those of what customers have stored', async () => {
  const { source } = receipt;
  const cancel = (till: Till) =>
    till.client.command(
      'retail.cancelReceipt',
      { receiptId: source, billNo: source },
      { shopId: till.shopId, idempotencyKey: randomUUID() },
    );
  await expect(cancel(cashier)).rejects.toMatchObject({ status: 422, message: '当前账号无权作废收款单' });
  expect(await cancel(owner)).toMatchObject({ cancelBillNo: `RCT-CAN-${source}` });
});

function messagesOf(conflicts: readonly SyncConflict[]): unknown[] {
  return conflicts.map((conflict) => ('message' in conflict ? conflict.message : conflict.type));
}
