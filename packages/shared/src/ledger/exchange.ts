/*
 * Compiles an exchange, or its cancellation, into the rows to be stored, without storing them.
 * Compiling prices the lines, derives the net amount from them, checks the settlement and then
 * builds stock, money, points and credit rows. The net amount steers the rest: its sign tells
 * payment from refund, and the payment method decides whether it's booked as receivable flows with
 * a receipt or as one stored-value flow. A cancellation works from stored details and amounts and
 * uses the same row builders with the `cancel` action.
 */
import { DEFAULT_PAYMENT_METHOD } from '../finance/checkout-methods.ts';
import { assertStoredValueSufficient } from '../finance/customer-assets.ts';
import { cancelAwareRefType, type FlowAction, resolveArFlowType, withCancel } from '../finance/money-flow.ts';
import { buildExpectedExchangePointsFlows } from '../finance/points-returns.ts';
import { centsToYuan, safeAdd, safeSubtract, toCents } from '../money/amount.ts';
import { addQuantities } from '../money/quantity.ts';
import { STORED_VALUE_METHOD } from '../retail/settlement.ts';
import {
  evaluateRetailReturnRefundMethod,
  type ReturnDebt,
  shouldEnforceRetailReturnRefundPolicy,
} from '../returns/return-refund.ts';
import { REFERENCE_TYPES, STOCK_MOVEMENT_TYPES } from '../vocabulary/codes.ts';
import { assertCounterSettlement, type CounterSettlement } from './counter-settlement.ts';
import { buildDetailRows, type LedgerLineItem } from './detail-rows.ts';
import {
  allocationRows,
  arFlow,
  assetFlow,
  cancellationEvent,
  type DocumentAllocation,
  type DocumentCancellation,
  type LedgerEvent,
  type MovedLine,
  receiptRow,
  stockRows,
} from './event-rows.ts';
import type { CompiledLedger, LedgerAssetFlowRow, LedgerDetailRow } from './rows.ts';

/** Amounts are signed from the shop's side: positive when the customer pays, negative when the shop refunds. */
export interface ExchangeLedgerInput extends LedgerEvent, CounterSettlement, ReturnDebt {
  readonly customerName: string;
  readonly paidAmount: number;
  readonly discountAmount: number;
  readonly remark?: string | undefined;
  /** The lines that the customer brings back. */
  readonly returnItems: readonly LedgerLineItem[];
  /** The lines that the customer takes away. */
  readonly outItems: readonly LedgerLineItem[];
  /**
   * Brings the refund rules in even if stored value is switched off now; it's handed to them as
   * `retailEverEnabled`.
   */
  readonly storedValueEverEnabled: boolean;
  readonly originalOrderMethod?: string | null | undefined;
  /** Whether the original sale is known: without it, no redeemed or earned points are moved back. */
  readonly hasOriginalOrder: boolean;
  readonly pointsRefunded: number;
  readonly pointsClawback: number;
  readonly pointsEarned: number;
  /** The open documents that take what the shop owes and doesn't refund. */
  readonly returnCreditAllocations: readonly DocumentAllocation[];
}

export interface ExchangeLedgerTotals {
  readonly totalReturnAmount: number;
  readonly totalOutAmount: number;
  /**
   * The outgoing goods less the returned goods and the discount; negative when the shop owes the
   * customer.
   */
  readonly netAmount: number;
  readonly discountAmount: number;
  readonly paidAmount: number;
  /** The returned and the outgoing quantity added up. */
  readonly totalQuantity: number;
}

export interface CancelExchangeLedgerInput extends DocumentCancellation {
  readonly customerName: string;
  /**
   * Signed as in the exchange itself, like `paidAmount`; compiling the cancellation reverses both,
   * so a caller mustn't.
   */
  readonly netAmount: number;
  readonly paidAmount: number;
  readonly paymentMethod?: string | null | undefined;
  /**
   * The balance before the cancellation; it's checked when the exchange refunded to stored value.
   */
  readonly storedValueBalance: number;
  readonly receiptRemark?: string | undefined;
  readonly returnDetails: readonly MovedLine[];
  readonly outDetails: readonly MovedLine[];
  /** The documents that still hold return credit of the exchange. */
  readonly returnCreditDeallocations?: readonly DocumentAllocation[] | undefined;
}

type LedgerLists = Pick<
  CompiledLedger,
  'stockMovements' | 'receipts' | 'arFlows' | 'assetFlows' | 'allocations'
>;
type ExchangeLedger = LedgerLists &
  Pick<CompiledLedger<ExchangeLedgerTotals>, 'totals' | 'paymentMethod' | 'returnDetails' | 'outDetails'>;

const { SALES_EXCHANGE_IN, SALES_EXCHANGE_OUT } = REFERENCE_TYPES;
/**
 * Marks allocations as credit from an exchange's return; creation and cancellation have to use the
 * same value to belong together.
 */
const RETURN_CREDIT_SOURCE = 'sales_exchange_return';

/**
 * The order matters: totals are summed from the priced rows, and the settlement check needs the
 * net amount. It throws before stock, money or points rows are built, so a refused exchange yields
 * no partial ledger.
 */
export function compileExchangeLedger(input: ExchangeLedgerInput): ExchangeLedger {
  const returnDetails = buildDetailRows(input.returnItems);
  // Makes lines of one SKU share what the stock is worth: three single units from a stock of 3
  // worth 10 cost 3.33, 3.34 and 3.33, which adds up to 10. Returned goods go without it, as they
  // come back at the cost of their original line.
  const outDetails = buildDetailRows(input.outItems, { trackPreciseStock: true });
  const totals = exchangeTotals(input, returnDetails, outDetails);
  assertSettlement(input, totals.netAmount);

  const isStoredValue = input.paymentMethod === STORED_VALUE_METHOD;
  // The input has no net amount of its own, so the computed one is added for the money rows.
  const money = { ...input, netAmount: totals.netAmount, remark: input.remark ?? '' };
  return {
    totals,
    paymentMethod: input.paymentMethod || DEFAULT_PAYMENT_METHOD,
    returnDetails,
    outDetails,
    stockMovements: exchangeStockRows(input, 'create', returnDetails, outDetails),
    ...(isStoredValue ? NO_MONEY_ROWS : exchangeMoneyRows(input, 'create', money)),
    assetFlows: [
      ...(isStoredValue ? exchangeStoredValueFlows(input, totals.netAmount) : []),
      ...pointsFlows(input),
    ],
    allocations: allocationRows(input, 'create', input.returnCreditAllocations, RETURN_CREDIT_SOURCE),
  };
}

/** Stored value and points are never reversed here: their flows stop counting with the exchange that they name. */
export function compileCancelExchangeLedger(input: CancelExchangeLedgerInput): LedgerLists {
  const { netAmount } = input;
  // Has to be read from the stored payment method, so that the cancellation skips the same
  // receivable flows and receipt that the exchange skipped.
  const isStoredValue = input.paymentMethod === STORED_VALUE_METHOD;
  // The customer may have spent what the exchange refunded.
  if (isStoredValue && netAmount < 0) {
    // The net is negative here, so adding it takes the refund away again: a balance of 20 and a
    // net of -30 give -10, which is refused.
    assertStoredValueSufficient(safeAdd(input.storedValueBalance, netAmount));
  }

  const event = cancellationEvent(input);
  // An empty remark from the caller is kept; just a missing one is replaced.
  const remark = input.receiptRemark ?? `[作废红冲] 销售换货作废 (单号：${input.billNo})`;
  // Credit arises when the shop owes the customer, so with a net of zero or more the deallocations
  // are ignored. Comparing in cents keeps a remainder such as -0.001 from counting as a debt.
  const credits = toCents(netAmount) < 0 ? (input.returnCreditDeallocations ?? []) : [];
  return {
    stockMovements: exchangeStockRows(event, 'cancel', input.returnDetails, input.outDetails),
    ...(isStoredValue ? NO_MONEY_ROWS : exchangeMoneyRows(event, 'cancel', { ...input, remark })),
    assetFlows: [],
    allocations: allocationRows(event, 'cancel', credits, RETURN_CREDIT_SOURCE),
  };
}

function exchangeTotals(
  { discountAmount, paidAmount }: ExchangeLedgerInput,
  returned: readonly LedgerDetailRow[],
  out: readonly LedgerDetailRow[],
): ExchangeLedgerTotals {
  // An exchange may have lines on one side alone; the empty side adds up to 0.
  const totalReturnAmount = safeAdd(...returned.map(({ amount }) => amount));
  const totalOutAmount = safeAdd(...out.map(({ amount }) => amount));
  return {
    totalReturnAmount,
    totalOutAmount,
    netAmount: safeSubtract(totalOutAmount, safeAdd(totalReturnAmount, discountAmount)),
    discountAmount,
    paidAmount,
    totalQuantity: addQuantities(...[...returned, ...out].map(({ quantity }) => quantity)),
  };
}

/**
 * A net of zero or more is judged as a counter sale. A negative one is a refund, whose method has
 * to fit the original order as soon as the policy applies. Either way a breach throws the message
 * meant for the user.
 */
function assertSettlement(input: ExchangeLedgerInput, netAmount: number): void {
  if (netAmount >= 0) {
    assertCounterSettlement(input, netAmount, input.paidAmount);
    return;
  }
  const refund = { ...input, netAmount, retailEverEnabled: input.storedValueEverEnabled };
  if (!shouldEnforceRetailReturnRefundPolicy(refund)) return;
  const verdict = evaluateRetailReturnRefundMethod(refund);
  if (!verdict.ok) throw new Error(verdict.message);
}

function exchangeStockRows(
  event: LedgerEvent,
  action: FlowAction,
  returned: readonly MovedLine[],
  out: readonly MovedLine[],
) {
  const { SALE, SALE_RETURN } = STOCK_MOVEMENT_TYPES;
  // Cancelling swaps the movement types and leaves quantities unsigned: 2 returned units were
  // booked as a sale return of 2 and are cancelled as a sale of -2. The reference types still
  // follow the side of the exchange, in or out, so each cancelling row matches its original.
  const [back, away] = action === 'create' ? [SALE_RETURN, SALE] : [SALE, SALE_RETURN];
  return [
    ...stockRows(event, returned, back, cancelAwareRefType(SALES_EXCHANGE_IN, action)),
    ...stockRows(event, out, away, cancelAwareRefType(SALES_EXCHANGE_OUT, action)),
  ];
}

type MoneyRows = Pick<CompiledLedger, 'receipts' | 'arFlows'>;

/**
 * One object serves every stored-value ledger, and spreading it copies just the references, so
 * nobody may push into these arrays.
 */
const NO_MONEY_ROWS: MoneyRows = { receipts: [], arFlows: [] };

/**
 * `collected` and `refunded` follow the direction of the money in the row being booked, so
 * cancelling a payment uses the `refunded` text of `cancel`.
 */
const AR_REMARKS = {
  create: { prefix: '', net: '债权调整', collected: '补款冲销', refunded: '退差价冲销' },
  cancel: { prefix: '[作废红冲] ', net: '债权恢复', collected: '实收回退', refunded: '退款回退' },
} as const;

/** The whole difference goes on the customer's account, and what was settled of it comes off again. */
export function exchangeMoneyRows(
  event: LedgerEvent,
  action: FlowAction,
  exchange: {
    readonly customerName: string;
    readonly netAmount: number;
    readonly paidAmount: number;
    readonly paymentMethod?: string | null | undefined;
    readonly remark: string;
  },
): MoneyRows {
  const remarks = AR_REMARKS[action];
  // The flow type comes from the signed amount: zero and above is a receivable, below zero a
  // receipt. Amounts must therefore be reversed before they get here.
  const customerFlow = (amount: number, baseType: string, purpose: string) =>
    arFlow(event, {
      flowType: resolveArFlowType('customer', amount),
      amount,
      referenceType: cancelAwareRefType(baseType, action),
      remark: `${remarks.prefix}销售退换货 ${event.billNo} ${purpose}`,
    });

  // Booked even when it's 0, so an even exchange still leaves a receivable flow.
  const net = customerFlow(withCancel(exchange.netAmount, action), SALES_EXCHANGE_IN, remarks.net);
  // Rounding comes before the zero test and both bookings: 9.999 counts as 10.00 in receipt and
  // account alike, and an amount below half a cent leaves no receipt.
  const received = withCancel(centsToYuan(toCents(exchange.paidAmount)), action);
  if (received === 0) return { receipts: [], arFlows: [net] };

  const receipt = receiptRow(event, action, {
    customerName: exchange.customerName,
    amount: received,
    paymentMethod: exchange.paymentMethod,
    referenceType: cancelAwareRefType(SALES_EXCHANGE_OUT, action),
    remark: exchange.remark,
  });
  const purpose = received > 0 ? remarks.collected : remarks.refunded;
  // The opposite sign settles the account: a net of -100 with 30 refunded gives -100 + 30 = -70,
  // the credit still open. Cancelling books 100 and -30, which brings it back to 0.
  return { receipts: [receipt], arFlows: [net, customerFlow(-received, SALES_EXCHANGE_OUT, purpose)] };
}

/**
 * The whole net amount moves, not the paid one. The balance runs against the net: 186 due redeems
 * -186, and a net of -100 refunds 100. Zero leaves no flow.
 */
export function exchangeStoredValueFlows(event: LedgerEvent, netAmount: number): LedgerAssetFlowRow[] {
  if (netAmount === 0) return [];
  const isRefund = netAmount < 0;
  return [
    assetFlow(event, {
      assetType: 'stored_value',
      flowType: isRefund ? 'refund' : 'redeem',
      delta: -netAmount,
      referenceType: isRefund ? SALES_EXCHANGE_IN : SALES_EXCHANGE_OUT,
      remark: `销售退换货 ${event.billNo} ${isRefund ? '储值退款' : '储值抵扣'}`,
    }),
  ];
}

const POINTS_PURPOSES = {
  refund: '积分退回',
  clawback: '积分扣回',
  grant: '消费获赠积分',
} as const;

function pointsFlows(input: ExchangeLedgerInput): LedgerAssetFlowRow[] {
  const { hasOriginalOrder, pointsEarned } = input;
  // Without the original sale there's nothing to give back or claw back, so both count as 0.
  // Points earned by the outgoing goods don't depend on it and stay.
  const points = {
    pointsRefunded: hasOriginalOrder ? input.pointsRefunded : 0,
    pointsClawedBack: hasOriginalOrder ? input.pointsClawback : 0,
    pointsEarned,
  };
  // Each flow brings its type, delta and reference type, and the type picks the wording. Refunds
  // and clawbacks refer to the incoming side, grants to the outgoing one.
  return buildExpectedExchangePointsFlows(points).map((flow) =>
    assetFlow(input, {
      ...flow,
      remark: `销售退换货 ${input.billNo} ${POINTS_PURPOSES[flow.flowType]}`,
    }),
  );
}
