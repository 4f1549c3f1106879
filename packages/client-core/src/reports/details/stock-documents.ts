/*
 * Reports stock counts and transfers by SKU. Both reports describe their tables to `readLines`,
 * which builds one query for either kind of document, then pass the lines to `groupLinesBySku` and
 * sum each group. Lines without a SKU id drop out in that grouping and so are missing from the
 * sums.
 */
import type { Database } from '@marwinto/object-store';
import { resolveLineTotalCost } from '@marwinto/shared/cost';
import { businessDocumentStateSql } from '@marwinto/shared/documents';
import { lineAmount, subtractQuantities } from '@marwinto/shared/money';
import { sumAmounts, sumQuantities } from '@marwinto/shared/reports';
import type { DocumentScope } from '../document-sums.ts';
import { type DescribedSku, GOODS_OF_LINE, type GoodsOfLine, groupLinesBySku } from './sku-groups.ts';

type Period = Pick<DocumentScope, 'tenantId' | 'shopId' | 'startMs' | 'endMs'>;

/** A difference between counts and books, above 0 where the counts found more. */
export interface CheckSkuDifferenceItem extends DescribedSku {
  readonly bookQuantity: number;
  readonly actualQuantity: number;
  readonly diffQuantity: number;
  readonly diffAmount: number;
}

export interface TransferSkuDetailItem extends DescribedSku {
  readonly transferQuantity: number;
  readonly transferCost: number;
}

interface CountedLine extends GoodsOfLine {
  readonly bookQuantity: number;
  readonly actualQuantity: number;
  readonly costPrice: number | null;
}

/**
 * Quantity, total cost and unit cost are all selected because the whole line is handed to
 * `resolveLineTotalCost`.
 */
interface MovedLine extends GoodsOfLine {
  readonly quantity: number;
  readonly totalCost: number | null;
  readonly unitCost: number | null;
}

/** The differences of confirmed counts, the largest first. Other counts have not changed the stock. */
export function getCheckSkuDifferences(database: Database, period: Period): CheckSkuDifferenceItem[] {
  const counted = readLines<CountedLine>(database, period, {
    headers: 'inventory_checks',
    details: 'inventory_check_details',
    date: 'check_date',
    columns:
      'd.book_quantity as bookQuantity, d.actual_quantity as actualQuantity, d.cost_price as costPrice',
    shop: 'shop_id',
    condition: `h.status = 'confirmed'`,
  });
  // Counted less booked: 8 found where the books say 10 gives -2.
  const differenceOf = ({ actualQuantity, bookQuantity }: CountedLine) =>
    subtractQuantities(actualQuantity, bookQuantity);
  // Differences are summed with their signs, so +2 and -2 in two counts of a SKU cancel to 0,
  // though their amounts may not if the cost prices differ. A line without a cost price adds 0 to
  // the amount. Sorting ignores the sign: -5 goes before 3.
  return groupLinesBySku(database, period.tenantId, counted)
    .map(({ sku, lines }) => ({
      ...sku,
      bookQuantity: sumQuantities(lines, ({ bookQuantity }) => bookQuantity),
      actualQuantity: sumQuantities(lines, ({ actualQuantity }) => actualQuantity),
      diffQuantity: sumQuantities(lines, differenceOf),
      diffAmount: sumAmounts(lines, (line) => lineAmount(line.costPrice ?? 0, differenceOf(line))),
    }))
    .sort((left, right) => Math.abs(right.diffQuantity) - Math.abs(left.diffQuantity));
}

/** The goods that a shop has sent, or received, the most first. Without a shop, all goods that were moved. */
export function getTransferSkuDetails(
  database: Database,
  { direction = 'out', ...period }: Period & { readonly direction?: 'out' | 'in' },
): TransferSkuDetailItem[] {
  // The direction only chooses which shop column is compared, so without a shop both directions
  // read the same lines.
  const moved = readLines<MovedLine>(database, period, {
    headers: 'inventory_transfers',
    details: 'inventory_transfer_details',
    date: 'bill_date',
    columns: 'd.quantity, d.total_cost as totalCost, d.unit_cost_snapshot as unitCost',
    shop: direction === 'out' ? 'source_shop_id' : 'target_shop_id',
  });
  return groupLinesBySku(database, period.tenantId, moved)
    .map(({ sku, lines }) => ({
      ...sku,
      transferQuantity: sumQuantities(lines, ({ quantity }) => quantity),
      transferCost: sumAmounts(lines, resolveLineTotalCost),
    }))
    .sort((left, right) => right.transferQuantity - left.transferQuantity);
}

/**
 * These strings are put into the SQL as they are, so they must be constants from the code. `date`
 * and `shop` are bare header columns, while `columns` and `condition` carry their own `d.` or `h.`
 * prefix.
 */
interface StockDocuments {
  readonly headers: string;
  readonly details: string;
  readonly columns: string;
  readonly date: string;
  readonly shop: string;
  readonly condition?: string;
}

function readLines<Line extends GoodsOfLine>(
  { storage }: Database,
  { tenantId, shopId, startMs, endMs }: Period,
  { headers, details, columns, date, shop, condition = 'true' }: StockDocuments,
): Line[] {
  // In SQLite a cross join keeps the headers as the outer loop, and the unary plus keeps a
  // column's index out of the plan. Both ends of the period are included, and a missing end leaves
  // that side open. The shop's placeholder follows the two dates, as its parameter does. The order
  // matters to `groupLinesBySku`, which describes a group by its first line, here the earliest.
  return storage.all<Line>(
    `select ${GOODS_OF_LINE}, ${columns} from ${headers} h
    cross join ${details} d on d.bill_no = h.bill_no
      and +d.tenant_id = h.tenant_id and +d.is_latest = 1 and +d.is_deleted = 0
    where h.tenant_id = ? and h.is_latest = 1 and h.is_deleted = 0 and h.${date} between ? and ?
      and ${shopId ? `h.${shop} = ? and` : ''} ${condition} and ${businessDocumentStateSql('h')}
    order by h.${date}, d.sort_order`,
    [tenantId, startMs ?? 0, endMs ?? Number.MAX_SAFE_INTEGER, ...(shopId ? [shopId] : [])],
  );
}
