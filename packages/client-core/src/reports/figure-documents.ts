/*
 * Finds the documents behind one report figure and adds them up, a page at a time. SOURCES maps
 * each figure to the header tables that count and to the amount column that each adds. The
 * permission check comes first, then one select is built per source, and the same union runs
 * twice: over the whole period for the total, and with a limit for the page. Amounts stay in whole
 * cents within SQL and become units only in the result.
 */
import type { Database } from '@marwinto/object-store';
import type {
  CatalogScope,
  FigureDocument,
  FigureDocumentPage,
  FigureDocumentRequest,
  ReportFigure,
} from '@marwinto/shared/bridge';
import { centsToUnit, sqlRoundHalfUpCents } from '@marwinto/shared/money';
import { mayViewPartners, PARTNER_NOUNS } from '../reads/index.ts';
import { activeHeaderWhere } from './document-sums.ts';
import { resolveReportPermissions } from './permissions.ts';
import { resolveReportScope } from './range.ts';

interface Source {
  readonly headers: string;
  readonly category: FigureDocument['category'];
  readonly partner: string;
  /** The part of the figure that the document adds. */
  readonly amount: string;
}

const SALE = { headers: 'sales_orders', category: 'sales', partner: `nullif(h.customer_name, '')` } as const;
const EXCHANGE = { ...SALE, headers: 'sales_exchanges', category: 'salesReturn' } as const;
const PURCHASE = { headers: 'purchase_orders', category: 'purchase', partner: 'h.supplier_name' } as const;
const PURCHASE_RETURN = { ...PURCHASE, headers: 'purchase_returns', category: 'purchaseReturn' } as const;

const SOURCES: Readonly<Record<ReportFigure, readonly Source[]>> = {
  sold: [
    { ...SALE, amount: 'total_amount' },
    { ...EXCHANGE, amount: 'out_total_amount' },
  ],
  discounts: [
    { ...SALE, amount: 'discount_amount' },
    { ...EXCHANGE, amount: 'discount_amount' },
  ],
  returned: [{ ...EXCHANGE, amount: 'return_total_amount' }],
  purchased: [{ ...PURCHASE, amount: 'final_amount' }],
  sentBack: [{ ...PURCHASE_RETURN, amount: 'total_amount' }],
};

const PAGE_SIZE = 50;

/** The documents that a figure is made of, each with its part of it, the newest first. */
export function readFigureDocuments(
  { storage }: Database,
  scope: CatalogScope,
  { figure, offset = 0, limit = PAGE_SIZE, ...range }: FigureDocumentRequest,
): FigureDocumentPage {
  const { canViewSales, canViewPurchase, canViewCost } = resolveReportPermissions(scope.permissions);
  const isPurchase = figure === 'purchased' || figure === 'sentBack';
  // Purchase figures need the cost permission as well, since their amounts are purchase prices.
  if (isPurchase ? !canViewPurchase || !canViewCost : !canViewSales) throw new Error('无权查看报表单据');
  const isActive = activeHeaderWhere(resolveReportScope(scope, range));
  // Table and column names can't be bound as parameters, so they come from the constants above;
  // the request only picks the key. An exchange that handed out nothing has 0 in out_total_amount
  // and so isn't listed under sold.
  const selects = SOURCES[figure].map(
    ({ headers, category, partner, amount }) =>
      `select h.id, h.bill_no as billNo, '${category}' as category, coalesce(${partner}, '散客') as partnerName,
        h.bill_date as billDate, ${sqlRoundHalfUpCents(`h.${amount}`)} as cents
      from ${headers} h where ${isActive.sql} and h.${amount} <> 0`,
  );
  const documents = selects.join('\nunion all ');
  // Placeholders are positional, so the parameters repeat once per select: twice for sold, once
  // for purchased.
  const params = selects.flatMap(() => isActive.params);
  const total = storage.first<{ cents: number | null }>(
    `select sum(cents) as cents from (${documents})`,
    params,
  );
  // Asks for one row more than the page holds: with a limit of 50, a 51st row only tells that more
  // follow and is cut off below. The bill number orders documents of the same date.
  const rows = storage.all<Omit<FigureDocument, 'amount'> & { readonly cents: number }>(
    `${documents} order by billDate desc, billNo desc limit ? offset ?`,
    [...params, limit + 1, offset],
  );
  const hidden = isPurchase && !mayViewPartners(scope, 'supplier') && { partnerName: PARTNER_NOUNS.supplier };
  const items = rows
    .slice(0, limit)
    .map(({ cents, ...row }) => ({ ...row, ...hidden, amount: centsToUnit(cents) }));
  return {
    items,
    total: centsToUnit(total?.cents ?? 0),
    hasMore: rows.length > limit,
    nextOffset: offset + items.length,
  };
}
