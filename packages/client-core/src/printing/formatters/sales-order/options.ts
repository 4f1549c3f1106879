import type { TradePrintItem } from '../../line-items/index.ts';
import type { DocumentPrintOptions, TicketDraft } from '../context.ts';

export interface SalesOrderPrintItem extends TradePrintItem {
  readonly productBusinessId?: string | undefined;
  /** The customer had bought the product here before. */
  readonly isRepurchase?: boolean | undefined;
  readonly barcode?: string | undefined;
}

/** Amounts in yuan. A balance is what the customer owes; negative when the shop holds the customer's money. */
export interface SalesOrderPrintOptions extends DocumentPrintOptions {
  readonly documentKind?: 'preorder' | undefined;
  readonly items: readonly SalesOrderPrintItem[];
  readonly subtotal: number;
  /** The discount, with what points paid for. */
  readonly discount: number;
  readonly pointsDiscountAmount?: number | undefined;
  readonly pointsUsed?: number | undefined;
  readonly total: number;
  readonly paidAmount: number;
  readonly changeDue?: number | undefined;
  /** The amount that this sale leaves unpaid. */
  readonly debtAmount?: number | undefined;
  readonly paymentMethod?: string | undefined;
  readonly showStoredValue?: boolean | undefined;
  readonly legacySignedDebt?: boolean | undefined;
  readonly storedValueAfter?: number | undefined;
  readonly pointsEarned?: number | undefined;
  readonly pointsAfter?: number | undefined;
  readonly previousDebt?: number | undefined;
  readonly totalDebt?: number | undefined;
}

export type SalesOrderDraft = TicketDraft<SalesOrderPrintOptions>;
