/*
 * Runs the checkout of a preorder under the caller's key and joins the server's result with the
 * input into one sale. When that fails, the error's disposition decides whether the attempt is
 * given up or stays pending. The error reaches the caller in both cases.
 */
import { toDate } from '@marwinto/shared/calendar';
import {
  resolveUnknownV2ErrorDisposition,
  type V2EndpointInput,
  type V2EndpointOutput,
} from '@marwinto/shared/server-api';

export type PreorderCheckoutInput = V2EndpointInput<'preorder.checkout'>;
export type PreorderCheckoutResult = V2EndpointOutput<'preorder.checkout'>;

/** The sale that the server made of a preorder. */
export interface AcceptedPreorderSale {
  readonly id: string;
  readonly billNo: string;
  readonly customerId: string;
  readonly customerName: string;
  readonly billDate: Date;
  readonly createdAt: Date;
  readonly remark?: string;
  readonly totalAmount: number;
  readonly paidAmount: number;
  readonly finalAmount: number;
  readonly paymentMethod: string;
  readonly discountAmount: number;
  readonly pointsUsed: number;
  /**
   * Present only if the snapshot holds a number; a 0 is kept.
   */
  readonly pointsDiscountAmount?: number;
  readonly pointsEarned: number;
  readonly printSnapshot: PreorderCheckoutResult['printSnapshot'];
}

export interface PreorderCheckoutParams {
  readonly input: PreorderCheckoutInput;
  readonly idempotencyKey: string;
  readonly checkout: (
    input: PreorderCheckoutInput,
    options: { readonly idempotencyKey: string },
  ) => Promise<PreorderCheckoutResult>;
  /** Called when the server has refused for good: the next try is another attempt and needs another key. */
  readonly onRejected?: () => void;
}

export async function confirmPreorderV2Checkout({
  input,
  idempotencyKey,
  checkout,
  onRejected,
}: PreorderCheckoutParams): Promise<AcceptedPreorderSale> {
  try {
    // The conversion sits inside the try as well, so an answer that cannot be read goes through
    // the same decision as a failed request.
    return toAcceptedPreorderSale(await checkout(input, { idempotencyKey }), input);
  } catch (error) {
    // Under 'keep_pending' the sale may have been made, so the callback stays silent and the
    // caller can repeat with the same key. Dropping the key here could book the sale twice.
    if (resolveUnknownV2ErrorDisposition(error) !== 'keep_pending') onRejected?.();
    throw error;
  }
}

/**
 * Amounts and points come from the result, not from what the input asked for. The input only
 * supplies the customer, the remark and a payment method for when the snapshot has an empty one.
 * An empty remark is left out entirely.
 */
export function toAcceptedPreorderSale(
  result: PreorderCheckoutResult,
  input: Pick<PreorderCheckoutInput, 'customerId' | 'paymentMethod' | 'remark'>,
): AcceptedPreorderSale {
  const { printSnapshot } = result;
  // The sale is booked, so an unreadable time must not make it look failed.
  const billDate = toDate(printSnapshot.billDate) ?? new Date();
  const { pointsDiscountAmount } = printSnapshot;
  return {
    id: result.saleId,
    billNo: result.billNo,
    customerId: input.customerId,
    customerName: printSnapshot.customerName,
    billDate,
    createdAt: billDate,
    ...(input.remark && { remark: input.remark }),
    totalAmount: result.totalAmount,
    paidAmount: result.paidAmount,
    finalAmount: result.finalAmount,
    paymentMethod: printSnapshot.paymentMethod || input.paymentMethod,
    discountAmount: result.discount,
    pointsUsed: result.pointsRedeemed,
    ...(typeof pointsDiscountAmount === 'number' && { pointsDiscountAmount }),
    pointsEarned: result.pointsEarned,
    printSnapshot,
  };
}
