import type { MoneyUser } from './money-access.ts';

export interface ReceiptParams extends MoneyUser {
  /** Without the prefix that the receipt's row gets. The server numbers top-ups itself. */
  readonly billNo: string;
  readonly customerId: string;
  readonly customerName: string;
  readonly amount: number;
  readonly paymentMethod?: string | undefined;
  readonly remark?: string | undefined;
  readonly billDate?: Date | undefined;
  /** A second try under it is the same receipt. */
  readonly clientRequestId?: string | undefined;
}

export interface PaymentParams extends MoneyUser {
  /** Without the prefix that the payment's row gets. */
  readonly billNo: string;
  readonly supplierId: string;
  readonly supplierName: string;
  readonly amount: number;
  readonly paymentMethod?: string | undefined;
  readonly remark?: string | undefined;
  readonly billDate?: Date | undefined;
}
