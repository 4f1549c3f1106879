import { safeSubtract } from '../money/amount.ts';
import { normalizeZero } from '../money/decimal.ts';
import { formatAmountCompact } from '../money/display.ts';
import {
  formatSalesSettlementMethod,
  STORED_VALUE_METHOD,
  STORED_VALUE_TOP_UP,
  shouldShowStoredValueSettlement,
  topUpReceiptLabel,
} from '../retail/settlement.ts';
import type { PartnerType } from '../vocabulary/codes.ts';
import { toFiniteNumber } from './arithmetic.ts';
import {
  resolveSignedArBalanceDisplay,
  SIGNED_AR_BALANCE_LABELS,
  type SignedArAmount,
} from './signed-balance.ts';

/** The words and amounts in which screens and tickets state how something was settled. */

type Method = string | null | undefined;
type ReceiptKind = string | null | undefined;

export interface PartnerBalanceDisplay {
  readonly kind: 'receivable' | 'stored_value' | 'payable' | 'prepaid' | 'settled';
  readonly signedAmount: number;
  readonly absAmount: number;
  readonly compactAmount: string;
  /** Present only when the shop holds a customer's money. */
  readonly storedValueLabel?: string;
}

export interface DocumentPrintPolicy {
  readonly showStoredValueSettlement: boolean;
  readonly allowStoredValueBalance: boolean;
  readonly allowPoints: boolean;
  readonly legacySignedDebtLabels: boolean;
}

export type SettlementRow =
  | { readonly kind: 'method'; readonly label: string; readonly value: string }
  | {
      readonly kind: 'stored_value_paid' | 'balance' | 'stored_value_delta';
      readonly label: string;
      readonly amount: number;
    };

export interface PaidLabels {
  readonly paidLabel: string;
  /** Stands before the amount once the document is stored. */
  readonly successPaidLabel: string;
}

export interface DesktopSaleTicketSettlement {
  readonly methodLine?: string;
  readonly totalLabel: string;
  readonly totalAmount: number;
  readonly paidLabel: string;
  readonly paidAmount: number;
}

export function usesStoredValue(method: Method): boolean {
  return method === STORED_VALUE_METHOD;
}

export function describePartnerBalanceDisplay(
  partnerType: PartnerType,
  balance: number,
  { scopeLabel }: { readonly scopeLabel?: string | null | undefined } = {},
): PartnerBalanceDisplay {
  const absAmount = Math.abs(balance);
  const compactAmount = formatAmountCompact(absAmount);
  const kind = partnerBalanceKind(partnerType, balance);
  return {
    kind,
    signedAmount: normalizeZero(balance),
    absAmount,
    compactAmount,
    ...(kind === 'stored_value' && { storedValueLabel: `${scopeLabel ?? ''}储值余额 ${compactAmount}` }),
  };
}

function partnerBalanceKind(partnerType: PartnerType, balance: number): PartnerBalanceDisplay['kind'] {
  const isCustomer = partnerType === 'customer';
  if (balance > 0) return isCustomer ? 'receivable' : 'payable';
  if (balance < 0) return isCustomer ? 'stored_value' : 'prepaid';
  return 'settled';
}

export function classifyReceiptKind(receiptKind: ReceiptKind): typeof STORED_VALUE_TOP_UP | 'standard' {
  return receiptKind === STORED_VALUE_TOP_UP ? STORED_VALUE_TOP_UP : 'standard';
}

export function formatReceiptKindLabel(receiptKind: ReceiptKind, amount = 0): string | undefined {
  return topUpReceiptLabel(receiptKind, amount);
}

/** A voided document keeps its labels but no longer shows what the customer had after it. */
export function resolveDocumentPrintPolicy(document: {
  readonly retailMode?: boolean | null | undefined;
  readonly paymentMethod?: Method;
  readonly receiptKind?: ReceiptKind;
  readonly hasPointsActivity?: boolean | undefined;
  readonly isVoided?: boolean | undefined;
}): DocumentPrintPolicy {
  const isStoredValue = usesStoredValue(document.paymentMethod);
  const isTopUp = document.receiptKind === STORED_VALUE_TOP_UP;
  const showStoredValueSettlement = shouldShowStoredValueSettlement(document);
  return {
    showStoredValueSettlement,
    allowStoredValueBalance: !document.isVoided && (isStoredValue || isTopUp),
    allowPoints: !document.isVoided && document.hasPointsActivity === true,
    legacySignedDebtLabels: !showStoredValueSettlement && !isTopUp,
  };
}

/** A sale's stored discount includes what its points paid for. */
export function splitSaleDiscountAmounts(
  discountAmount: number | string | null | undefined,
  pointsDiscountAmount: number | string | null | undefined,
): { readonly manualDiscount: number; readonly pointsDiscount: number } {
  const discount = Math.max(0, toFiniteNumber(discountAmount));
  const pointsDiscount = Math.max(0, toFiniteNumber(pointsDiscountAmount));
  return { manualDiscount: Math.max(0, safeSubtract(discount, pointsDiscount)), pointsDiscount };
}

/** `snapshotShowsBalance`: the ticket's debt block already states the payment and the balance. */
export function describeSalesOrderSettlementRows({
  paymentMethod,
  paidAmount,
  showStoredValue,
  snapshotShowsBalance,
  totalDebt,
}: {
  readonly paymentMethod?: Method;
  readonly paidAmount: number;
  readonly showStoredValue?: boolean | undefined;
  readonly snapshotShowsBalance?: boolean | undefined;
  readonly totalDebt?: SignedArAmount;
}): SettlementRow[] {
  const isStoredValue = usesStoredValue(paymentMethod);
  if (!paymentMethod || (showStoredValue !== true && !isStoredValue)) return [];

  const method = methodRow('支付方式', paymentMethod);
  if (snapshotShowsBalance === true) return [method];
  if (isStoredValue) return [method, { kind: 'stored_value_paid', label: '储值支付', amount: paidAmount }];
  if (totalDebt == null) return [method];
  const { label, displayAmount } = resolveSignedArBalanceDisplay(
    totalDebt,
    SIGNED_AR_BALANCE_LABELS.cumulative,
  );
  return [method, { kind: 'balance', label: `${label}:`, amount: displayAmount }];
}

/** `difference`: what the customer pays; negative when the shop refunds it. */
export function describeSalesExchangeSettlementRows({
  paymentMethod,
  showStoredValue,
  difference,
}: {
  readonly paymentMethod?: Method;
  readonly showStoredValue?: boolean | undefined;
  readonly difference: number;
}): SettlementRow[] {
  const isStoredValue = usesStoredValue(paymentMethod);
  if (!paymentMethod || (showStoredValue !== true && !isStoredValue)) return [];

  const method = methodRow('结算方式', paymentMethod);
  if (!isStoredValue || difference === 0) return [method];
  const label = difference > 0 ? '本次储值支付:' : '退款到储值:';
  return [method, { kind: 'stored_value_delta', label, amount: Math.abs(difference) }];
}

function methodRow(label: string, paymentMethod: string): SettlementRow {
  return { kind: 'method', label, value: formatSalesSettlementMethod(paymentMethod) };
}

export function describeDesktopSaleTicketSettlement({
  paymentMethod,
  total,
  paidAmount,
}: {
  readonly paymentMethod?: Method;
  readonly total: number;
  readonly paidAmount: number;
}): DesktopSaleTicketSettlement {
  const isStoredValue = usesStoredValue(paymentMethod);
  return {
    ...(isStoredValue && { methodLine: '支付方式 储值余额' }),
    totalLabel: '合计',
    totalAmount: total,
    paidLabel: isStoredValue ? '储值支付' : '随单实收',
    paidAmount,
  };
}

export function describeSalesCheckoutLabels({
  paymentMethod,
  defaultPaidLabel,
}: {
  readonly paymentMethod?: Method;
  readonly defaultPaidLabel: string;
}): PaidLabels {
  return usesStoredValue(paymentMethod)
    ? { paidLabel: '已结', successPaidLabel: '储值支付：' }
    : { paidLabel: defaultPaidLabel, successPaidLabel: '实付金额：' };
}

/** `paidAmount`: negative when the customer gets money back. */
export function describeSalesExchangePaidLabels({
  paymentMethod,
  paidAmount,
}: {
  readonly paymentMethod?: Method;
  readonly paidAmount: number;
}): PaidLabels {
  if (usesStoredValue(paymentMethod)) {
    const paidLabel = paidAmount < 0 ? '退款到余额' : '余额支付';
    return { paidLabel, successPaidLabel: `${paidLabel}：` };
  }
  const paidLabel = paidAmount < 0 ? '实退' : '实收';
  return { paidLabel, successPaidLabel: `${paidLabel}金额：` };
}

export function describeOrderListPaidLabel({
  documentType,
  paymentMethod,
}: {
  readonly documentType: string;
  readonly paymentMethod?: Method;
}): string {
  if (documentType !== 'sales') return '已付';
  return usesStoredValue(paymentMethod) ? '储值支付' : '已收';
}

export function describeOriginalSaleSummaryLabels(paymentMethod: Method): {
  readonly paidLabel: string;
  /** The label of the amount that was paid together with the sale. */
  readonly embeddedPaidLabel: string;
} {
  return usesStoredValue(paymentMethod)
    ? { paidLabel: '储值支付', embeddedPaidLabel: '储值支付' }
    : { paidLabel: '实收', embeddedPaidLabel: '随单实收' };
}
