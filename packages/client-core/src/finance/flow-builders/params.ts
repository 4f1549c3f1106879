import type { FlowAction } from '@marwinto/shared/finance';
import type { PartnerType } from '@marwinto/shared/vocabulary';
import type { LinkedOrder } from './linked-allocations.ts';

type MaybeText = string | null | undefined;

/** A movement of money as its document tells it, in yuan. Each operation reads the fields that it names. */
export interface MoneyFlowParams {
  readonly tenantId: string;
  readonly shopId: string;
  /** The number of the document, without the prefix that its receipt or payment gets. */
  readonly billNo: string;
  /** The business time; now when absent. */
  readonly billDate?: Date | undefined;
  /** `cancel` makes the rows that take an earlier `create` back. */
  readonly action?: FlowAction | undefined;
  readonly operatedBy: string;
  readonly remark?: MaybeText;
  readonly paymentMethod?: MaybeText;
  /** The documents that a receipt or payment names, when they are others than its own. */
  readonly referenceNo?: MaybeText;
  readonly customerId?: MaybeText;
  readonly customerName?: MaybeText;
  readonly supplierId?: MaybeText;
  readonly supplierName?: MaybeText;
  readonly partnerType?: PartnerType | undefined;
  readonly partnerId?: MaybeText;
  readonly partnerName?: MaybeText;
  /** The total of a sale or purchase. */
  readonly finalAmount?: number | undefined;
  /** The amount that was paid together with the document. */
  readonly paidAmount?: number | undefined;
  /** The net amount of an exchange: positive when the customer owes more. */
  readonly netAmount?: number | undefined;
  /** The total of a purchase return. */
  readonly totalAmount?: number | undefined;
  readonly amount?: number | undefined;
  /** The part of a deposit that was paid, and the part that was given on top. */
  readonly depositAmount?: number | undefined;
  readonly creditAmount?: number | undefined;
  readonly referenceType?: string | undefined;
  readonly receiptKind?: MaybeText;
  readonly linkedOrders?: readonly LinkedOrder[] | undefined;
  readonly expenseType?: string | undefined;
  readonly payee?: MaybeText;
  readonly description?: MaybeText;
}

/** The parameters of an operation that can't do without some fields. */
export type With<Field extends keyof MoneyFlowParams> = MoneyFlowParams & {
  readonly [Name in Field]: NonNullable<MoneyFlowParams[Name]>;
};
