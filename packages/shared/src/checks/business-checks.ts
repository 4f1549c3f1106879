/*
 * Each guard throws a BusinessValidationError with a Chinese message when its rule is broken and
 * returns nothing otherwise. They share no state and don't call one another, so the caller chooses
 * the order, and the first guard to throw decides which message comes out.
 */
import { BusinessValidationError } from '../errors/business-validation.ts';
import { amountsEqual } from '../money/amount.ts';

export function validateItemsNotEmpty(items: readonly unknown[] | null | undefined): void {
  if (!items?.length) throw new BusinessValidationError('明细列表不能为空');
}

export function validateDiscount(discount: number, totalAmount: number): void {
  if (discount < 0) throw new BusinessValidationError('优惠金额不能为负数');
  // Equality passes: a discount of 20 on a total of 20 is accepted and leaves 0 to pay.
  if (discount > totalAmount) throw new BusinessValidationError('优惠金额不能大于应收金额');
}

export function validatePayment(
  paidAmount: number,
  finalAmount: number,
  allowOverpay = false,
  { overpayMessage = '付款金额不能大于应付金额' }: { readonly overpayMessage?: string | undefined } = {},
): void {
  if (paidAmount < 0) throw new BusinessValidationError('付款金额不能为负数');
  // allowOverpay lifts only this upper bound; a negative payment has already been refused above.
  if (!allowOverpay && paidAmount > finalAmount) throw new BusinessValidationError(overpayMessage);
}

export function assertDocumentTotalMatchesLineSum({
  headerTotal,
  lineTotal,
  message = '表头金额与明细合计不一致',
}: {
  readonly headerTotal: number;
  readonly lineTotal: number;
  readonly message?: string | undefined;
}): void {
  if (!amountsEqual(headerTotal, lineTotal)) throw new BusinessValidationError(message);
}

export function validateSupplierSelected(supplierId: string | null | undefined): void {
  if (!supplierId) throw new BusinessValidationError('请选择供应商');
}

export function validateCustomerSelected(customerId: string | null | undefined): void {
  if (!customerId) throw new BusinessValidationError('请选择客户');
}
