import { type Database, eq, type RowOf } from '@marwinto/object-store';
import type { VoidLinkedReceipt } from '@marwinto/shared/bridge';
import { buildReceiptBillNo, normalizeReceiptSourceBillNo } from '@marwinto/shared/documents';
import { isCashSettlementAllocationSource, resolveExclusiveReceiptSale } from '@marwinto/shared/finance';
import { safeSubtract, toCents } from '@marwinto/shared/money';
import { fetchByTenantAndFieldChunks, Receipt } from '../../database/index.ts';
import {
  type AllocationRow,
  loadOrderSettlementBreakdowns,
  loadReceiptAllocationHistory,
  toSettlementLedgerRow,
} from '../../reads/index.ts';

/** A receipt that paid a sale, as it stands when the sale is voided. */
export type SalesOrderVoidLinkedReceiptItem = VoidLinkedReceipt;

const NOT_DELETED = eq('is_deleted', false);

export function loadSalesOrderVoidLinkedReceiptContext({
  database,
  tenantId,
  shopId,
  billNo,
}: {
  readonly database: Database;
  readonly tenantId: string;
  readonly shopId: string;
  readonly billNo: string;
}): { readonly items: readonly SalesOrderVoidLinkedReceiptItem[] } {
  const query = { database, tenantId, table: 'sales_orders', billNos: [billNo] } as const;
  const linked = loadOrderSettlementBreakdowns(query).get(billNo)?.linkedAllocations ?? [];
  const allocations = linked.filter(
    ({ amount, sourceBillNo, sourceType }) =>
      amount > 0 && isCashSettlementAllocationSource('receipt', sourceBillNo, sourceType),
  );
  if (allocations.length === 0) return { items: [] };

  const sources = allocations.map(({ sourceBillNo }) => sourceBillNo);
  const receiptBillNos = sources.map((source) => buildReceiptBillNo(source));
  const receipts = new Map(
    fetchByTenantAndFieldChunks(database, Receipt, tenantId, 'bill_no', receiptBillNos, [
      eq('shop_id', shopId),
      NOT_DELETED,
    ]).map((receipt) => [normalizeReceiptSourceBillNo(receipt.bill_no), receipt]),
  );
  const voided = loadVoidedReceiptSourceBillNos(database, tenantId, sources);
  const history = loadReceiptAllocationHistory(database, tenantId, sources);
  const items = allocations.flatMap(({ sourceBillNo, amount }) => {
    const receipt = receipts.get(sourceBillNo);
    if (!receipt) return [];
    const ofSource = history.filter((row) => row.source_bill_no === sourceBillNo);
    return toItem(receipt, {
      billNo,
      sourceBillNo,
      amount,
      ofSource,
      isAlreadyVoided: voided.has(sourceBillNo),
    });
  });
  return { items };
}

function toItem(
  receipt: RowOf<Receipt>,
  link: {
    readonly billNo: string;
    readonly sourceBillNo: string;
    readonly amount: number;
    readonly ofSource: readonly AllocationRow[];
    readonly isAlreadyVoided: boolean;
  },
): SalesOrderVoidLinkedReceiptItem {
  const { billNo, sourceBillNo, amount, ofSource, isAlreadyVoided } = link;
  const receiptAmount = receipt.amount ?? 0;
  const prepaymentRemainder = Math.max(0, safeSubtract(receiptAmount, amount));
  const soleSale = resolveExclusiveReceiptSale(ofSource.map(toSettlementLedgerRow), sourceBillNo);
  return {
    sourceBillNo,
    receiptBillNo: receipt.bill_no,
    receiptAmount,
    allocatedToOrderAmount: amount,
    prepaymentRemainder,
    scope: soleSale === billNo && toCents(prepaymentRemainder) === 0 ? 'single' : 'multi',
    linkedBillNos: [...new Set(ofSource.map((row) => row.order_bill_no))].sort(),
    paymentMethod: receipt.payment_method,
    customerId: receipt.customer_id,
    customerName: receipt.customer_name,
    isAlreadyVoided,
  };
}

/** The source numbers of those receipts that have been cancelled, in any shop. */
export function loadVoidedReceiptSourceBillNos(
  database: Database,
  tenantId: string,
  sourceBillNos: readonly string[],
): Set<string> {
  const billNos = sourceBillNos.filter(Boolean).map((source) => buildReceiptBillNo(source, 'cancel'));
  const cancellations = fetchByTenantAndFieldChunks(database, Receipt, tenantId, 'bill_no', billNos, [
    NOT_DELETED,
  ]);
  return new Set(cancellations.map((row) => normalizeReceiptSourceBillNo(row.bill_no)));
}
