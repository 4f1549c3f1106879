import { type LineItem, safeSubtract, sumLineAmounts } from '../money/amount.ts';
import { addQuantities } from '../money/quantity.ts';
import { type CancellableDocument, isDocumentTerminalCancelled } from './cancellation.ts';

/** A line as far as totals read it. A stored line amount doesn't count: it is computed again. */
export interface TotalsLine extends LineItem {
  readonly unitPrice: number;
  readonly quantity: number;
}

export interface DocumentTotals {
  readonly totalQuantity: number;
  readonly totalAmount: number;
  readonly discountAmount: number;
  /** Negative when the discount exceeds the total. */
  readonly finalAmount: number;
  readonly paidAmount: number;
}

export interface SettledAmounts {
  readonly finalAmount: number;
  readonly paidAmount: number;
}

export interface SettlementPreview extends SettledAmounts {
  readonly difference: number;
}

type MaybeAmount = number | null | undefined;

export function calculateOrderTotals({
  items,
  discountAmount = 0,
  paidAmount = 0,
}: {
  readonly items: readonly TotalsLine[];
  readonly discountAmount?: number | undefined;
  readonly paidAmount?: number | undefined;
}): DocumentTotals {
  const totalAmount = sumLineAmounts(items);
  return {
    totalQuantity: addQuantities(...items.map(({ quantity }) => quantity)),
    totalAmount,
    discountAmount,
    finalAmount: safeSubtract(totalAmount, discountAmount),
    paidAmount,
  };
}

/** A purchase may fix its final amount by hand: it then stands as given. */
export function calculatePurchaseTotals(
  items: readonly TotalsLine[],
  discountAmount?: MaybeAmount,
  finalAmount?: MaybeAmount,
  paidAmount?: MaybeAmount,
): DocumentTotals {
  const totals = calculateOrderTotals({
    items,
    discountAmount: discountAmount ?? 0,
    paidAmount: paidAmount ?? 0,
  });
  return { ...totals, finalAmount: finalAmount ?? totals.finalAmount };
}

/** Negative when overpaid. */
export function getOrderUnpaid({ finalAmount, paidAmount }: SettledAmounts): number {
  return safeSubtract(finalAmount, paidAmount);
}

export function hasUnsettledBalance(document: CancellableDocument & SettledAmounts): boolean {
  return !isDocumentTerminalCancelled(document) && getOrderUnpaid(document) > 0;
}

/** Proposes to pay in full for as long as no payment was entered. */
export function previewOrderSettlement(
  grossAmount: number,
  discountAmount: number,
  enteredPayment?: MaybeAmount,
): SettlementPreview {
  const finalAmount = Math.max(0, safeSubtract(grossAmount, discountAmount));
  const paidAmount = enteredPayment ?? finalAmount;
  return { finalAmount, paidAmount, difference: getOrderUnpaid({ finalAmount, paidAmount }) };
}

interface Dated {
  readonly billDate?: Date | null | undefined;
}

/** What a purchase order's command holds besides the fields of its header. */
interface PurchaseOrderExtras {
  readonly items?: unknown;
  readonly paymentMethod?: unknown;
  readonly isLinkedToOrder?: unknown;
  readonly purchasePricingConfig?: unknown;
}

interface DocumentVersionFields {
  readonly billDate: Date;
  readonly status: OrderPaymentStatus;
  readonly sequence: number | undefined;
  readonly eventType: 'created' | 'modified';
}

export function preparePurchaseOrderEventData<Params extends Dated & PurchaseOrderExtras>(
  params: Params,
  totals: DocumentTotals,
  isUpdate = false,
  now = new Date(),
): Omit<Params, keyof PurchaseOrderExtras> & DocumentTotals & DocumentVersionFields {
  const { items, paymentMethod, isLinkedToOrder, purchasePricingConfig, ...header } = params;
  return {
    ...header,
    ...totals,
    billDate: params.billDate ?? now,
    status: resolveOrderPaymentStatus(totals.finalAmount, totals.paidAmount),
    // The next number is known only where the version is written.
    sequence: isUpdate ? undefined : 1,
    eventType: isUpdate ? 'modified' : 'created',
  };
}

/** A return keeps the money fields that its command computed. */
export function preparePurchaseReturnEventData<Params extends Dated & Pick<PurchaseOrderExtras, 'items'>>(
  params: Params,
  { totalQuantity }: Pick<DocumentTotals, 'totalQuantity'>,
  now = new Date(),
): Omit<Params, 'items'> & Pick<DocumentTotals, 'totalQuantity'> & DocumentVersionFields {
  const { items, ...header } = params;
  return {
    ...header,
    billDate: params.billDate ?? now,
    totalQuantity,
    status: 'confirmed',
    sequence: 1,
    eventType: 'created',
  };
}

/** How far a document is paid: not at all, in part, or with nothing left to pay. */
export type OrderPaymentStatus = 'confirmed' | 'partial' | 'completed';

export function resolveOrderPaymentStatus(finalAmount: number, paidAmount: number): OrderPaymentStatus {
  if (safeSubtract(finalAmount, paidAmount) <= 0) return 'completed';
  return paidAmount > 0 ? 'partial' : 'confirmed';
}
