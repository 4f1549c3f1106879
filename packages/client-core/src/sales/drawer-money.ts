import type { Database } from '@marwinto/object-store';
import type { CashierDaySummary } from '@marwinto/shared/bridge';
import { DAY_MS } from '@marwinto/shared/calendar';
import { businessReverseBillNoSql, EFFECT_CANCEL_REFERENCE_TYPES_BY_TABLE } from '@marwinto/shared/documents';
import { buildVoidReopenOrderRemark } from '@marwinto/shared/finance';
import { sqlStringLiteral } from '@marwinto/shared/text';
import { RECEIPT_PREFIXES, REFERENCE_TYPES } from '@marwinto/shared/vocabulary';
import { buildDocumentListSourceSql, type DocumentListFilter } from '../reads/index.ts';

export type DrawerSum = CashierDaySummary['otherMethods'][number];

const { SALES_CANCELLATION } = REFERENCE_TYPES;
/** In the order of their index: what cancels others is few. */
const CANCELLATIONS = [...(EFFECT_CANCEL_REFERENCE_TYPES_BY_TABLE.get('stock_movements') ?? [])];
const TAKES_PLACE_OF = sqlStringLiteral(buildVoidReopenOrderRemark('?', ''));

/**
 * The sales that were voided since a time, each with the sale of an earlier day that has taken its place: the money has
 * gone on to that one, and only the difference has changed hands with the void. The rest stays with whoever has taken it.
 */
const VOIDS = `SELECT x.bill_no, x.cancelled_at AS voided_at, x.cancelled_by AS voided_by,
    IIF(n.id IS NULL, x.cancelled_by, o.created_by) AS paid_back_by,
    v.bill_no AS source, v.payment_method AS method, COALESCE(v.amount, 0) AS paid_back,
    n.bill_date AS resumed_at, r.payment_method AS resumed_method, COALESCE(r.amount, 0) AS paid_anew
  FROM sales_orders x
  LEFT JOIN receipts o ON o.bill_no = '${RECEIPT_PREFIXES.create}' || x.bill_no AND +o.tenant_id = x.tenant_id
  LEFT JOIN receipts v ON v.bill_no = '${RECEIPT_PREFIXES.cancel}' || x.bill_no AND +v.tenant_id = x.tenant_id
  LEFT JOIN sales_orders n ON n.tenant_id = x.tenant_id AND n.is_latest = 1 AND n.is_deleted = 0
    AND n.shop_id = x.shop_id AND n.bill_date BETWEEN x.bill_date - ${DAY_MS} AND x.cancelled_at
    AND instr(n.remark, replace(${TAKES_PLACE_OF}, '?', x.bill_no)) = 1
  LEFT JOIN receipts r ON r.bill_no = '${RECEIPT_PREFIXES.create}' || n.bill_no AND +r.tenant_id = x.tenant_id
  WHERE x.is_latest = 1 AND +x.tenant_id = ? AND +x.shop_id = ? AND x.bill_no IN (
    SELECT reference_no FROM stock_movements
    WHERE reference_type IN (${CANCELLATIONS.map(sqlStringLiteral).join(', ')})
      AND +reference_type = '${SALES_CANCELLATION}' AND +occurred_at >= ?
  )`;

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
        ${received.sql} AND h.reference_type <> '${SALES_CANCELLATION}'
      UNION ALL
      SELECT source, paid_back_by, method, paid_back FROM voids
        WHERE COALESCE(resumed_at, voided_at) BETWEEN ? AND ?
      UNION ALL
      SELECT 'now ' || bill_no, voided_by, COALESCE(resumed_method, method), paid_anew + paid_back FROM voids
        WHERE resumed_at IS NOT NULL AND voided_at BETWEEN ? AND ?
      UNION ALL
      SELECT 'then ' || bill_no, voided_by, resumed_method, -paid_anew FROM voids
        WHERE resumed_at BETWEEN ? AND ?
      UNION ALL
      SELECT 'kept ' || bill_no, paid_back_by, COALESCE(resumed_method, method), -paid_back FROM voids
        WHERE resumed_at BETWEEN ? AND ?
    )
    SELECT paymentMethod, ROUND(SUM(amount), 2) AS amount FROM (
      SELECT *, ROUND(SUM(amount) OVER (PARTITION BY source), 2) AS remaining FROM moved
    ) WHERE employee = ? AND remaining <> 0
    GROUP BY paymentMethod HAVING ROUND(SUM(amount), 2) <> 0 ORDER BY paymentMethod`,
    [tenantId, shopId, startMs, ...received.params, ...within, ...within, ...within, ...within, employee],
  );
}
