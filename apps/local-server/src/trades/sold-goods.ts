/*
 * Collects what is known of a sale when goods of it come back: its first version, its lines, the
 * points it moved and what live exchanges have returned already. An exchange leads to its sale
 * through `findReturnedSale`, and `readSoldGoods` gathers the rest without writing anything. The
 * id of a line can differ from version to version, so returns, net amounts and latest lines are
 * all joined by the id of the line's first version, which `openingIdByEventId` yields.
 */
import { type CancellableDocument, pickOpeningHeaderRow } from '@marwinto/shared/documents';
import {
  summarizeSaleOrderPointsFromFlows,
  summarizeSalesExchangePointsFromFlows,
} from '@marwinto/shared/finance';
import { addQuantities, safeAdd } from '@marwinto/shared/money';
import type { ReportExchange, ReportLine, ReportOrder } from '@marwinto/shared/reports';
import {
  indexOriginalSaleLines,
  originalSaleRefundMethod,
  type SaleLineVersion,
} from '@marwinto/shared/retail';
import {
  computeOriginalSaleDiscountedLines,
  type OriginalSaleRow,
  type RetailReturnSource,
} from '@marwinto/shared/returns';
import type { SyncRecord } from '@marwinto/shared/sync';
import { readAssetFlows } from './assets.ts';
import type { Counter } from './counter.ts';
import { findLiveExchanges } from './linked-exchanges.ts';
import { byTheRules } from './rules.ts';
import { findLatest } from './settlement.ts';

type SoldLine = OriginalSaleRow & SaleLineVersion & ReportLine & { readonly sortOrder: number };
type SaleVersion = ReportOrder & {
  readonly eventType: string;
  readonly paidAmount: number;
  readonly paymentMethod?: string | null;
};
type ReturnedLine = ReportLine & { readonly id: string; readonly originalDetailId: string | null };

/** A sale whose goods come back, with all that has come back of it before. */
export interface SoldGoods {
  readonly sale: SyncRecord;
  /** The first version of the sale. */
  readonly originalOrder: ReportOrder;
  readonly openings: readonly SoldLine[];
  /** The latest version of each line, by the id of its first. */
  readonly latestLines: ReadonlyMap<string, SyncRecord>;
  readonly source: RetailReturnSource<SoldLine>;
  /**
   * Worked out from the first version, so the way in which a later payment was made has no say.
   */
  readonly refundMethod: string | undefined;
  readonly exchanges: readonly ReportExchange[];
  readonly returnedLines: readonly ReturnedLine[];
  readonly exchangedLines: readonly ReportLine[];
}

/** The access to the rows of one shop's trades. */
export type Books = Pick<Counter, 'backend' | 'tenantId' | 'shopId'>;

/** The latest version of the sale that an exchange names by any of its versions. */
export function findReturnedSale(
  { backend: { rows }, tenantId }: Books,
  { originalOrderId }: SyncRecord,
): SyncRecord | undefined {
  // An id belongs to one version of the sale, so it leads to the bill number first and from there
  // to the latest version.
  const named = originalOrderId ? rows.get('sales_orders', tenantId, originalOrderId) : undefined;
  return named && findLatest(rows, tenantId, 'sales_orders', String(named.billNo));
}

/** The first version of the sale. */
export function readOriginalOrder(
  { backend: { rows }, tenantId }: Books,
  { billNo }: SyncRecord,
): SaleVersion {
  const versions = rows.select<SaleVersion>('sales_orders', tenantId, { bill_no: String(billNo) });
  const [anyVersion] = versions;
  // A plain error and not a refusal: the caller already holds a row of this bill, so an empty
  // result is no mistake of the user.
  if (!anyVersion) throw new Error(`${billNo} has no version`);
  return pickOpeningHeaderRow(versions, anyVersion);
}

/** `except` is the number of an exchange that is booked already and doesn't count yet. */
export function readSoldGoods(
  books: Books,
  sale: SyncRecord,
  customerId: string,
  except?: string,
): SoldGoods {
  const { backend, tenantId, shopId } = books;
  const match = { bill_no: String(sale.billNo) };
  // All versions are needed, not just the latest, because a return may name a line by the id of
  // any of them.
  const history = backend.rows.select<SoldLine>('sales_order_details', tenantId, match);
  const { openings, openingIdByEventId } = indexOriginalSaleLines(history);
  const originalOrder = readOriginalOrder(books, sale);
  const discounted = byTheRules(() =>
    computeOriginalSaleDiscountedLines({ originalOrder, originalOpeningDetails: openings }),
  );
  const netAmounts = new Map(discounted.map(({ id, netAmount }) => [id, netAmount]));

  // Without `except` the filter compares with undefined and keeps each exchange.
  const exchanges = findLiveExchanges<ReportExchange & CancellableDocument>(
    backend.rows,
    tenantId,
    sale,
  ).filter(({ billNo }) => billNo !== except);
  const latestOf = <Line>(table: string, bill_no: string) =>
    backend.rows.selectLive<Line>(table, tenantId, { bill_no, is_latest: 1 });
  const linesOf = <Line extends ReportLine>(table: string) =>
    exchanges.flatMap(({ billNo }) => latestOf<Line>(table, billNo));
  const returnedLines = linesOf<ReturnedLine>('sales_exchange_return_details');
  // Returned lines that name no known line are grouped under undefined. They stay in
  // `returnedLines` but use up nothing of the sale's quantities.
  const returned = Map.groupBy(returnedLines, (line) => openingIdByEventId.get(line.originalDetailId ?? ''));
  // Two returns of 1 piece each make 2 used; a line without returns gets the empty sum.
  const quantityOf = (id: string) =>
    addQuantities(...(returned.get(id) ?? []).map(({ quantity }) => Number(quantity)));

  // Read once and shared: the sale and each exchange pick their own points out of the same flows
  // by bill number.
  const flows = readAssetFlows(backend, { tenantId, shopId, customerId });
  const points = summarizeSaleOrderPointsFromFlows(flows, String(sale.billNo));
  // `toSorted` sorts a copy, so `openings` keeps the order in which it was built. A line for which
  // no discounted amount was worked out gets a net of 0.
  return {
    sale,
    originalOrder,
    openings,
    latestLines: new Map(
      latestOf<SyncRecord>('sales_order_details', String(sale.billNo)).map((line) => [
        openingIdByEventId.get(String(line.id)) ?? '',
        line,
      ]),
    ),
    refundMethod: originalSaleRefundMethod(originalOrder),
    exchanges,
    returnedLines,
    exchangedLines: linesOf('sales_exchange_out_details'),
    source: {
      openingIdByEventId,
      lines: openings.toSorted(bySortOrder).map((original) => ({
        original,
        net: netAmounts.get(original.id) ?? 0,
        usedQty: quantityOf(original.id),
        usedAmount: safeAdd(...(returned.get(original.id) ?? []).map(({ amount }) => amount)),
      })),
      originalPointsUsed: points.pointsUsed,
      originalPointsEarned: points.pointsEarned,
      originalLinesForPoints: discounted,
      priorActiveExchanges: exchanges.map(({ billNo }) =>
        summarizeSalesExchangePointsFromFlows(flows, billNo),
      ),
      priorActiveQtyByLine: new Map(openings.map(({ id }) => [id, quantityOf(id)])),
    },
  };
}

function bySortOrder(left: SoldLine, right: SoldLine): number {
  return left.sortOrder - right.sortOrder;
}
