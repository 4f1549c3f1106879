/*
 * Cancels a deposit in a partner's wallet by adding opposite money flows next to the stored ones.
 * `reverseDeposit` gets a permit first, then runs one write transaction: the read step finds the
 * wallet row, checks that it isn't cancelled yet and looks up the receipt or payment behind it,
 * and the write step passes these to the flow builder. Customers go through receipts and other
 * partners through payments, a split that decides the permission, the reverse number and the
 * lookup alike.
 */
import { type Database, eq, type RowOf, take } from '@marwinto/object-store';
import { buildPaymentBillNo, buildReceiptBillNo } from '@marwinto/shared/documents';
import { DEFAULT_PAYMENT_METHOD } from '@marwinto/shared/finance';
import { type PartnerType, REFERENCE_TYPES } from '@marwinto/shared/vocabulary';
import { dbWriteTransaction, PartnerWalletFlow, ValidationError } from '../../database/index.ts';
import { DepositOperations } from '../flow-builders/index.ts';
import { authorizeMoneyWrite, type MoneyAccess, type MoneyUser } from '../money-access.ts';
import {
  assertDepositCancelAvailable,
  findPaymentBySourceBillNo,
  findReceiptBySourceBillNo,
} from './guards.ts';

export interface ReverseDepositParams extends MoneyUser {
  readonly partnerType: PartnerType;
  /**
   * When given, it must match the partner of the stored deposit; when left out, the row is found
   * by its number and the partner is read from it.
   */
  readonly partnerId?: string | undefined;
  /**
   * Used only when no receipt or payment supplies a name.
   */
  readonly partnerName?: string | undefined;
  readonly billNo: string;
  readonly billDate?: Date | undefined;
  readonly remark?: string | undefined;
}

/** Takes a deposit out of a partner's wallet again. */
export async function reverseDeposit(
  { database, offlineWrites }: MoneyAccess,
  params: ReverseDepositParams,
): Promise<void> {
  const { partnerType, billNo } = params;
  const ofCustomer = partnerType === 'customer';
  const permit = await offlineWrites.assertOfflineWriteAllowed(
    ofCustomer ? 'finance.receipt.cancel' : 'finance.payment.cancel',
  );
  // Derived from the deposit's number alone, so a repeated cancel arrives at the same number:
  // `DP-1` of a customer gives `RCT-CAN-DP-1`.
  const reverseBillNo = (ofCustomer ? buildReceiptBillNo : buildPaymentBillNo)(billNo, 'cancel');
  await dbWriteTransaction(database, {
    read: () => {
      const deposit = findDeposit(database, params);
      // Tenant and partner come from the stored row, because `partnerId` may be missing from the
      // params.
      assertDepositCancelAvailable({
        database,
        tenantId: deposit.tenant_id,
        partnerType,
        partnerId: deposit.partner_id,
        billNo,
        reverseBillNo,
      });
      return { deposit, settlement: findSettlement(database, params, deposit) };
    },
    authority: authorizeMoneyWrite(permit, params),
    // The amounts are the stored ones, not the caller's. A deposit of 100 with a bonus of 20 takes
    // 120 out of the wallet, but its receipt is reversed by 100 only.
    writeSync: ({ deposit, settlement }, transaction) =>
      transaction.add(
        new DepositOperations(database).prepareDepositMoneyFlow({
          tenantId: deposit.tenant_id,
          shopId: deposit.shop_id,
          billNo,
          billDate: params.billDate,
          partnerType,
          partnerId: deposit.partner_id,
          partnerName: settlement?.partnerName || params.partnerName,
          depositAmount: deposit.deposit_amount,
          creditAmount: deposit.credit_amount,
          paymentMethod: settlement?.paymentMethod || DEFAULT_PAYMENT_METHOD,
          remark: params.remark,
          operatedBy: params.operatedBy,
          action: 'cancel',
        }),
      ),
  });
}

function findDeposit(
  database: Database,
  { tenantId, shopId, partnerType, partnerId, billNo }: ReverseDepositParams,
): RowOf<PartnerWalletFlow> {
  const deposit = database
    .collection(PartnerWalletFlow)
    .query(
      eq('tenant_id', tenantId),
      eq('shop_id', shopId),
      eq('partner_type', partnerType),
      eq('reference_no', billNo),
      eq('reference_type', REFERENCE_TYPES.DEPOSIT),
      eq('is_deleted', false),
      take(1),
    )
    .firstRow();
  // A deposit of another partner gets the same error as a missing one, and so does a row without a
  // positive amount.
  if (!deposit || deposit.amount <= 0 || (partnerId && deposit.partner_id !== partnerId)) {
    throw new ValidationError('本门店未找到该储值单');
  }
  return deposit;
}

/** The partner's name and payment method of a paid deposit; null when the deposit was only credited. */
function findSettlement(
  database: Database,
  { tenantId, shopId, partnerType, billNo }: ReverseDepositParams,
  deposit: RowOf<PartnerWalletFlow>,
): { readonly partnerName: string; readonly paymentMethod: string } | null {
  // A deposit of 0 money and 50 credit moved no cash, so there is no document to look for, and the
  // caller falls back to its own name and the default payment method.
  if (deposit.deposit_amount === 0) return null;
  if (partnerType === 'customer') {
    const receipt = findReceiptBySourceBillNo(database, tenantId, billNo, shopId);
    // A missing receipt passes through as null, which leads to the same fallbacks as a deposit
    // that was only credited.
    return receipt && { partnerName: receipt.customer_name, paymentMethod: receipt.payment_method };
  }
  const payment = findPaymentBySourceBillNo(database, tenantId, billNo, shopId);
  return payment && { partnerName: payment.supplier_name, paymentMethod: payment.payment_method };
}
