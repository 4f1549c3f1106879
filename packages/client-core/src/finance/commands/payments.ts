import type { Database } from '@marwinto/object-store';
import { matchesPermission } from '@marwinto/shared/access';
import { buildPaymentBillNo, normalizePaymentSourceBillNo } from '@marwinto/shared/documents';
import { DEFAULT_PAYMENT_METHOD } from '@marwinto/shared/finance';
import { REFERENCE_TYPES } from '@marwinto/shared/vocabulary';
import { dbWriteTransaction, Payment, ValidationError } from '../../database/index.ts';
import { assertAccountHolder } from '../../documents/index.ts';
import { bringProjectionsUpToDate } from '../../projections/index.ts';
import { findAccountHolder } from '../../reads/index.ts';
import { drawBillNo } from '../../trading/index.ts';
import { executeAutoAllocatedPayment, executeLinkedPayment } from '../document-settlement/index.ts';
import { authorizeMoneyWrite } from '../money-access.ts';
import type { MoneyFlowService } from '../money-flow-service.ts';
import { findMoneyRow, findPaymentBySourceBillNo } from '../reversals/index.ts';
import type { PaymentParams } from '../settlement-params.ts';
import {
  type FinanceRuntime,
  type FinanceScope,
  isPositiveAmount,
  trimmed,
  userOf,
  VOID_REASON,
} from './access.ts';
import { resolveChosenDocuments } from './chosen-documents.ts';
import type { SettlementCommand } from './inputs.ts';

export interface PaymentCommand extends SettlementCommand {
  readonly supplierId: string;
}

/** Answers the number of the payment, without the prefix that its row carries. */
export async function createPaymentAdmin(
  database: Database,
  scope: FinanceScope,
  input: PaymentCommand,
  runtime: FinanceRuntime,
): Promise<{ readonly billNo: string }> {
  const { tenantId, shopId, permissions } = scope;
  const { amount } = input;
  if (!matchesPermission(permissions, 'goods.purchase.create')) {
    throw new ValidationError('当前账号无权开具付款单');
  }
  const account = { tenantId, shopId, partnerType: 'supplier', partnerId: input.supplierId } as const;
  const supplier = findAccountHolder(database, account);
  if (!supplier) throw new ValidationError('请选择有效供应商');
  if (!isPositiveAmount(amount)) throw new ValidationError('请填写正数付款金额');

  const params: PaymentParams = {
    ...userOf(scope),
    billNo: trimmed(input.billNo) ?? drawBillNo(database, scope.tenantId, 'createPayment'),
    supplierId: supplier.id,
    supplierName: supplier.name,
    amount,
    paymentMethod: input.paymentMethod || DEFAULT_PAYMENT_METHOD,
    remark: trimmed(input.remark),
    billDate: new Date(),
  };
  await pay(database, runtime.money, params, input);
  await bringProjectionsUpToDate({ accounts: runtime.accounts }, scope.tenantId);
  return { billNo: params.billNo };
}

async function pay(
  database: Database,
  money: MoneyFlowService,
  params: PaymentParams,
  input: PaymentCommand,
): Promise<unknown> {
  const { documentTarget, linkedOrders = [], allocationMode } = input;
  if (documentTarget !== undefined) {
    const isAlone = linkedOrders.length === 0 && !allocationMode;
    if (documentTarget?.orderTable !== 'purchase_orders' || !isAlone) {
      throw new ValidationError('请选择唯一一张采购单付款');
    }
    const { orderId, billNo, expectedUnpaid: unpaidAmount } = documentTarget;
    const order = { orderId, billNo, unpaidAmount };
    return executeLinkedPayment({ money, params: { ...params, linkedOrders: [order] }, documentTarget });
  }
  if (linkedOrders.length > 0) {
    const supplier = { ...params, database, partnerId: params.supplierId };
    const chosen = resolveChosenDocuments(supplier, ['purchase_orders'], linkedOrders);
    return executeLinkedPayment({ money, params: { ...params, linkedOrders: chosen } });
  }
  return allocationMode === 'auto'
    ? executeAutoAllocatedPayment({ money, payment: params })
    : createManualPayment(database, money, params);
}

/** Pays a supplier without settling a document. */
export async function createManualPayment(
  database: Database,
  money: MoneyFlowService,
  params: PaymentParams,
): Promise<void> {
  const { tenantId, shopId, supplierId: partnerId, supplierName: partnerName } = params;
  const permit = await money.offlineWrites.assertOfflineWriteAllowed('finance.payment.create');
  await dbWriteTransaction(database, {
    read: () =>
      assertAccountHolder({ database, tenantId, shopId, partnerType: 'supplier', partnerId, partnerName }),
    authority: authorizeMoneyWrite(permit, params),
    writeSync: (_, transaction) => transaction.add(money.manualPaymentMoneyFlow(params)),
  });
}

/** The number may be that of the payment, of its row, or of the row that voids it. */
export async function voidPaymentAdmin(
  database: Database,
  scope: FinanceScope,
  billNo: string,
  runtime: FinanceRuntime,
  reason = VOID_REASON,
): Promise<void> {
  const { tenantId, shopId, permissions } = scope;
  if (!matchesPermission(permissions, 'goods.purchase.create')) {
    throw new ValidationError('当前账号无权作废付款单');
  }
  const source = normalizePaymentSourceBillNo(billNo);
  const payment = findPaymentBySourceBillNo(database, tenantId, source, shopId);
  if (payment?.reference_type !== REFERENCE_TYPES.MANUAL_PAYMENT || payment.amount <= 0) {
    throw new ValidationError('本门店未找到该付款单');
  }
  const cancelBillNo = buildPaymentBillNo(source, 'cancel');
  if (findMoneyRow(database, Payment, tenantId, cancelBillNo, shopId)) {
    throw new ValidationError('该付款单已作废');
  }
  if (payment._status !== 'synced') throw new ValidationError('仅支持作废已同步的付款单');

  await runtime.money.reverseManualPayment({ ...userOf(scope), billNo: payment.bill_no, remark: reason });
  await bringProjectionsUpToDate({ accounts: runtime.accounts }, scope.tenantId);
}
