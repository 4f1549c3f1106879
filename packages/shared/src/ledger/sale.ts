import { calculateOrderTotals, type DocumentTotals, resolveOrderPaymentStatus } from '../documents/totals.ts';
import { cancelAwareRefType, type FlowAction, MoneyDirection } from '../finance/money-flow.ts';
import {
  buildExpectedSalePointsFlows,
  calculateSalePointsPlan,
  type SalePointsPlan,
} from '../finance/points-earning.ts';
import { retailSettlementAmounts, STORED_VALUE_METHOD } from '../retail/settlement.ts';
import type { RetailPointsRules } from '../tenant/retail-settings.ts';
import { REFERENCE_TYPES, STOCK_MOVEMENT_TYPES } from '../vocabulary/codes.ts';
import { assertCounterSettlement, type CounterSettlement } from './counter-settlement.ts';
import { buildDetailRows, type LedgerLineItem } from './detail-rows.ts';
import {
  arFlow,
  assetFlow,
  cancellationEvent,
  type DocumentCancellation,
  type LedgerEvent,
  type MovedLine,
  receiptRow,
  stockRows,
} from './event-rows.ts';
import type { CompiledLedger, LedgerAssetFlowRow } from './rows.ts';

export interface SaleLedgerInput extends LedgerEvent, CounterSettlement {
  readonly customerName: string;
  readonly paymentMethod: string;
  readonly paidAmount?: number | undefined;
  /** The manual discount on the whole sale. */
  readonly discountAmount?: number | undefined;
  readonly remark?: string | undefined;
  readonly items: readonly LedgerLineItem[];
  /** Retail settlement and points are both on. */
  readonly effectivePointsEnabled: boolean;
  readonly pointsSettings: RetailPointsRules;
  readonly availablePointsBefore: number;
  readonly requestedPointsUsed?: number | undefined;
  readonly requestedPointsDiscount?: number | undefined;
  readonly pointsRemark?: string | undefined;
}

export interface SaleLedgerTotals extends DocumentTotals {
  readonly pointsUsed: number;
  /** The part of `discountAmount` that was bought with points. */
  readonly pointsDiscountAmount: number;
  readonly pointsEarned: number;
}

export interface CancelSaleLedgerInput extends DocumentCancellation {
  readonly customerName: string;
  readonly finalAmount: number;
  /** What was paid with the sale itself; money that came later has receipts of its own. */
  readonly embeddedPaidAmount: number;
  /** The business time of what is taken back; that of the cancellation when absent. */
  readonly moneyDate?: Date | undefined;
  readonly paymentMethod?: string | null | undefined;
  readonly details: readonly MovedLine[];
}

type MoneyRows = Pick<CompiledLedger, 'receipts' | 'arFlows' | 'assetFlows'>;
type CancelledSaleLedger = MoneyRows & Pick<CompiledLedger, 'stockMovements'>;
type SaleLedger = CancelledSaleLedger &
  Pick<CompiledLedger<SaleLedgerTotals>, 'totals' | 'status' | 'details'>;

/** The reference type of a sale's stock rows; its money rows have `sales`. */
const SALE_STOCK_REFERENCE = 'sale';

export function compileSaleLedger(input: SaleLedgerInput): SaleLedger {
  const details = buildDetailRows(input.items, { trackPreciseStock: true });
  const gross = calculateOrderTotals({ items: details, paidAmount: input.paidAmount });
  const points = planPoints(input, gross.totalAmount);
  const { finalAmount } = points;
  const { paidAmount } = gross;
  assertCounterSettlement(input, finalAmount, paidAmount);

  const money = compileSaleMoneyRows(input, {
    action: 'create',
    customerName: input.customerName,
    finalAmount,
    paidAmount,
    paymentMethod: input.paymentMethod,
    remark: input.remark ?? '',
  });
  return {
    totals: {
      ...gross,
      discountAmount: points.totalDiscountAmount,
      finalAmount,
      pointsUsed: points.pointsUsed,
      pointsDiscountAmount: points.pointsDiscountAmount,
      pointsEarned: points.pointsEarned,
    },
    status: resolveOrderPaymentStatus(finalAmount, paidAmount),
    details,
    stockMovements: stockRows(input, details, STOCK_MOVEMENT_TYPES.SALE, SALE_STOCK_REFERENCE),
    receipts: money.receipts,
    arFlows: money.arFlows,
    assetFlows: [...money.assetFlows, ...pointsFlows(input, points)],
  };
}

/** Points and stored value are never reversed here: their flows stop counting with the sale that they name. */
export function compileCancelSaleLedger(input: CancelSaleLedgerInput): CancelledSaleLedger {
  const event = cancellationEvent(input);
  const moneyEvent = { ...event, billDate: input.moneyDate ?? event.billDate, operatedAt: event.billDate };
  const { SALE_RETURN } = STOCK_MOVEMENT_TYPES;
  return {
    stockMovements: stockRows(event, input.details, SALE_RETURN, REFERENCE_TYPES.SALES_CANCELLATION),
    ...compileSaleMoneyRows(moneyEvent, {
      action: 'cancel',
      customerName: input.customerName,
      finalAmount: input.finalAmount,
      paidAmount: input.embeddedPaidAmount,
      paymentMethod: input.paymentMethod,
      remark: `订单作废红冲 (单号：${input.billNo})`,
    }),
  };
}

function planPoints(input: SaleLedgerInput, totalAmount: number): SalePointsPlan {
  const { pointsSettings: rules } = input;
  const pointsUsed = Math.trunc(input.requestedPointsUsed ?? 0);
  const isWholeGroups = pointsUsed > 0 && pointsUsed % rules.redeemPoints === 0;
  const impliedDiscount = isWholeGroups ? (pointsUsed / rules.redeemPoints) * rules.redeemYuan : 0;
  return calculateSalePointsPlan({
    effectivePointsEnabled: input.effectivePointsEnabled,
    walkIn: input.walkIn,
    rules,
    totalAmount,
    manualDiscountAmount: input.discountAmount ?? 0,
    pointsUsed,
    pointsDiscountAmount: input.requestedPointsDiscount ?? impliedDiscount,
    availablePoints: input.availablePointsBefore,
  });
}

function pointsFlows(input: SaleLedgerInput, points: SalePointsPlan): LedgerAssetFlowRow[] {
  return buildExpectedSalePointsFlows(points).map((flow) => {
    const purpose = flow.flowType === 'redeem' ? '积分抵现' : '消费获赠积分';
    return assetFlow(input, { ...flow, remark: input.pointsRemark || `销售单 ${input.billNo} ${purpose}` });
  });
}

export interface SaleMoney {
  readonly action: FlowAction;
  readonly customerName: string;
  readonly finalAmount: number;
  readonly paidAmount: number;
  readonly paymentMethod?: string | null | undefined;
  readonly remark: string;
}

const AR_REMARKS = {
  create: { prefix: '', receivable: '应收增加', receipt: '实收冲销' },
  cancel: { prefix: '[作废红冲] ', receivable: '应收减少', receipt: '实收回退' },
} as const;

/** The rows for a sale's payment and debt; its points and goods are booked separately. */
export function compileSaleMoneyRows(event: LedgerEvent, sale: SaleMoney): MoneyRows {
  const { action, paymentMethod } = sale;
  const referenceType = cancelAwareRefType(REFERENCE_TYPES.SALES, action);
  const { externalAmount, storedValueDelta } = retailSettlementAmounts(
    sale.finalAmount,
    sale.paidAmount,
    paymentMethod,
  );
  if (paymentMethod === STORED_VALUE_METHOD) {
    if (action === 'cancel' || storedValueDelta === 0) return { receipts: [], arFlows: [], assetFlows: [] };
    const consumption = assetFlow(event, {
      assetType: 'stored_value',
      flowType: 'redeem',
      delta: storedValueDelta,
      referenceType,
      remark: `销售单 ${event.billNo} 储值消费`,
    });
    return { receipts: [], arFlows: [], assetFlows: [consumption] };
  }

  const remarks = AR_REMARKS[action];
  const arRemark = (purpose: string) => `${remarks.prefix}销售单 ${event.billNo} ${purpose}`;
  const receivable = arFlow(event, {
    flowType: 'receivable',
    amount: MoneyDirection.CustomerReceivable(sale.finalAmount, action),
    referenceType,
    remark: arRemark(remarks.receivable),
  });
  if (externalAmount <= 0) return { receipts: [], arFlows: [receivable], assetFlows: [] };

  const received = MoneyDirection.CustomerReceipt(externalAmount, action);
  const receipt = receiptRow(event, action, {
    customerName: sale.customerName,
    amount: -received,
    paymentMethod,
    referenceType,
    remark: remarks.prefix + sale.remark,
  });
  const settled = arFlow(event, {
    flowType: 'receipt',
    amount: received,
    referenceType,
    remark: arRemark(remarks.receipt),
  });
  return { receipts: [receipt], arFlows: [receivable, settled], assetFlows: [] };
}
