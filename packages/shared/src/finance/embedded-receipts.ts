/*
 * Traces a receipt back to the sale or exchange that it was written with, and states what that
 * document left unpaid when it was made. A caller first gets the table from the amount and
 * reference type, then passes that table with the receipt and the document's header history. The
 * result names the document in any case; the opening figures and the debt request are added
 * together or not at all.
 */
import { type DateValue, toDate } from '../calendar/business-day.ts';
import { isCancellationReferenceType } from '../documents/cancellation.ts';
import { getOrderUnpaid } from '../documents/totals.ts';
import type { DocumentDebtRequest } from '../finance/customer-debt.ts';
import { embeddedFinancialSourceTable } from '../finance/embedded-sources.ts';
import { toDebtSnapshotNumber } from '../finance/partner-period.ts';

/** A document that is settled when it is made carries its own receipt. */
export type EmbeddedReceiptTable = 'sales_orders' | 'sales_exchanges';

export interface EmbeddedReceiptSource {
  readonly documentType: 'sales_order' | 'sales_exchange';
  readonly billNo: string;
  /** The document as it was made. */
  readonly opening?: {
    readonly billDate: string;
    readonly amount: number;
    /** Positive: still owed by the customer. */
    readonly balance: number;
  };
}

export interface EmbeddedReceiptOpening {
  readonly source: EmbeddedReceiptSource;
  /**
   * Present exactly when the source has an opening, since both come from the same first version.
   */
  readonly debtRequest?: DocumentDebtRequest;
}

export interface EmbeddedReceiptHeaderVersion {
  readonly eventType?: string | null | undefined;
  readonly isDeleted?: boolean | null | undefined;
  readonly shopId?: string | null | undefined;
  readonly customerId?: string | null | undefined;
  readonly finalAmount?: number | string | null | undefined;
  readonly netAmount?: number | string | null | undefined;
  readonly paidAmount?: number | string | null | undefined;
  readonly billDate?: DateValue;
  readonly createdAt?: DateValue;
}

export function embeddedReceiptSourceTable(
  amount: number,
  referenceType?: string | null,
): EmbeddedReceiptTable | undefined {
  // A zero receipt moved no money, and a cancellation's row reverses a receipt instead of settling
  // a new document.
  if (amount === 0 || isCancellationReferenceType(referenceType)) return undefined;
  const table = embeddedFinancialSourceTable('receipts', referenceType);
  // An exchange may pay out, a sale only takes in.
  if (table === 'sales_exchanges' || (table === 'sales_orders' && amount > 0)) return table;
  return undefined;
}

/** `history` holds every version of the document's header, the first one first. */
export function buildEmbeddedReceiptOpening(
  table: EmbeddedReceiptTable,
  {
    referenceNo,
    customerId,
    shopId,
  }: {
    /**
     * The three receipt fields may be null, but without a number and a customer no history is
     * searched.
     */
    readonly referenceNo?: string | null | undefined;
    readonly customerId?: string | null | undefined;
    readonly shopId?: string | null | undefined;
  },
  history: readonly EmbeddedReceiptHeaderVersion[],
): EmbeddedReceiptOpening {
  const isSale = table === 'sales_orders';
  // A missing number becomes an empty string, so the returned source still has a text in billNo.
  const billNo = referenceNo ?? '';
  const source = { documentType: isSale ? 'sales_order' : 'sales_exchange', billNo } as const;
  if (!billNo || !customerId) return { source };

  // The search takes the earliest match, so the history must be in order, oldest first. Shop and
  // customer are compared strictly: null and undefined don't match each other.
  const first = history.find(
    (version) =>
      version.eventType === 'created' &&
      !version.isDeleted &&
      version.shopId === shopId &&
      version.customerId === customerId,
  );
  const billDate = toDate(first?.billDate);
  // A version without a usable bill date counts as no version, because the opening can't be dated.
  if (!first || !billDate) return { source };

  // A sale's total is its final amount, an exchange's its net amount, which may be negative. For a
  // sale of 100 with 30 paid the balance is 70; for an exchange of -50 with -20 paid it is -30.
  const amount = toDebtSnapshotNumber(isSale ? first.finalAmount : first.netAmount);
  const paidAmount = toDebtSnapshotNumber(first.paidAmount);
  const balance = getOrderUnpaid({ finalAmount: amount, paidAmount });
  // The creation time is preferred as the cutoff because it can lie later than the bill date; the
  // bill date, known to exist here, stands in when it is missing.
  const fallbackCutoff = toDate(first.createdAt) ?? billDate;
  return {
    source: { ...source, opening: { billDate: billDate.toISOString(), amount, balance } },
    debtRequest: isSale
      ? { kind: 'sales_order', billNo, fallbackCutoff, openingArDelta: balance }
      : { kind: 'sales_exchange', billNo, fallbackCutoff, netAmount: amount, paidAmount },
  };
}
