import type { MoneyUser } from './money-access.ts';

export interface MoneyParams extends MoneyUser {
  /** The number without the prefix that the row of a receipt or payment gets. */
  readonly billNo: string;
  readonly amount: number;
  readonly paymentMethod?: string | undefined;
  readonly billDate?: Date | undefined;
}

export interface ReceiptParams extends MoneyParams {
  readonly customerId: string;
  readonly customerName: string;
  readonly remark?: string | undefined;
  /** A repeated request with the same id is the same receipt. */
  readonly clientRequestId?: string | undefined;
}

export interface PaymentParams extends MoneyParams {
  readonly supplierId: string;
  readonly supplierName: string;
  readonly remark?: string | undefined;
}
