/*
 * Works out the money side of voiding a sales order: what was paid together with the sale, and
 * what later receipts put towards it. The caller supplies the receipts and decides the fate of
 * each through `fateOf`.
 */
import type { Database, RowOf } from '@marwinto/object-store';
import type { LaterMoney, VoidedMoney } from '@marwinto/shared/finance';
import { REFERENCE_TYPES } from '@marwinto/shared/vocabulary';
import { canPerformSyncWrite } from '@marwinto/shared/write-policy';
import type { SalesOrder } from '../../database/index.ts';
import { readPaidWithSale } from '../../reads/index.ts';
import type { SalesOrderVoidLinkedReceiptItem } from './linked-receipts.ts';

/** Whether a user with these permissions also voids the receipts that paid only the voided sale. */
export function mayVoidReceiptsOfSales(permissions: readonly string[]): boolean {
  return canPerformSyncWrite(permissions, {
    table: 'receipts',
    operation: 'create',
    record: { referenceType: REFERENCE_TYPES.AUTO_RECEIPT_CANCELLATION },
  });
}

export function readVoidedMoney(
  database: Database,
  order: RowOf<SalesOrder>,
  receipts: readonly SalesOrderVoidLinkedReceiptItem[],
  fateOf: (receipt: SalesOrderVoidLinkedReceiptItem) => LaterMoney['fate'],
): VoidedMoney {
  // Receipts that are voided already drop out before `fateOf` is asked about them. `amount` is the
  // share allocated to this order: of a receipt of 100 with 30 allocated here, 30 is reported.
  return {
    partnerType: 'customer',
    atOnce: readPaidWithSale(database, order),
    later: receipts
      .filter(({ isAlreadyVoided }) => !isAlreadyVoided)
      .map((receipt) => ({
        billNo: receipt.receiptBillNo,
        amount: receipt.allocatedToOrderAmount,
        paymentMethod: receipt.paymentMethod,
        fate: fateOf(receipt),
      })),
  };
}
