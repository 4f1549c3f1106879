import type { Database } from '@marwinto/object-store';
import type { CashierDaySummary } from '@marwinto/shared/bridge';
import { DAY_MS } from '@marwinto/shared/calendar';
import { businessReverseBillNoSql } from '@marwinto/shared/documents';
import { buildVoidReopenOrderRemark } from '@marwinto/shared/finance';
import { sqlStringLiteral } from '@marwinto/shared/text';
import { RECEIPT_PREFIXES, REFERENCE_TYPES } from '@marwinto/shared/vocabulary';
import { buildDocumentListSourceSql, type DocumentListFilter } from '../reads/index.ts';

export type DrawerSum = CashierDaySummary['otherMethods'][number];

const IS_SALE_VOID = `h.reference_type = '${REFERENCE_TYPES.SALES_CANCELLATION}'`;
const TAKES_PLACE_OF = sqlStringLiteral(buildVoidReopenOrderRemark('?', ''));

/**
 * The sales that were voided since a time, each with the sale of an earlier day that has taken its place: the money has
 * gone on to that one, and only the difference has changed hands with the void.
 */
const VOIDS = `SELECT h.bill_no, h.created_by, h.payment_method, h.amount, x.cancelled_at AS voided_at,
    n.bill_date AS resumed_at, r.created_by AS resumed_by, r.payment_method AS resumed_method,
    COALESCE(r.amount, 0) + h.amount AS difference
  FROM receipts h
  JOIN sales_orders x ON x.bill_no = h.reference_no AND x.is_latest = 1 AND +x.tenant_id = h.tenant_id
  LEFT JOIN sales_orders n ON n.tenant_id = x.tenant_id AND n.is_latest = 1 AND n.is_deleted = 0
    AND n.shop_id = x.shop_id AND n.bill_date BETWEEN x.bill_date - ${DAY_MS} AND x.cancelled_at
    AND instr(n.remark, replace(${TAKES_PLACE_OF}, '?', x.bill_no)) = 1
  LEFT JOIN receipts r ON r.bill_no = '${RECEIPT_PREFIXES.create}' || n.bill_no AND +r.tenant_id = h.tenant_id
  WHERE h.bill_no GLOB '${RECEIPT_PREFIXES.cancel}*' AND ${IS_SALE_VOID}
    AND +h.tenant_id = ? AND +h.shop_id = ? AND +h.is_deleted = 0 AND h.created_at >= ?`;

/**
 * What somebody has taken in of each kind of money, less what he has paid out. Money that is paid back leaves the drawer on
 * the day of the void, whenever it has come in, and is paid by whoever voids. Where both happen within the period nobody
 * has had it: the sale doesn't count either.
 */
export function sumDrawerMoney(
  { storage }: Database,
  sales: DocumentListFilter,
  employee: string,
): readonly DrawerSum[] {
  const { tenantId, shopId = '', dateRange } = sales;
  const { startMs = 0, endMs = Number.MAX_SAFE_INTEGER } = dateRange;
  const received = buildDocumentListSourceSql({
    ...sales,
    table: 'receipts',
    dateColumn: 'receipt_date',
    latestOnly: false,
    excludeVoided: false,
    equals: [],
  });
  const within = [startMs, endMs];
  return storage.all(
    `WITH voids AS MATERIALIZED (${VOIDS}),
    moved(source, employee, paymentMethod, amount) AS (
      SELECT ${businessReverseBillNoSql('receipts', 'h.bill_no')}, h.created_by, h.payment_method, h.amount
        ${received.sql} AND NOT ${IS_SALE_VOID}
      UNION ALL
      SELECT bill_no, created_by, payment_method, amount FROM voids
        WHERE COALESCE(resumed_at, voided_at) BETWEEN ? AND ?
      UNION ALL
      SELECT 'now', COALESCE(resumed_by, created_by), COALESCE(resumed_method, payment_method), difference FROM voids
        WHERE resumed_at IS NOT NULL AND voided_at BETWEEN ? AND ?
      UNION ALL
      SELECT 'then', COALESCE(resumed_by, created_by), COALESCE(resumed_method, payment_method), -difference FROM voids
        WHERE resumed_at BETWEEN ? AND ?
    )
    SELECT paymentMethod, ROUND(SUM(amount), 2) AS amount FROM (
      SELECT *, ROUND(SUM(amount) OVER (PARTITION BY source), 2) AS remaining FROM moved
    ) WHERE employee = ? AND remaining <> 0
    GROUP BY paymentMethod ORDER BY paymentMethod`,
    [tenantId, shopId, startMs, ...received.params, ...within, ...within, ...within, employee],
  );
}
