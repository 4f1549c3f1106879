/*
 * Voids a manual payment to a supplier and rolls back what it settled. There are two ways in:
 * `reverseManualPayment` for a user at this device, with permit and full checks, and
 * `reconcileReverseManualPayment` for a void that is replayed by the synchronisation. Both read
 * the payment with its holders, the rollback targets linked to it, and hand them to
 * `prepareReversal`, which returns the money flow and the rollback as one list for a single
 * transaction.
 */
import type { Database, Model, RowOf } from '@marwinto/object-store';
import { buildPaymentBillNo, normalizePaymentSourceBillNo } from '@marwinto/shared/documents';
import { REFERENCE_TYPES } from '@marwinto/shared/vocabulary';
import {
  authorizeSystemSyncWrite,
  dbWriteTransaction,
  type Payment,
  ValidationError,
} from '../../database/index.ts';
import { type LinkedCancelRollbackTarget, readLinkedCancelRollbackTargets } from '../../reads/index.ts';
import { PurchaseFlowOperations } from '../flow-builders/index.ts';
import { authorizeMoneyWrite, type MoneyAccess, type MoneyUser } from '../money-access.ts';
import { buildReturnCreditRollbackOps as buildRollbackOps } from '../return-credit.ts';
import { assertReverseBillNoAvailable, findPaymentBySourceBillNo } from './guards.ts';

/**
 * What both ways in need. The amount is absent because it is read from the stored payment.
 */
export interface ReversePaymentParams extends MoneyUser {
  /** With or without the prefix that the payment's row carries. */
  readonly billNo: string;
  readonly billDate?: Date | undefined;
  readonly remark?: string | null | undefined;
}

/** The fields below stand in for a payment that isn't on this device. */
export interface ReplayPaymentReversalParams extends ReversePaymentParams {
  readonly supplierId: string;
  readonly supplierName?: string | null | undefined;
  readonly amount: number;
  readonly paymentMethod?: string | null | undefined;
}

/**
 * What a reversal needs to know of the payment, in a shape that both a stored row (through
 * `toReversed`) and the replay params satisfy.
 */
type ReversedPayment = Pick<
  ReplayPaymentReversalParams,
  'tenantId' | 'shopId' | 'supplierId' | 'supplierName' | 'amount' | 'paymentMethod'
>;

/** Voids a payment, and takes its money back from the orders that it settles. */
export async function reverseManualPayment(
  { database, offlineWrites }: MoneyAccess,
  params: ReversePaymentParams,
): Promise<void> {
  const { tenantId, shopId } = params;
  const permit = await offlineWrites.assertOfflineWriteAllowed('finance.payment.cancel');
  // Strips the prefix if there is one, so both spellings of a number lead to the same payment and
  // the same reverse number.
  const sourceBillNo = normalizePaymentSourceBillNo(params.billNo);
  const reverseBillNo = buildPaymentBillNo(sourceBillNo, 'cancel');
  await dbWriteTransaction(database, {
    read: () => {
      const payment = findPaymentBySourceBillNo(database, tenantId, sourceBillNo, shopId);
      // Payments that came about in another way, such as through a deposit, have a different
      // reference type or source and aren't voided from here.
      if (!payment || payment.amount <= 0 || payment.reference_type !== REFERENCE_TYPES.MANUAL_PAYMENT) {
        throw new ValidationError('本门店未找到该付款单');
      }
      // Without this check a second void would take the money back twice, since the original
      // payment stays in place with its positive amount.
      assertReverseBillNoAvailable(database, 'payments', tenantId, reverseBillNo);
      return { payment, holders: readHolders(database, tenantId, sourceBillNo) };
    },
    authority: authorizeMoneyWrite(permit, params),
    writeSync: ({ payment, holders }, transaction) =>
      transaction.add(prepareReversal(database, params, toReversed(payment), holders)),
  });
}

/** Repeats a void that was made elsewhere, where the user's permissions were checked. */
export async function reconcileReverseManualPayment(
  { database }: Pick<MoneyAccess, 'database'>,
  params: ReplayPaymentReversalParams,
): Promise<void> {
  const { tenantId, shopId, operatedBy: userId, permissions } = params;
  const sourceBillNo = normalizePaymentSourceBillNo(params.billNo);
  await dbWriteTransaction(database, {
    read: () => {
      const reverseBillNo = buildPaymentBillNo(sourceBillNo, 'cancel');
      // Comes before the lookup and applies to unknown payments as well, so replaying a void that
      // is already stored throws instead of booking it again.
      assertReverseBillNoAvailable(database, 'payments', tenantId, reverseBillNo);
      const payment = findPaymentBySourceBillNo(database, tenantId, sourceBillNo, shopId);
      // Without the payment there is nothing here to roll back, so only the money flow gets
      // written. Unlike the manual way, a missing payment is no error.
      return { payment, holders: payment ? readHolders(database, tenantId, sourceBillNo) : [] };
    },
    authority: authorizeSystemSyncWrite('sync_replay', {
      mode: 'systemReconcile',
      syncContext: { tenantId, shopId, userId, permissions },
    }),
    // The stored payment wins as a whole; the told supplier, amount and method count only when
    // there is no row.
    writeSync: ({ payment, holders }, transaction) =>
      transaction.add(prepareReversal(database, params, payment ? toReversed(payment) : params, holders)),
  });
}

/**
 * A row may lack a supplier while the flow needs a string, hence the empty string for null.
 */
function toReversed(payment: RowOf<Payment>): ReversedPayment {
  return {
    tenantId: payment.tenant_id,
    shopId: payment.shop_id,
    supplierId: payment.supplier_id ?? '',
    supplierName: payment.supplier_name,
    amount: payment.amount,
    paymentMethod: payment.payment_method,
  };
}

/**
 * Only number, date, remark and operator are taken from the params. Everything about the money
 * comes from `payment`, so told values can't slip in beside a stored row.
 */
function prepareReversal(
  database: Database,
  { billNo, billDate, remark, operatedBy }: ReversePaymentParams,
  payment: ReversedPayment,
  holders: readonly LinkedCancelRollbackTarget[],
): Model[] {
  // Normalised again because the params still hold the number as the caller wrote it.
  const sourceBillNo = normalizePaymentSourceBillNo(billNo);
  const money = new PurchaseFlowOperations(database).prepareManualPaymentMoneyFlow({
    tenantId: payment.tenantId,
    shopId: payment.shopId,
    supplierId: payment.supplierId,
    supplierName: payment.supplierName,
    amount: payment.amount,
    paymentMethod: payment.paymentMethod,
    billNo: sourceBillNo,
    billDate,
    remark,
    operatedBy,
    action: 'cancel',
  });
  // One moment for all rollback rows, so that they don't differ by milliseconds.
  const occurredAt = new Date();
  return [
    ...money,
    ...buildRollbackOps({ database, targets: holders, sourceBillNo, operatedBy, occurredAt }),
  ];
}

function readHolders(
  database: Database,
  tenantId: string,
  sourceBillNo: string,
): LinkedCancelRollbackTarget[] {
  return readLinkedCancelRollbackTargets({ database, tenantId, direction: 'payment', sourceBillNo });
}
