/*
 * Ranks users by what they sold, taking orders and exchanges together. Orders arrive summed per
 * user from SQL, exchanges one row each; both have the same shape, so a single loop adds them into
 * a map by user id. Names are looked up afterwards, for just the ids that occurred, and the list
 * is sorted by amount last.
 */
import { type Database, oneOf } from '@marwinto/object-store';
import type { StaffSales } from '@marwinto/shared/bridge';
import { centsToUnit, safeAdd } from '@marwinto/shared/money';
import { exchangeOutNetAmount, reportSqlHeaderNetCents } from '@marwinto/shared/reports';
import { User } from '../database/index.ts';
import { activeHeaderWhere, type DocumentScope } from './document-sums.ts';

/** The id that stands for the author of documents that name nobody. */
export const UNKNOWN_STAFF = 'unknown';

/** The sales of each user. Returned goods lower nobody's, and an exchange counts if goods went out in it. */
export function getStaffSalesRanking(database: Database, scope: DocumentScope): StaffSales[] {
  const totals = new Map<string, Omit<StaffSales, 'staffId' | 'staffName'>>();
  for (const { staffId, ...sold } of [...readOrders(database, scope), ...readExchanges(database, scope)]) {
    // A null and an empty author fall under the same key, so their bills make up one entry.
    const key = staffId || UNKNOWN_STAFF;
    // Two orders worth 300 and an exchange worth 50 end up as 350 with a count of 3.
    const total = totals.get(key) ?? { salesAmount: 0, orderCount: 0 };
    totals.set(key, {
      salesAmount: safeAdd(total.salesAmount, sold.salesAmount),
      orderCount: total.orderCount + sold.orderCount,
    });
  }
  const users = database
    .collection(User)
    .query(oneOf('id', [...totals.keys()]))
    .rows();
  const names = new Map([[UNKNOWN_STAFF, '未知'], ...users.map(({ id, name }) => [id, name] as const)]);
  // A user who isn't found or has an empty name is shown by id, so no sales drop out of the
  // ranking.
  return Array.from(totals, ([staffId, total]) => ({
    staffId,
    staffName: names.get(staffId) || staffId,
    ...total,
  })).sort((left, right) => right.salesAmount - left.salesAmount);
}

interface Sold {
  readonly staffId: string | null;
  readonly salesAmount: number;
  readonly orderCount: number;
}

function readOrders({ storage }: Database, scope: DocumentScope): Sold[] {
  const isActive = activeHeaderWhere(scope);
  // Sums whole cents and converts once per user, which avoids adding up fractions. The order by
  // first bill matters for ties: the map keeps it and the final sort is stable.
  const rows = storage.all<{ staffId: string | null; cents: number; orderCount: number }>(
    `select h.created_by as staffId, sum(${reportSqlHeaderNetCents('order')}) as cents, count(*) as orderCount
    from sales_orders h where ${isActive.sql} group by h.created_by order by min(h.bill_date)`,
    isActive.params,
  );
  return rows.map(({ cents, ...row }) => ({ ...row, salesAmount: centsToUnit(cents) }));
}

function readExchanges({ storage }: Database, scope: DocumentScope): Sold[] {
  const isActive = activeHeaderWhere(scope);
  // `exists` yields one row per exchange however many lines were handed out; a join would count an
  // exchange with three such lines three times.
  const rows = storage.all<{ staffId: string | null; outTotalAmount: number; discountAmount: number }>(
    `select h.created_by as staffId, h.out_total_amount as outTotalAmount, h.discount_amount as discountAmount
    from sales_exchanges h where ${isActive.sql}
      and exists (select 1 from sales_exchange_out_details d
        where d.bill_no = h.bill_no and +d.tenant_id = h.tenant_id and +d.is_latest = 1 and +d.is_deleted = 0)`,
    isActive.params,
  );
  return rows.map(({ staffId, ...exchange }) => ({
    staffId,
    salesAmount: exchangeOutNetAmount(exchange),
    orderCount: 1,
  }));
}
