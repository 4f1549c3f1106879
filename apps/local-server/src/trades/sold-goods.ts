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
import type { Counter, TradingCustomer } from './counter.ts';
import { findLiveExchanges } from './linked-exchanges.ts';
import { byTheRules } from './rules.ts';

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
  /** As the sale was made. */
  readonly originalOrder: ReportOrder;
  readonly openings: readonly SoldLine[];
  /** The latest version of each line, by the id of its first. */
  readonly latestLines: ReadonlyMap<string, SyncRecord>;
  readonly source: RetailReturnSource<SoldLine>;
  readonly refundMethod: string | undefined;
  readonly exchanges: readonly ReportExchange[];
  readonly returnedLines: readonly ReturnedLine[];
  readonly exchangedLines: readonly ReportLine[];
}

export function readSoldGoods(counter: Counter, sale: SyncRecord, customer: TradingCustomer): SoldGoods {
  const { backend, tenantId } = counter;
  const match = { bill_no: String(sale.billNo) };
  const versions = backend.rows.select<SaleVersion>('sales_orders', tenantId, match);
  const [anyVersion] = versions;
  if (!anyVersion) throw new Error(`${sale.billNo} has no version`);
  const history = backend.rows.select<SoldLine>('sales_order_details', tenantId, match);
  const { openings, openingIdByEventId } = indexOriginalSaleLines(history);
  const originalOrder = pickOpeningHeaderRow(versions, anyVersion);
  const discounted = byTheRules(() =>
    computeOriginalSaleDiscountedLines({ originalOrder, originalOpeningDetails: openings }),
  );
  const netAmounts = new Map(discounted.map(({ id, netAmount }) => [id, netAmount]));

  const exchanges = findLiveExchanges<ReportExchange & CancellableDocument>(backend.rows, tenantId, sale);
  const linesOf = <Line extends ReportLine>(table: string) =>
    exchanges.flatMap(({ billNo }) => counter.lines<Line>(table, billNo));
  const returnedLines = linesOf<ReturnedLine>('sales_exchange_return_details');
  const returned = Map.groupBy(returnedLines, (line) => openingIdByEventId.get(line.originalDetailId ?? ''));
  const quantityOf = (id: string) =>
    addQuantities(...(returned.get(id) ?? []).map(({ quantity }) => Number(quantity)));

  const flows = readAssetFlows(backend, counter.holder(customer.id));
  const points = summarizeSaleOrderPointsFromFlows(flows, String(sale.billNo));
  return {
    sale,
    originalOrder,
    openings,
    latestLines: new Map(
      counter
        .lines('sales_order_details', String(sale.billNo))
        .map((line) => [openingIdByEventId.get(String(line.id)) ?? '', line]),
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
