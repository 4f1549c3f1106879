import type { SalesOrderItem } from '../sales/index.ts';

/** Amounts are signed from the shop's side: above 0 the customer pays the difference, below 0 the shop does. */
export interface SalesExchangeCreateParams {
  readonly tenantId: string;
  readonly shopId: string;
  readonly operatedBy: string;
  readonly permissions?: readonly string[] | undefined;
  /** The bill number, which the server replaces when it books the exchange. */
  readonly billNo: string;
  readonly customerId: string;
  readonly customerName?: string | undefined;
  /** The row of any version of the sale that the goods come from. */
  readonly originalOrderId?: string | undefined;
  readonly returnItems: readonly SalesOrderItem[];
  /** The goods that the customer takes away. */
  readonly exchangeItems?: readonly SalesOrderItem[] | undefined;
  readonly returnTotalAmount: number;
  readonly outTotalAmount: number;
  readonly discountAmount?: number | undefined;
  readonly netAmount: number;
  readonly totalQuantity: number;
  readonly paidAmount?: number | undefined;
  readonly paymentMethod?: string | undefined;
  readonly remark?: string | undefined;
  /** The id of the form that the exchange comes from: the server books it once under this id. */
  readonly clientRequestId?: string | undefined;
  /** The business day, when the user chose one. */
  readonly billDate?: Date | undefined;
}
