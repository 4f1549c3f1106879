import { describeOrderListPaidLabel } from '@marwinto/shared/finance';
import { addQuantities, isFiniteNumber, safeAdd, safeSubtract, toCents } from '@marwinto/shared/money';
import { formatDocumentQuantityTotal } from '@marwinto/shared/units';
import { formatPaymentMethodLabel } from '@marwinto/shared/vocabulary';
import { type Addend, Delta, Money, quantityText } from '../controls/index.ts';
import type { DocumentDetail } from './read-document-detail.ts';

/** More receipts than these are shown as one sum, because the lines above need the room. */
const MOST_RECEIPTS = 3;

/** The sums from the goods of a document to what is still open, as on paper. */
export function sumsOf(detail: DocumentDetail, arePointsVisible: boolean): readonly Addend[] {
  return [...goodsOf(detail), ...moneyOf(detail), ...(arePointsVisible ? pointsOf(detail) : [])];
}

export function quantityTextOf({ lines }: DocumentDetail): string {
  const quantity = addQuantities(...lines.map((line) => line.quantity));
  return quantityText(formatDocumentQuantityTotal(lines, quantity) ?? quantity);
}

function goodsOf(detail: DocumentDetail): readonly Addend[] {
  const { lines, amount, difference, paymentMethod } = detail;
  if (lines.length === 0) return [sum(formatPaymentMethodLabel(paymentMethod), amount)];
  const quantity = quantityTextOf(detail);
  const amounts = lines.map((line) => line.amount).filter(isFiniteNumber);
  if (amounts.length < lines.length) {
    const counted = difference !== undefined && { quantity, value: <Delta inList value={difference} /> };
    return [{ label: '合计', value: quantity, ...counted }];
  }
  const total = safeAdd(...amounts);
  const isExchange = lines.some((line) => line.quantity < 0);
  return [
    { ...sum('合计', total), ...(!isExchange && { quantity }) },
    ...deduction('优惠', amount === null ? 0 : safeSubtract(total, amount)),
  ];
}

function moneyOf(detail: DocumentDetail): readonly Addend[] {
  const { paid = 0, returnCredit = 0 } = detail;
  return [...paymentsOf(detail, safeSubtract(paid, returnCredit)), ...deduction('退货抵扣', returnCredit)];
}

function paymentsOf(
  { linkedReceipts = [], direction, paymentMethod }: DocumentDetail,
  paid: number,
): readonly Addend[] {
  const receipts = linkedReceipts.filter(({ isAlreadyVoided }) => !isAlreadyVoided);
  const received = safeAdd(...receipts.map(({ allocatedToOrderAmount }) => allocatedToOrderAmount));
  if (receipts.length === 0 || receipts.length > MOST_RECEIPTS || toCents(received) > toCents(paid)) {
    const documentType = direction === 'payment' ? 'purchase' : 'sales';
    const paidLabel = describeOrderListPaidLabel({ documentType, paymentMethod });
    return deduction(paid < 0 ? '已退' : paidLabel, paid);
  }
  return [
    ...deduction('开单时已收', safeSubtract(paid, received)),
    ...receipts.flatMap(({ receiptBillNo, allocatedToOrderAmount }) =>
      deduction(`收款单 ${receiptBillNo}`, allocatedToOrderAmount),
    ),
  ];
}

function pointsOf({ points }: DocumentDetail): readonly Addend[] {
  const { pointsRefunded = 0, pointsClawedBack = 0, pointsEarned = 0 } = points ?? {};
  return [
    { label: '返还抵扣', value: pointsRefunded },
    { label: '扣回赠送', value: -pointsClawedBack },
    { label: '换购获赠', value: pointsEarned },
  ]
    .filter(({ value }) => value !== 0)
    .map(({ label, value }) => ({ label, value: `${quantityText(value)} 分` }));
}

const sum = (label: string, amount: number | null): Addend => ({
  label,
  value: <Money sign={false} amount={amount} />,
});

function deduction(label: string, amount: number): readonly Addend[] {
  return toCents(amount) === 0 ? [] : [sum(label, safeSubtract(0, amount))];
}
