import type { Database, RowOf } from '@marwinto/object-store';
import { SALES_VOID_CONFLICT_REASONS } from '@marwinto/shared/documents';
import { evaluateLinkedSalesReturnInvariant } from '@marwinto/shared/write-policy';
import {
  listLatestDetailsByBillNo,
  type SalesOrder,
  SalesOrderDetail,
  ValidationError,
} from '../database/index.ts';
import { loadActiveLinkedSalesExchanges, loadActiveReturnDetails } from '../return-sources/index.ts';
import type { MaterializedItem } from '../sku-materialisation/index.ts';

export type SoldLineRow = RowOf<SalesOrderDetail>;

/** Finds the sold line that a returned one gives back; nothing when the sale doesn't have the goods. */
export type FindSoldLine = (
  item: Pick<MaterializedItem, 'originalDetailId' | 'skuBusinessId'>,
) => SoldLineRow | undefined;

/** Refuses to take more back from a sale than it sold, all its exchanges together. */
export function validateLinkedOriginalExchangeReturn({
  database,
  tenantId,
  shopId,
  customerId,
  billNo,
  originalOrder,
  returnItems,
}: {
  readonly database: Database;
  readonly tenantId: string;
  readonly shopId: string;
  readonly customerId: string;
  readonly billNo: string;
  /** The latest version of the sale. */
  readonly originalOrder: RowOf<SalesOrder>;
  readonly returnItems: readonly MaterializedItem[];
}): FindSoldLine {
  const sale = { tenantId, billNo: originalOrder.bill_no };
  const soldLines = listLatestDetailsByBillNo(database, SalesOrderDetail, sale);
  const findSoldLine = soldLineFinder(soldLines);
  const exchanges = loadActiveLinkedSalesExchanges(database, sale);
  const verdict = evaluateLinkedSalesReturnInvariant({
    exchange: { billNo, shopId, customerId, originalOrderId: originalOrder.id },
    originalOrder: {
      id: originalOrder.id,
      billNo: originalOrder.bill_no,
      shopId: originalOrder.shop_id,
      customerId: originalOrder.customer_id,
      status: originalOrder.status,
      cancelledAt: originalOrder.cancelled_at,
    },
    originalDetails: soldLines.map((line) => ({
      id: line.id,
      skuBusinessId: line.sku_business_id,
      quantity: line.quantity,
    })),
    allActiveReturnDetails: [
      ...loadActiveReturnDetails(database, tenantId, exchanges).map((line) => ({
        exchangeBillNo: line.bill_no,
        originalDetailId: line.original_detail_id,
        skuBusinessId: line.sku_business_id,
        quantity: line.quantity,
      })),
      ...returnItems.map((item) => ({
        exchangeBillNo: billNo,
        originalDetailId: item.originalDetailId ?? findSoldLine(item)?.id,
        skuBusinessId: item.skuBusinessId,
        quantity: item.quantity,
      })),
    ],
  });
  if (verdict.ok) return findSoldLine;

  const { exchangeCustomerMismatch, exchangeReturnQtyExceeded } = SALES_VOID_CONFLICT_REASONS;
  switch (verdict.reason) {
    case exchangeCustomerMismatch:
      throw new ValidationError('customerId does not match originalOrder customer', verdict.message);
    case exchangeReturnQtyExceeded:
      throw new ValidationError(
        `return quantity exceeds original detail limit: ${verdict.message}`,
        verdict.message,
      );
    default:
      throw new ValidationError(verdict.message);
  }
}

/** A returned line that names no sold line is matched by its SKU. */
function soldLineFinder(soldLines: readonly SoldLineRow[]): FindSoldLine {
  const byId = new Map(soldLines.map((line) => [line.id, line]));
  const bySku = new Map(soldLines.map((line) => [line.sku_business_id, line]));
  return ({ originalDetailId, skuBusinessId }) =>
    originalDetailId ? byId.get(originalDetailId) : bySku.get(skuBusinessId);
}
