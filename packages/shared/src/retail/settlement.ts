import { type Refusal, refuse } from '../errors/refusal.ts';
import { amountsEqual, toCents } from '../money/amount.ts';
import { mulDivDecimal } from '../money/decimal.ts';
import { toQuantityTicks } from '../money/quantity.ts';
import { centsToUnit } from '../money/sql-amounts.ts';
import {
  effectiveRetailMinimumSchemaVersion,
  effectiveRetailPointsEnabledFromSettings,
  type RetailPointsRules,
  retailPointsEverEnabledFromSettings,
  retailPointsRulesFromSettings,
  retailSettlementEnabledFromSettings,
} from '../tenant/retail-settings.ts';
import { isOneOf } from '../text/values.ts';
import { PAYMENT_METHOD_RULES, PAYMENT_METHODS, type PaymentMethod } from '../vocabulary/codes.ts';
import { formatPaymentMethodLabel } from '../vocabulary/labels.ts';

/** The method of a document that is paid from, or refunded to, the customer's stored value. */
export const STORED_VALUE_METHOD = 'balance';
/** The kind of a receipt that tops up stored value. */
export const STORED_VALUE_TOP_UP = 'stored_value_top_up';
/** Shown before a top-up is voided. */
export const TOP_UP_VOID_EFFECT = '作废后将撤销这笔充值，充进的储值会扣回。';

type Rules = typeof PAYMENT_METHOD_RULES;
export type RetailExternalTender = {
  [Method in PaymentMethod]: Rules[Method]['retailPlace'] extends number ? Method : never;
}[PaymentMethod];
export type V2SalesPaymentMethod = RetailExternalTender | typeof STORED_VALUE_METHOD;
export type SalesSettlementMethod = PaymentMethod | typeof STORED_VALUE_METHOD;

/** The tenders that bring money from outside. */
export const RETAIL_TOP_UP_PAYMENT_METHODS: readonly RetailExternalTender[] = Object.values(PAYMENT_METHODS)
  .filter(isAcceptedAtRetail)
  .sort((one, other) => PAYMENT_METHOD_RULES[one].retailPlace - PAYMENT_METHOD_RULES[other].retailPlace);
export const V2_SALES_PAYMENT_METHODS = [...RETAIL_TOP_UP_PAYMENT_METHODS, STORED_VALUE_METHOD] as const;
export const SALES_SETTLEMENT_METHODS = [...Object.values(PAYMENT_METHODS), STORED_VALUE_METHOD] as const;

/** "现金、微信或支付宝" */
export const RETAIL_TENDER_NAMES = nameMethods(RETAIL_TOP_UP_PAYMENT_METHODS);
/** "现金、微信、支付宝或储值" */
export const RETAIL_METHOD_NAMES = nameMethods(V2_SALES_PAYMENT_METHODS);
export const TOP_UP_NEEDS_TENDER = `充值需要${RETAIL_TENDER_NAMES}收款`;

type Method = string | null | undefined;

/** The money of one document by where it is booked, in yuan. */
export interface RetailSettlementAmounts {
  /** Taken in through an external tender; negative when paid out. */
  readonly externalAmount: number;
  readonly arDelta: number;
  readonly storedValueDelta: number;
}

export interface TenantRetailPolicySnapshot {
  readonly retailEnabled: boolean;
  readonly retailEverEnabled: boolean;
  readonly pointsEnabled: boolean;
  readonly pointsEverEnabled: boolean;
  readonly pointsRules: RetailPointsRules;
}

function isAcceptedAtRetail(method: PaymentMethod): method is RetailExternalTender {
  return PAYMENT_METHOD_RULES[method].retailPlace !== null;
}

export function isRetailExternalTender(method: unknown): method is RetailExternalTender {
  return isOneOf(RETAIL_TOP_UP_PAYMENT_METHODS, method);
}

export function isRetailTopUpPaymentMethod(value: unknown): value is RetailExternalTender {
  return isRetailExternalTender(value);
}

export function isV2SalesPaymentMethod(value: unknown): value is V2SalesPaymentMethod {
  return isOneOf(V2_SALES_PAYMENT_METHODS, value);
}

function nameMethods(accepted: readonly SalesSettlementMethod[]): string {
  const methods = SALES_SETTLEMENT_METHODS.filter((method) => accepted.includes(method));
  const names = methods.map(formatSalesSettlementMethod);
  // By hand, because an old computer needs a fifth of a second for `Intl.ListFormat`, at each start.
  return `${names.slice(0, -1).join('、')}或${names.at(-1)}`;
}

/** A sale's settlement says 储值 where lists of payment methods say 余额. */
export function formatSalesSettlementMethod(method: Method): string {
  return method === STORED_VALUE_METHOD ? '储值' : formatPaymentMethodLabel(method);
}

export function shouldShowStoredValueSettlement(document: {
  readonly type?: string | null | undefined;
  readonly retailMode?: boolean | null | undefined;
  readonly paymentMethod?: Method;
}): boolean {
  if (document.type === 'purchase') return false;
  return document.retailMode === true || document.paymentMethod === STORED_VALUE_METHOD;
}

/** Undefined for all other receipts, which have labels of their own. */
export function topUpReceiptLabel(receiptKind: string | null | undefined, amount = 0): string | undefined {
  if (receiptKind !== STORED_VALUE_TOP_UP) return undefined;
  return amount < 0 ? '充值作废' : '充值';
}

export function retailSettlementAmounts(
  amount: number,
  paid: number,
  method: Method,
): RetailSettlementAmounts {
  const total = moneyCents(amount);
  if (method === STORED_VALUE_METHOD) {
    return { externalAmount: 0, arDelta: 0, storedValueDelta: centsToUnit(-total) };
  }
  const external = moneyCents(paid);
  return {
    externalAmount: centsToUnit(external),
    arDelta: centsToUnit(total - external),
    storedValueDelta: 0,
  };
}

/** Throws what keeps a document from being settled at the counter. */
export function assertRetailSettlement(document: {
  readonly amount: number;
  readonly paid: number;
  readonly method?: Method;
  readonly walkIn: boolean;
  readonly storedValueBalance: number;
}): void {
  const { method, walkIn } = document;
  const amount = moneyCents(document.amount);
  const paid = moneyCents(document.paid);
  if (paid !== amount) throw new Error('零售单据须全额结清');

  if (amount !== 0 && !isOneOf(SALES_SETTLEMENT_METHODS, method)) throw new Error('请选择结算方式');
  const isRefused = !walkIn && amount > 0 && !isV2SalesPaymentMethod(method);
  if (isRefused) throw new Error(`请选择${RETAIL_METHOD_NAMES}`);
  if (method !== STORED_VALUE_METHOD) return;

  if (walkIn) throw new Error('储值仅限具名客户');
  if (amount > 0 && amount > moneyCents(document.storedValueBalance)) throw new Error('储值余额不足');
}

/**
 * The amount that a return may refund on a line now: the rounded share of everything returned so far, less what was
 * refunded before. However the returns are split, their refunds add up to the line's amount.
 */
export function refundableLineAmount(
  lineNet: number,
  quantity: number,
  cumulativeQty: number,
  previouslyRefunded: number,
): number {
  const total = quantityTicks(quantity);
  const returned = quantityTicks(cumulativeQty);
  if (total <= 0 || returned < 0 || returned > total) throw quantityOutOfRange();

  const net = moneyCents(lineNet);
  const prior = moneyCents(previouslyRefunded);
  if (net < 0 || prior < 0) throw new Error('退款金额无效');

  const share = mulDivDecimal(net, returned, total, 0);
  return centsToUnit(Math.max(0, share - prior));
}

function quantityTicks(quantity: number): number {
  const ticks = toQuantityTicks(quantity);
  if (!Number.isFinite(quantity) || !Number.isSafeInteger(ticks)) throw quantityOutOfRange();
  return ticks;
}

function quantityOutOfRange(): Error {
  return new Error('退货数量超出原单可退范围');
}

/** How a sale was paid, when it was paid in full: only then can a refund go back the same way. */
export function originalSaleRefundMethod(
  order:
    | { readonly finalAmount: number; readonly paidAmount: number; readonly paymentMethod?: Method }
    | null
    | undefined,
): SalesSettlementMethod | undefined {
  if (!order || !(order.finalAmount > 0)) return undefined;
  if (moneyCents(order.paidAmount) !== moneyCents(order.finalAmount)) return undefined;
  return isOneOf(SALES_SETTLEMENT_METHODS, order.paymentMethod) ? order.paymentMethod : undefined;
}

export interface SaleLineVersion {
  readonly id: string;
  readonly eventType: string;
  /** The line's identity through all its versions. */
  readonly lineBusinessId: string;
}

export interface OriginalSaleLineIndex<Row extends SaleLineVersion = SaleLineVersion> {
  /** The first version of each line. */
  readonly openings: readonly Row[];
  readonly openingIdByEventId: ReadonlyMap<string, string>;
}

export function indexOriginalSaleLines<Row extends SaleLineVersion>(
  history: readonly Row[],
): OriginalSaleLineIndex<Row> {
  const openings = history.filter(({ eventType }) => eventType === 'created');
  const openingIdByLine = new Map(openings.map(({ lineBusinessId, id }) => [lineBusinessId, id]));
  const openingIdByEventId = new Map<string, string>();
  for (const { id, lineBusinessId } of history) {
    const openingId = openingIdByLine.get(lineBusinessId);
    if (openingId !== undefined) openingIdByEventId.set(id, openingId);
  }
  return { openings, openingIdByEventId };
}

/** The accepted amount is rounded to the cent. */
export function evaluateRetailTopUpEligibility(topUp: {
  readonly retailEnabled: boolean;
  readonly walkIn: boolean;
  readonly paymentMethod?: Method;
  readonly amount: number | string;
}): { readonly ok: true; readonly amount: number } | Refusal {
  if (!topUp.retailEnabled) return refuse('当前未开启零售储值功能');
  if (topUp.walkIn) return refuse('储值仅限具名客户');
  if (!isRetailExternalTender(topUp.paymentMethod)) return refuse(TOP_UP_NEEDS_TENDER);

  const cents = toCents(Number(topUp.amount));
  if (!Number.isSafeInteger(cents) || cents <= 0) return refuse('充值金额必须大于 0');
  return { ok: true, amount: centsToUnit(cents) };
}

export function evaluateRetailTopUpCancelConsistency(topUp: {
  readonly originalReceiptKind?: string | null | undefined;
  readonly originalCustomerId?: string | null | undefined;
  readonly originalPaymentMethod?: Method;
  readonly originalAmount: number | string;
  readonly cancelCustomerId?: string | null | undefined;
  readonly cancelPaymentMethod?: Method;
  readonly cancelAmount: number | string;
}): { readonly ok: true } | Refusal {
  const consistent =
    topUp.originalReceiptKind === STORED_VALUE_TOP_UP &&
    topUp.cancelCustomerId === topUp.originalCustomerId &&
    topUp.cancelPaymentMethod === topUp.originalPaymentMethod &&
    amountsEqual(Number(topUp.cancelAmount), -Number(topUp.originalAmount));
  return consistent ? { ok: true } : refuse('充值作废须与原单一致');
}

export function resolveTenantRetailPolicySnapshot(settings: unknown): TenantRetailPolicySnapshot {
  return {
    retailEnabled: retailSettlementEnabledFromSettings(settings),
    retailEverEnabled: effectiveRetailMinimumSchemaVersion(settings) > 0,
    pointsEnabled: effectiveRetailPointsEnabledFromSettings(settings),
    pointsEverEnabled: retailPointsEverEnabledFromSettings(settings),
    pointsRules: retailPointsRulesFromSettings(settings),
  };
}

/** Refuses amounts too large to be counted in exact cents. */
function moneyCents(yuan: number): number {
  const cents = toCents(yuan);
  if (!Number.isSafeInteger(cents)) throw new Error('金额无效');
  return cents;
}
