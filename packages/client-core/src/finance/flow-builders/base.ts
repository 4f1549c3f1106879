/*
 * Turns the parameters of one money movement into new rows: flows of partners and customers,
 * payments to suppliers and receipts from customers. An operation of a subclass calls eventOf once
 * and hands the event on, so that its rows agree on their times. Flows of partners pass through
 * MoneyFlowBuilder, which checks their sign, before a public method fills the row. Amounts must
 * arrive with their final sign, because no method of the class negates them for a cancellation.
 */
import type { Database, Model } from '@marwinto/object-store';
import { buildPaymentBillNo, buildReceiptBillNo } from '@marwinto/shared/documents';
import { DEFAULT_PAYMENT_METHOD, type FlowAction, MoneyFlowBuilder } from '@marwinto/shared/finance';
import type { PartnerType } from '@marwinto/shared/vocabulary';
import {
  CustomerAssetFlow,
  PartnerArFlow,
  PartnerWalletFlow,
  Payment,
  Receipt,
} from '../../database/index.ts';
import { prepareNewRow } from '../../documents/index.ts';
import type { MoneyFlowParams, With } from './params.ts';

/**
 * The trailing space separates the mark from the remark that follows it.
 */
const CANCELLATION_MARK = '[作废红冲] ';

type MaybeText = string | null | undefined;

interface FlowParams {
  readonly tenantId: string;
  readonly shopId: string;
  readonly flowType: string;
  /** The amount, whose sign says how the flow changes the balance. */
  readonly amount: number;
  readonly referenceType?: MaybeText;
  readonly referenceNo?: MaybeText;
  readonly remark?: MaybeText;
  readonly operatedBy?: MaybeText;
  /** The business time, when it differs from the time of writing. */
  readonly occurredAt?: Date | undefined;
  readonly operatedAt: Date;
}

export interface PartnerFlowParams extends FlowParams {
  readonly partnerType: PartnerType;
  readonly partnerId: string;
}

/**
 * The two parts break the amount down: a deposit of 100 with a bonus of 20 has the amount 120.
 * They default to 0, and nothing here compares their sum with the amount.
 */
export interface WalletFlowParams extends PartnerFlowParams {
  readonly depositAmount?: number | undefined;
  readonly creditAmount?: number | undefined;
}

export interface StoredValueFlowParams extends FlowParams {
  readonly customerId: string;
}

/** The action and the times that all rows of one movement share. */
export interface MoneyEvent {
  readonly action: FlowAction;
  readonly occurredAt: Date;
  readonly operatedAt: Date;
}

/** The fields of a flow that don't come from its document. */
interface FlowOfDocument {
  readonly flowType: string;
  readonly amount: number;
  readonly referenceType: string;
  readonly remark: string;
}
type Partner = Pick<PartnerFlowParams, 'partnerType' | 'partnerId'>;

/** Prepares the rows of money movements without reading the database. */
export class BaseFlowOperations {
  protected readonly database: Database;

  constructor(database: Database) {
    this.database = database;
  }

  /**
   * Stores the amount with the sign it has. Callers that want the sign checked go through
   * arFlowOf, which ends here.
   */
  prepareArFlowOp(params: PartnerFlowParams): PartnerArFlow {
    const { partnerType, partnerId, amount } = params;
    return prepareNewRow(this.database, PartnerArFlow, {
      ...flowFields(params),
      partnerType,
      partnerId,
      amount,
    });
  }

  prepareWalletFlowOp(params: WalletFlowParams): PartnerWalletFlow {
    const { partnerType, partnerId, amount, depositAmount = 0, creditAmount = 0 } = params;
    return prepareNewRow(this.database, PartnerWalletFlow, {
      ...flowFields(params),
      partnerType,
      partnerId,
      amount,
      depositAmount,
      creditAmount,
    });
  }

  /**
   * The signed amount becomes the row's delta, which is why flowFields leaves the amount to its
   * callers.
   */
  prepareStoredValueFlowOp(params: StoredValueFlowParams): CustomerAssetFlow {
    return prepareNewRow(this.database, CustomerAssetFlow, {
      ...flowFields(params),
      customerId: params.customerId,
      assetType: 'stored_value',
      delta: params.amount,
    });
  }

  /**
   * The action only selects the form of the bill number here; paidAmount must already be negative
   * for a cancellation. Callers pass the event's time as billDate, since the fallback reads the
   * clock again and could differ from the flow's time.
   */
  preparePaymentOp(params: With<'paidAmount' | 'referenceType'>): Payment {
    return prepareNewRow(this.database, Payment, {
      ...settlementFields(params),
      billNo: buildPaymentBillNo(params.billNo, params.action),
      supplierId: params.supplierId || null,
      supplierName: params.supplierName ?? '',
      paymentDate: params.billDate ?? new Date(),
    });
  }

  /**
   * Works like preparePaymentOp, except that an absent customer becomes an empty string where an
   * absent supplier becomes null.
   */
  prepareReceiptOp(params: With<'paidAmount' | 'referenceType'>): Receipt {
    return prepareNewRow(this.database, Receipt, {
      ...settlementFields(params),
      billNo: buildReceiptBillNo(params.billNo, params.action),
      customerId: params.customerId ?? '',
      customerName: params.customerName ?? '',
      receiptDate: params.billDate ?? new Date(),
      receiptKind: params.receiptKind || null,
    });
  }

  /**
   * Reads the clock once. Without a bill date both times are the same instant; with one, only
   * occurredAt moves to it. A second call within one operation could give its rows different
   * times.
   */
  protected eventOf({ action = 'create', billDate }: MoneyFlowParams): MoneyEvent {
    const operatedAt = new Date();
    return { action, operatedAt, occurredAt: billDate ?? operatedAt };
  }

  /** Refuses an amount whose sign contradicts the type. */
  protected arFlowOf(
    params: MoneyFlowParams,
    event: MoneyEvent,
    partner: Partner,
    flow: FlowOfDocument,
  ): PartnerArFlow {
    return this.prepareArFlowOp(
      MoneyFlowBuilder.buildArFlow({ ...documentFields(params, event), ...partner, ...flow }),
    );
  }

  /** Refuses an amount whose sign contradicts the type. */
  protected walletFlowOf(
    params: MoneyFlowParams,
    event: MoneyEvent,
    partner: Partner,
    flow: FlowOfDocument & Pick<WalletFlowParams, 'depositAmount' | 'creditAmount'>,
  ): PartnerWalletFlow {
    return this.prepareWalletFlowOp(
      MoneyFlowBuilder.buildWalletFlow({ ...documentFields(params, event), ...partner, ...flow }),
    );
  }

  /** The receipt of a customer or the payment to a supplier. */
  protected partnerSettlementOf(
    params: With<'partnerType' | 'partnerId' | 'referenceType'>,
    event: MoneyEvent,
    settlement: {
      readonly paidAmount: number;
      readonly remark: string;
      readonly partnerName: MaybeText;
      readonly paymentMethod?: MaybeText;
    },
  ): Model {
    // The fields of the settlement replace those of the params, so the signed amount and chosen
    // remark win. A payment method that the settlement leaves out stays as the params have it. Any
    // partner type other than customer leads to a payment.
    const { partnerId: id, partnerType } = params;
    const { partnerName: name, ...row } = settlement;
    const common = { ...params, ...row, billDate: event.occurredAt };
    return partnerType === 'customer'
      ? this.prepareReceiptOp({ ...common, customerId: id, customerName: name })
      : this.preparePaymentOp({ ...common, supplierId: id, supplierName: name });
  }
}

/**
 * Absent texts become empty strings, and a flow without its own business time counts as having
 * occurred when it was written.
 */
function flowFields(params: FlowParams) {
  return {
    tenantId: params.tenantId,
    shopId: params.shopId,
    flowType: params.flowType,
    referenceType: params.referenceType ?? '',
    referenceNo: params.referenceNo ?? '',
    remark: params.remark ?? '',
    operatedBy: params.operatedBy ?? '',
    occurredAt: params.occurredAt ?? params.operatedAt,
    operatedAt: params.operatedAt,
  };
}

/**
 * A flow refers to the document's own billNo, even when params.referenceNo lists other documents;
 * only receipts and payments take that list.
 */
function documentFields(params: MoneyFlowParams, { occurredAt, operatedAt }: MoneyEvent) {
  const { tenantId, shopId, billNo: referenceNo, operatedBy } = params;
  return { tenantId, shopId, referenceNo, operatedBy, occurredAt, operatedAt };
}

/**
 * An empty payment method or reference number counts as absent here, hence || where the remark has
 * ??. The reference then falls back to the bill number without its prefix.
 */
function settlementFields(params: With<'paidAmount' | 'referenceType'>) {
  return {
    tenantId: params.tenantId,
    shopId: params.shopId,
    amount: params.paidAmount,
    paymentMethod: params.paymentMethod || DEFAULT_PAYMENT_METHOD,
    referenceType: params.referenceType,
    referenceNo: params.referenceNo || params.billNo,
    remark: params.remark ?? '',
    createdBy: params.operatedBy,
  };
}

/** The user's remark, which a reversal marks as such. */
export function markedRemark(remark: MaybeText, action: FlowAction): string {
  // A cancellation without a remark still yields the mark alone, while a creation without one
  // yields an empty string.
  return (action === 'cancel' ? CANCELLATION_MARK : '') + (remark ?? '');
}
