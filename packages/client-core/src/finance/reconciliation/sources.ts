/*
 * Collects what a partner has available to settle documents with. Customers bring manual receipts
 * and the credit of exchanges, suppliers manual payments and the credit of purchase returns. Each
 * kind is read into the same shape without its allocations, which are then looked up for all
 * sources together. Credits also carry the bill number of the original document, so that a plan
 * can prefer it.
 */
import { type Database, eq, lt, type RowOf } from '@marwinto/object-store';
import { normalizePaymentSourceBillNo, normalizeReceiptSourceBillNo } from '@marwinto/shared/documents';
import {
  getAllocatablePurchaseReturnCredit,
  getAllocatableSalesExchangeReturnCredit,
  isAllocatableManualSettlement,
  type SettlementAllocationSourceType,
  type SettlementSource,
} from '@marwinto/shared/finance';
import { type PartnerType, REFERENCE_TYPES } from '@marwinto/shared/vocabulary';
import {
  fetchByTenantAndFieldChunks,
  Payment,
  PurchaseOrder,
  PurchaseReturn,
  Receipt,
  SalesExchange,
  SalesOrder,
} from '../../database/index.ts';
import { loadSourceNetAllocations, readEffectiveRows } from '../../reads/index.ts';
import { dedupeLatestByBillNo } from '../open-documents.ts';

/** A partner in one shop. */
export interface PartnerInShop {
  readonly database: Database;
  readonly tenantId: string;
  readonly shopId: string;
  readonly partnerType: PartnerType;
  readonly partnerId: string;
}

/** Money or credit of a partner, with what is allocated of it already. */
export interface AllocatableSource extends SettlementSource {
  /**
   * Tells money from credit: receipts and payments are money, the two return kinds are credit.
   */
  readonly sourceKind: SettlementAllocationSourceType;
}

/**
 * A source as its reader returns it. Leaving the allocated amount out of the type means that no
 * reader can forget it unnoticed: it has to be added before the source is handed out.
 */
type UnusedSource = Omit<AllocatableSource, 'allocatedAmount'>;

export function loadAllocatablePartnerSources(partner: PartnerInShop): AllocatableSource[] {
  const { database, tenantId, partnerType } = partner;
  const isCustomer = partnerType === 'customer';
  const sources = isCustomer
    ? [...readReceipts(partner), ...readExchangeCredits(partner)]
    : [...readPayments(partner), ...readReturnCredits(partner)];
  // The lookup goes by source bill number, so the number set by each reader must have the form
  // under which allocations are stored.
  const allocated = loadSourceNetAllocations({
    database,
    tenantId,
    direction: isCustomer ? 'receipt' : 'payment',
    sourceBillNos: sources.map(({ sourceBillNo }) => sourceBillNo),
  });
  // The amount stays the full one and the used part stands beside it: a receipt of 100 with 40
  // allocated has amount 100 and allocatedAmount 40. A source that was never used gets 0. Used-up
  // sources are not removed here.
  return sources.map((source) => ({
    ...source,
    allocatedAmount: allocated.get(source.sourceBillNo)?.netAllocated ?? 0,
  }));
}

function readReceipts({ database, tenantId, shopId, partnerId }: PartnerInShop): UnusedSource[] {
  const clauses = [
    eq('shop_id', shopId),
    eq('customer_id', partnerId),
    eq('reference_type', REFERENCE_TYPES.MANUAL_RECEIPT),
  ];
  // The filter is told that no row is cancelled, so leaving out cancelled receipts is up to
  // readEffectiveRows. A change to that reader would affect which receipts count as money.
  return readEffectiveRows(database, { model: Receipt, tenantId, clauses })
    .filter((row) =>
      isAllocatableManualSettlement({
        direction: 'receipt',
        referenceType: row.reference_type,
        amount: row.amount,
        receiptKind: row.receipt_kind,
        isCancelled: false,
      }),
    )
    .map((row) => ({
      billNo: row.bill_no,
      sourceBillNo: normalizeReceiptSourceBillNo(row.bill_no),
      sourceKind: 'receipt',
      billDate: row.receipt_date,
      createdAt: row.created_at,
      amount: row.amount,
      receiptKind: row.receipt_kind,
    }));
}

function readPayments({ database, tenantId, shopId, partnerId }: PartnerInShop): UnusedSource[] {
  const clauses = [
    eq('shop_id', shopId),
    eq('supplier_id', partnerId),
    eq('reference_type', REFERENCE_TYPES.MANUAL_PAYMENT),
  ];
  // Works like the receipts, but payments have no receipt kind, and their source number has its
  // own normalisation.
  return readEffectiveRows(database, { model: Payment, tenantId, clauses })
    .filter((row) =>
      isAllocatableManualSettlement({
        direction: 'payment',
        referenceType: row.reference_type,
        amount: row.amount,
        isCancelled: false,
      }),
    )
    .map((row) => ({
      billNo: row.bill_no,
      sourceBillNo: normalizePaymentSourceBillNo(row.bill_no),
      sourceKind: 'payment',
      billDate: row.payment_date,
      createdAt: row.created_at,
      amount: row.amount,
    }));
}

function readExchangeCredits({ database, tenantId, shopId, partnerId }: PartnerInShop): UnusedSource[] {
  // Only an exchange with a negative net amount leaves the customer a credit: if he returns goods
  // for 80 and takes goods for 50, the net amount is -30.
  const clauses = [eq('shop_id', shopId), eq('customer_id', partnerId), lt('net_amount', 0)];
  // Several rows can carry the same bill number. Only the latest may count, or the same credit
  // would be offered more than once.
  const exchanges = dedupeLatestByBillNo(
    readEffectiveRows(database, { model: SalesExchange, tenantId, clauses }),
  );
  // The paid amount is part of the calculation, because it bears on how much of the negative net
  // amount is still available.
  const creditOf = (row: RowOf<SalesExchange>) =>
    getAllocatableSalesExchangeReturnCredit({
      netAmount: row.net_amount,
      paidAmount: row.paid_amount,
      isCancelled: false,
    });
  return toCredits(database, 'sales_orders', 'sales_exchange_return', exchanges, creditOf);
}

function readReturnCredits({ database, tenantId, shopId, partnerId }: PartnerInShop): UnusedSource[] {
  // There is no condition on the amount here; a return without credit is dropped later, in
  // toCredits.
  const clauses = [eq('shop_id', shopId), eq('supplier_id', partnerId)];
  const returns = dedupeLatestByBillNo(
    readEffectiveRows(database, { model: PurchaseReturn, tenantId, clauses }),
  );
  const creditOf = (row: RowOf<PurchaseReturn>) =>
    getAllocatablePurchaseReturnCredit({ totalAmount: row.total_amount, isCancelled: false });
  return toCredits(database, 'purchase_orders', 'purchase_return', returns, creditOf);
}

/** The credit of a return goes first to the document that its goods came with. */
function toCredits<Row extends RowOf<SalesExchange> | RowOf<PurchaseReturn>>(
  database: Database,
  originalTable: keyof typeof ORIGINAL_MODELS,
  sourceKind: SettlementAllocationSourceType,
  rows: readonly Row[],
  creditOf: (row: Row) => number,
): UnusedSource[] {
  // Rows without a positive credit go first, so that no original documents are looked up for them.
  const credits = rows.map((row) => ({ row, amount: creditOf(row) })).filter(({ amount }) => amount > 0);
  // The tenant id is taken from the first row. This holds because the callers read their rows for
  // a single tenant.
  const [first] = credits;
  if (!first) return [];
  const originals = loadOriginalOrderBillNoMap(
    database,
    originalTable,
    first.row.tenant_id,
    credits.map(({ row }) => row.original_order_id),
  );
  // A return with no original, or whose original isn't found, still counts as credit; it just has
  // no preferred document.
  return credits.map(({ row, amount }) => ({
    billNo: row.bill_no,
    sourceBillNo: row.bill_no,
    sourceKind,
    preferredOrderBillNo: originals.get(row.original_order_id ?? ''),
    billDate: row.bill_date,
    createdAt: row.created_at,
    amount,
  }));
}

/**
 * The original of an exchange is a sales order, that of a purchase return a purchase order. The
 * keys also limit which table names callers can pass.
 */
const ORIGINAL_MODELS = { sales_orders: SalesOrder, purchase_orders: PurchaseOrder } as const;

/** The bill number of each version's document, by the version's row id. */
export function loadOriginalOrderBillNoMap(
  database: Database,
  table: keyof typeof ORIGINAL_MODELS,
  tenantId: string,
  ids: readonly (string | null)[],
): Map<string, string> {
  const model = ORIGINAL_MODELS[table];
  // Only deleted rows are left out. A version that has since been replaced is still found, which
  // matters because a return points to the row that was current when it was made.
  const rows = fetchByTenantAndFieldChunks<SalesOrder | PurchaseOrder>(database, model, tenantId, 'id', ids, [
    eq('is_deleted', false),
  ]);
  return new Map(rows.map((row) => [row.id, row.bill_no]));
}
