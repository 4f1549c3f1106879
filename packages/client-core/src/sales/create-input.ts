import type { DraftLine } from '@marwinto/shared/validation';
import type { DraftLineItem } from './new-product-drafts/index.ts';

/** A line as it was entered: one SKU, or quantities by colour and size. */
export type SalesOrderItem = DraftLineItem & DraftLine;

export interface SalesOrderCreateInput {
  readonly tenantId: string;
  readonly shopId: string;
  readonly operatedBy: string;
  readonly permissions?: readonly string[] | undefined;
  /** The walk-in customer is a customer too. */
  readonly customerId: string;
  readonly customerName?: string | undefined;
  readonly billNo: string;
  /** The business day, when the user chose one. */
  readonly billDate?: Date | undefined;
  /** The manual discount. */
  readonly discountAmount?: number | undefined;
  readonly paidAmount?: number | undefined;
  readonly paymentMethod?: string | undefined;
  /** The points that the customer redeems, and the amount that they pay. */
  readonly pointsUsed?: number | undefined;
  readonly pointsDiscountAmount?: number | undefined;
  readonly remark?: string | undefined;
  /** The id of the form that the sale comes from: the server books it once under this id. */
  readonly clientRequestId?: string | undefined;
  readonly paymentType?: string | undefined;
  /** The row of the sale that this one replaces. */
  readonly originalOrderId?: string | undefined;
  readonly items: readonly SalesOrderItem[];
}
