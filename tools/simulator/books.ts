import type { Till } from './till.ts';

interface MovingLines {
  readonly lines: string;
  /** The quantity that enters the shop; negative when it leaves. */
  readonly quantity: string;
  readonly shop?: string;
}

/** Finds documents that haven't moved their goods as the lines say, in each shop, or not back after a void. */
function movedWrongly(table: string, ...moving: readonly MovingLines[]): string {
  const wanted = moving.map(
    ({ lines, quantity, shop = 'shop_id' }) =>
      `select o.bill_no, o.${shop} as shop, d.sku_business_id as sku, ${quantity} as wanted, 0 as moved
      from ${table} o join ${lines} d on d.bill_no = o.bill_no and d.is_latest = 1
      where o.is_latest = 1 and o.event_type <> 'cancelled'`,
  );
  const moved = `select reference_no, shop_id, sku_business_id, 0, quantity from stock_movements
    where reference_no in (select bill_no from ${table})`;
  return `select bill_no || ' has moved ' || moved || ' and not ' || wanted || ' of SKU ' || sku || ' in shop ' || shop as fault
    from (
      select bill_no, shop, sku, round(sum(wanted), 4) as wanted, round(sum(moved), 4) as moved
      from (${[...wanted, moved].join(' union all ')}) group by bill_no, shop, sku
    ) where wanted <> moved`;
}

/** Finds documents that leave something else on the partner's account than what was not paid at once. */
function owedWrongly(table: string, total: string, owed = 'amount'): string {
  return `select bill_no || ' (' || event_type || ') leaves ' || owed || ' and not ' || wanted as fault from (
    select bill_no, event_type, case event_type when 'cancelled' then 0 else round(${total} - (
      select paid_amount from ${table} first where first.bill_no = o.bill_no and first.sequence = 1
    ), 2) end as wanted, round((
      select ifnull(sum(${owed}), 0) from partner_ar_flows f where f.reference_no = o.bill_no
    ), 2) as owed from ${table} o where is_latest = 1
  ) where owed <> wanted`;
}

/** Finds documents whose first payment is not in the books, or is still there after a void. */
function cashedWrongly(
  table: string,
  money: 'receipts' | 'payments',
  [created, cancelled]: readonly [string, string],
  which = 'true',
): string {
  return `select bill_no || ' (' || event_type || ') has moved ' || moved || ' yuan and not ' || wanted as fault from (
    select bill_no, event_type, case event_type when 'cancelled' then 0 else (
      select paid_amount from ${table} first where first.bill_no = o.bill_no and first.sequence = 1
    ) end as wanted, (
      select ifnull(round(sum(amount), 2), 0) from ${money} m
      where m.bill_no in ('${created}' || o.bill_no, '${cancelled}' || o.bill_no)
    ) as moved from ${table} o where is_latest = 1 and ${which}
  ) where moved <> wanted`;
}

/** Finds money, entered by itself, that settles something else than it comes to without what was voided. */
function settledWrongly(
  table: 'receipts' | 'payments',
  [created, cancelled]: readonly [string, string],
  which = 'true',
): string {
  return `select source || ' of ${table} comes to ' || paid || ' and settles ' || settled as fault from (
    select source, round(sum(amount), 2) as paid, (
      select ifnull(round(sum(${table === 'receipts' ? '-' : ''}f.amount), 2), 0) from partner_ar_flows f
      where f.reference_no = source
    ) as settled
    from (
      select replace(replace(bill_no, '${cancelled}', ''), '${created}', '') as source, amount from ${table}
      where (bill_no like '${created}__-%' or bill_no like '${cancelled}__-%') and ${which}
    ) where source like 'RC-%' or source like 'PM-%' group by source
  ) where settled <> paid`;
}

/** Finds bills that are paid with more than they come to, at once and by money that still stands. */
function paidTwice(table: string, money: 'receipts' | 'payments', cancelled: string): string {
  return `select 'Bill ' || order_bill_no || ' is settled with ' || paid || ' of ' || final_amount as fault from (
    select a.order_bill_no, o.final_amount, round(sum(a.amount) + (
      select paid_amount from ${table} first where first.bill_no = a.order_bill_no and first.sequence = 1
    ), 2) as paid
    from settlement_allocations a
    join ${table} o on o.bill_no = a.order_bill_no and o.is_latest = 1 and o.event_type <> 'cancelled'
    where a.order_table = '${table}'
      and not exists (select 1 from ${money} where bill_no = '${cancelled}' || a.source_bill_no)
      -- Goods that came back pay nothing once their bill is void.
      and a.source_bill_no not in (${VOID_BILLS})
    group by a.order_bill_no
  ) where paid < 0 or paid > final_amount`;
}

const BILLS = [
  'sales_orders',
  'sales_exchanges',
  'purchase_orders',
  'purchase_returns',
  'inventory_checks',
  'inventory_transfers',
];

/** The void bills. Money that had paid them is free for others. */
export const VOID_BILLS = BILLS.map(
  (table) => `select bill_no from ${table} where is_latest = 1 and event_type = 'cancelled'`,
).join(' union all ');

/** The faults that no till may ever have. Each query returns them as sentences, one a row. */
const NEVER = [
  // The kept sums are those of their ledgers.
  `select 'The stock of SKU ' || id || ' is kept as ' || ifnull(kept, 'nothing') || ' in place of ' || moved as fault from (
    select m.sku_business_id as id, round(sum(m.quantity), 4) as moved, (
      select b.quantity from sku_inventory_balances b
      where b.sku_business_id = m.sku_business_id and b.shop_id = m.shop_id
    ) as kept
    from stock_movements m
    join product_skus s on s.business_id = m.sku_business_id and s.is_latest = 1 and s.is_deleted = 0
    join products p on p.business_id = s.product_business_id and p.is_latest = 1 and p.is_deleted = 0
    where m.is_deleted = 0 group by m.shop_id, m.sku_business_id
  ) where ifnull(kept, 0) <> moved`,
  // Deleted goods are in no list, so nobody could sell their stock.
  `select 'There are ' || sum(m.quantity) || ' pieces of the deleted goods ' || s.sku as fault
    from products p
    join product_skus s on s.product_business_id = p.business_id and s.is_latest = 1
    join stock_movements m on m.sku_business_id = s.business_id and m.is_deleted = 0
    where p.is_latest = 1 and (p.is_deleted = 1 or s.is_deleted = 1)
    group by s.business_id, m.shop_id having round(sum(m.quantity), 4) > 0`,
  `select 'The balance of partner ' || id || ' is kept as ' || ifnull(kept, 'nothing') || ' in place of ' || owed as fault from (
    select f.partner_id as id, round(sum(case f.partner_type when 'supplier' then -f.amount else f.amount end), 2) as owed, (
      select b.balance from partner_account_balances b
      where b.partner_id = f.partner_id and b.partner_type = f.partner_type and b.shop_id = f.shop_id
    ) as kept
    from partner_ar_flows f where f.is_deleted = 0 group by f.shop_id, f.partner_type, f.partner_id
  ) where ifnull(kept, 0) <> owed`,
  movedWrongly('sales_orders', { lines: 'sales_order_details', quantity: '-quantity' }),
  movedWrongly(
    'sales_exchanges',
    { lines: 'sales_exchange_return_details', quantity: 'quantity' },
    { lines: 'sales_exchange_out_details', quantity: '-quantity' },
  ),
  movedWrongly('purchase_orders', { lines: 'purchase_order_details', quantity: 'quantity' }),
  movedWrongly('purchase_returns', { lines: 'purchase_return_details', quantity: '-quantity' }),
  movedWrongly(
    'inventory_transfers',
    { lines: 'inventory_transfer_details', quantity: '-quantity', shop: 'source_shop_id' },
    { lines: 'inventory_transfer_details', quantity: 'quantity', shop: 'target_shop_id' },
  ),
  movedWrongly('inventory_checks', {
    lines: 'inventory_check_details',
    quantity: 'actual_quantity - book_quantity',
  }),
  owedWrongly('sales_orders', 'final_amount'),
  owedWrongly('sales_exchanges', 'net_amount'),
  owedWrongly('purchase_orders', 'final_amount', '-amount'),
  cashedWrongly('sales_orders', 'receipts', ['RCT-', 'RCT-CAN-'], `payment_method <> 'balance'`),
  cashedWrongly('purchase_orders', 'payments', ['PMT-', 'PMT-CAN-']),
  settledWrongly('receipts', ['RCT-', 'RCT-CAN-'], `receipt_kind is not 'stored_value_top_up'`),
  settledWrongly('payments', ['PMT-', 'PMT-CAN-']),
  `select bill_no || ' takes back what nobody has spent' as fault from expenses taken
    where amount < 0 and not exists (select 1 from expenses spent where 'REV-' || spent.bill_no = taken.bill_no)`,
  // A bill has one current version, and so has each of its lines.
  ...BILLS.map(
    (table) =>
      `select '${table} has ' || sum(is_latest) || ' current versions of ' || bill_no as fault from ${table}
      group by bill_no having sum(is_latest) <> 1`,
  ),
  // Each version was made from the one before it.
  ...BILLS.map(
    (table) =>
      `select bill_no || ' goes on with ' || sequence || ' from another version than ' || before as fault from (
        select bill_no, sequence, prev_event_id,
          lag(sequence) over chain as before, lag(event_id) over chain as before_id
        from ${table} window chain as (partition by bill_no order by sequence)
      ) where before is not null and prev_event_id is not before_id`,
  ),
  `select 'Sale line ' || line_business_id || ' has ' || sum(is_latest) || ' current versions' as fault
    from sales_order_details group by line_business_id having sum(is_latest) <> 1`,
  // Money is taken back where it was given, and given as long as there is some.
  `select source_bill_no || ' has given ' || order_bill_no || ' ' || given as fault from (
    select source_bill_no, order_bill_no, round(sum(amount), 2) as given from settlement_allocations
    where is_deleted = 0 group by source_bill_no, order_table, order_bill_no
  ) where given < 0`,
  `select 'Of ' || amount || ' in ' || bill_no || ' bills have got ' || given as fault from (
    select bill_no, amount, (
      select round(sum(a.amount), 2) from settlement_allocations a
      where a.is_deleted = 0 and a.source_bill_no = substr(money.bill_no, 5) and a.order_bill_no not in (${VOID_BILLS})
    ) as given
    from (
      select bill_no, sum(amount) as amount from (
        select bill_no, amount from receipts union all select bill_no, amount from payments
      ) where bill_no like 'RCT-RC-%' or bill_no like 'PMT-PM-%' group by bill_no
    ) as money
  ) where given > amount`,
  ...['receipts', 'payments', 'expenses'].map(
    (table) =>
      `select count(*) || ' rows of ${table} have the number ' || bill_no as fault from ${table}
      group by bill_no having count(*) > 1`,
  ),
  // The void of a sale takes only those receipts along that have paid nothing else which still stands.
  `select r.bill_no || ' went with a sale, and had paid ' || group_concat(a.order_bill_no) as fault
    from receipts r join (
      select source_bill_no, order_bill_no from settlement_allocations where is_deleted = 0
      group by source_bill_no, order_bill_no having round(sum(amount), 2) > 0
    ) a on 'RCT-CAN-' || a.source_bill_no = r.bill_no
    where r.reference_type = 'auto_receipt_cancellation'
    group by r.bill_no having count(*) > 1 and sum(a.order_bill_no not in (${VOID_BILLS})) > 0`,
  paidTwice('sales_orders', 'receipts', 'RCT-CAN-'),
  paidTwice('purchase_orders', 'payments', 'PMT-CAN-'),
];

/** Goods and customers that a bill names, and nobody can open. */
const MISSING = [
  `select distinct 'the goods ' || sku_business_id as fault from sales_order_details
    where sku_business_id not in (select business_id from product_skus)`,
  `select distinct 'the customer ' || customer_id as fault from sales_orders
    where customer_id not in (select id from customers)`,
];

export function faultsInBooks(till: Pick<Till, 'rows'>): string[] {
  return findFaults(till, NEVER);
}

export function findMissing(till: Pick<Till, 'rows'>): string[] {
  return findFaults(till, MISSING);
}

/** Finds bills that were there before their goods or customer. What never comes was refused by the server. */
export function faultsInOrder(till: Till): string[] {
  // A sale that the server has booked itself may be there before its new goods.
  if (till.isRetail) return [];
  const known = new Set(
    till
      .rows<{ name: string }>(
        `select 'the goods ' || business_id as name from product_skus union all select 'the customer ' || id from customers`,
      )
      .map(({ name }) => name),
  );
  const late = [...till.missedMeanwhile].filter((name) => known.has(name));
  return late.map((name) => `${till.name} had bills without ${name}`);
}

/** Finds lines of a newly booked count whose book stock isn't that of the moment of booking. */
export function faultsInCount(till: Pick<Till, 'rows'>, billNo: string): string[] {
  const sql = `select bill_no || ' was counted on books of ' || book_quantity || ' and not ' || before as fault from (
    select d.bill_no, d.book_quantity, (
      select ifnull(round(sum(quantity), 4), 0) from stock_movements earlier
      where earlier.sku_business_id = m.sku_business_id and earlier.shop_id = m.shop_id
        and earlier.is_deleted = 0 and earlier.rowid < m.rowid
    ) as before
    from inventory_check_details d
    join stock_movements m on m.reference_no = d.bill_no and m.sku_business_id = d.sku_business_id
      -- Another till's count may have got the same number, and keep it.
      and d._status = 'created' and m._status = 'created'
    where d.bill_no = ?
  ) where book_quantity <> before`;
  return till.rows<{ fault: string }>(sql, billNo).map(({ fault }) => fault);
}

function findFaults(till: Pick<Till, 'rows'>, queries: readonly string[]): string[] {
  return queries.flatMap((sql) => till.rows<{ fault: string }>(sql)).map(({ fault }) => fault);
}

/** Finds customers with less than no stored value. Points can be owed: a void takes back what was spent since. */
export async function faultsInAccounts(till: Till): Promise<string[]> {
  if (!till.isRetail || !till.scope.permissions.includes('customer.view')) return [];
  const { items } = await till.run('listPartners', 'customer', '');
  return items.flatMap(({ name, storedValueBalance = 0 }) =>
    storedValueBalance < 0 ? [`${till.name}: ${name} has stored ${storedValueBalance}`] : [],
  );
}

const ALL_SALES = {
  day: '2026-02-01',
  endDay: '2026-04-01',
  customerName: '',
  offset: 0,
  dayClose: false,
  hideVoided: true,
};

/** Finds bills that a list shows as paid with more than they came to, whichever program has booked the money. */
export async function faultsInLists(till: Till): Promise<string[]> {
  const seesSales = till.scope.permissions.includes('sales.view');
  const sales = seesSales ? (await till.run('browse', ALL_SALES)).rows : [];
  const { items } = await till.run('listPurchaseOrders', '', { hideVoided: true });
  const purchases = items.map(({ billNo, finalAmount, paidAmount: settled }) => ({
    billNo,
    amount: finalAmount ?? settled,
    settled,
  }));
  return [...sales, ...purchases]
    .filter(({ amount, settled }) => settled > amount)
    .map(({ billNo, amount, settled }) => `${till.name} shows ${settled} paid of ${amount} for ${billNo}`);
}
