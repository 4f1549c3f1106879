/*
 * Decides from the given rows alone, without a look at the database, whether a group is complete.
 * A new detail row needs its header in the group, and a new sale must agree with the lines, stock
 * movements, receipts and partner flows beside it. One gap is enough to call the whole group
 * incomplete.
 */
import type { AnyRow } from '@marwinto/object-store';
import { amountsEqual, safeAdd, safeSubtract } from '@marwinto/shared/money';
import { getHeaderTableForDetail, getSyncManifestEntry } from '@marwinto/shared/tables';
import { REFERENCE_TYPES, STOCK_MOVEMENT_TYPES } from '@marwinto/shared/vocabulary';
import type { LinkedRows } from '../push/bills.ts';

/**
 * Whether rows are missing that were written together with these. Sales are looked at closely: they alone are made without
 * the server, and so they alone wait for long.
 */
export function lacksRows(rows: LinkedRows): boolean {
  // Ids of all tables go into one set, so the header is found wherever it stands in the group.
  const ids = new Set(rows.map(({ row }) => row.id));
  return rows.some(({ table, row }) => {
    if (row._status !== 'created') return false;
    const header = getHeaderTableForDetail(table) && getSyncManifestEntry(table).fkField;
    // A detail row is judged by its header only; whether lines are missing shows when the sale
    // itself is reached.
    if (header) return !ids.has(String(row[header]));
    return table === 'sales_orders' && row.event_type === 'created' && !addsUp(row, rows);
  });
}

/**
 * For a total of 100, a final amount of 90 and 60 paid, the lines must sum to 100, the receipts to
 * 60 and the flows to 90 - 60 = 30, with as many movements as lines.
 */
function addsUp(sale: AnyRow, rows: LinkedRows): boolean {
  const find = (table: string, match: Partial<AnyRow>) =>
    rows.flatMap((each) =>
      each.table === table && Object.entries(match).every(([column, value]) => each.row[column] === value)
        ? [each.row]
        : [],
    );
  const { bill_no: reference_no, total_amount, final_amount, paid_amount } = sale;
  const effect = { reference_no, reference_type: REFERENCE_TYPES.SALES };
  const lines = find('sales_order_details', { order_id: sale.id });
  const moved = find('stock_movements', { reference_no, type: STOCK_MOVEMENT_TYPES.SALE });
  return (
    amountsEqual(sumOf(lines), Number(total_amount)) &&
    moved.length === lines.length &&
    amountsEqual(sumOf(find('receipts', effect)), Number(paid_amount)) &&
    amountsEqual(
      sumOf(find('partner_ar_flows', effect)),
      safeSubtract(Number(final_amount), Number(paid_amount)),
    )
  );
}

function sumOf(rows: readonly AnyRow[]): number {
  return safeAdd(...rows.map(({ amount }) => Number(amount)));
}
