import type { Database } from '@marwinto/object-store';
import { hasAnyPermission, MAY_NOT } from '@marwinto/shared/access';
import { buildReceiptBillNo, normalizeReceiptSourceBillNo } from '@marwinto/shared/documents';
import { DEFAULT_PAYMENT_METHOD, resolveReceiptWorkspaceCapability } from '@marwinto/shared/finance';
import { STORED_VALUE_TOP_UP } from '@marwinto/shared/retail';
import { REFERENCE_TYPES } from '@marwinto/shared/vocabulary';
import { getSyncWriteRequiredPermissions } from '@marwinto/shared/write-policy';
import { Receipt, ValidationError } from '../../database/index.ts';
import { assertAccountHolder } from '../../documents/index.ts';
import { bringProjectionsUpToDate } from '../../projections/index.ts';
import { findAccountHolder } from '../../reads/index.ts';
import { confirmedRetailMode } from '../../tenant-settings/index.ts';
import { drawBillNo } from '../../trading/index.ts';
import { executeAutoAllocatedReceipt, executeLinkedReceipt } from '../document-settlement/index.ts';
import { authorizeMoneyWrite } from '../money-access.ts';
import type { MoneyFlowService } from '../money-flow-service.ts';
import { findMoneyRow, findReceiptBySourceBillNo } from '../reversals/index.ts';
import type { ReceiptParams } from '../settlement-params.ts';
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

export interface ReceiptCommand extends SettlementCommand {
  readonly customerId: string;
  readonly isStoredValueTopUp?: boolean | undefined;
}

/** Answers the number of the receipt, without the prefix that its row carries. */
export async function createReceiptAdmin(
  database: Database,
  scope: FinanceScope,
  input: ReceiptCommand,
  runtime: FinanceRuntime,
): Promise<{ readonly billNo: string }> {
  const { tenantId, shopId, permissions } = scope;
  const { isStoredValueTopUp: isTopUp = false, amount } = input;
  const capability = resolveReceiptWorkspaceCapability({ permissions });
  if (isTopUp && !capability.canCreateRecharge) throw new ValidationError(MAY_NOT.topUp);
  if (!isTopUp && !capability.canCreateDebtReceipt) throw new ValidationError(MAY_NOT.collectDebts);

  const account = { tenantId, shopId, partnerType: 'customer', partnerId: input.customerId } as const;
  const customer = findAccountHolder(database, account);
  if (!customer) throw new ValidationError('请选择有效客户');
  if (!isPositiveAmount(amount)) throw new ValidationError('请填写正数收款金额');

  const params: ReceiptParams = {
    ...userOf(scope),
    billNo: isTopUp ? '' : (trimmed(input.billNo) ?? drawBillNo(database, tenantId, 'createReceipt')),
    customerId: customer.id,
    customerName: customer.name,
    amount,
    paymentMethod: input.paymentMethod || DEFAULT_PAYMENT_METHOD,
    remark: trimmed(input.remark),
    clientRequestId: trimmed(input.clientRequestId),
    billDate: isTopUp ? undefined : new Date(),
  };
  const billNo = await receive(database, runtime.money, params, input);
  await bringProjectionsUpToDate({ accounts: runtime.accounts }, scope.tenantId);
  return { billNo };
}

async function receive(
  database: Database,
  money: MoneyFlowService,
  params: ReceiptParams,
  input: ReceiptCommand,
): Promise<string> {
  const { billNo, tenantId, shopId, customerId: partnerId } = params;
  const { documentTarget, linkedOrders = [], isStoredValueTopUp, allocationMode } = input;
  if (documentTarget !== undefined) {
    const isSale = documentTarget?.orderTable === 'sales_orders';
    const isAlone = linkedOrders.length === 0 && !allocationMode && !isStoredValueTopUp;
    if (!documentTarget || !isAlone || !(isSale || documentTarget.orderTable === 'sales_exchanges')) {
      throw new ValidationError('请选择唯一一张销售单据收款');
    }
    const order = {
      orderId: documentTarget.orderId,
      billNo: documentTarget.billNo,
      unpaidAmount: documentTarget.expectedUnpaid,
      documentType: isSale ? 'sales_order' : 'sales_exchange',
    } as const;
    await executeLinkedReceipt({ money, params: { ...params, linkedOrders: [order] }, documentTarget });
    return billNo;
  }
  if (isStoredValueTopUp) {
    if (!confirmedRetailMode(tenantId)) throw new ValidationError('当前未开启储值模式，请使用收款功能');
    const topUp = await money.createStoredValueTopUp(params);
    return topUp.billNo || billNo;
  }
  if (linkedOrders.length > 0) {
    const customer = { database, tenantId, shopId, partnerId };
    const chosen = resolveChosenDocuments(customer, ['sales_orders', 'sales_exchanges'], linkedOrders);
    await executeLinkedReceipt({ money, params: { ...params, linkedOrders: chosen } });
    return billNo;
  }
  if (confirmedRetailMode(tenantId)) {
    throw new ValidationError('储值模式暂不支持桌面端无关联收款，请在移动端操作');
  }
  if (allocationMode === 'auto') await executeAutoAllocatedReceipt({ money, receipt: params });
  else await createManualReceipt(database, money, params);
  return billNo;
}

/** Receives money that settles no document. */
export async function createManualReceipt(
  database: Database,
  money: MoneyFlowService,
  params: ReceiptParams,
): Promise<void> {
  const { tenantId, shopId, customerId: partnerId, customerName: partnerName } = params;
  const permit = await money.offlineWrites.assertOfflineWriteAllowed('finance.receipt.create');
  const write = await money.resolveWriteTransaction({ kind: 'local-only' }, params);
  await write(database, {
    read: () =>
      assertAccountHolder({ database, tenantId, shopId, partnerType: 'customer', partnerId, partnerName }),
    authority: authorizeMoneyWrite(permit, params),
    writeSync: (_, transaction) => transaction.add(money.manualReceiptMoneyFlow(params)),
  });
}

/** The number may be that of the receipt, of its row, or of the row that voids it. */
export async function voidReceiptAdmin(
  database: Database,
  scope: FinanceScope,
  billNo: string,
  runtime: FinanceRuntime,
  reason = VOID_REASON,
): Promise<void> {
  const { tenantId, shopId, permissions } = scope;
  const { canVoidReceipt } = resolveReceiptWorkspaceCapability({ permissions });
  if (!canVoidReceipt) throw new ValidationError(MAY_NOT.voidReceipts);

  const source = normalizeReceiptSourceBillNo(billNo);
  const receipt = findReceiptBySourceBillNo(database, tenantId, source, shopId);
  if (receipt?.reference_type !== REFERENCE_TYPES.MANUAL_RECEIPT || receipt.amount <= 0) {
    throw new ValidationError('本门店未找到该收款单');
  }

  const required = getSyncWriteRequiredPermissions({
    table: 'receipts',
    operation: 'create',
    record: {
      referenceType: REFERENCE_TYPES.MANUAL_RECEIPT_CANCELLATION,
      receiptKind: receipt.receipt_kind,
    },
  });
  if (!hasAnyPermission(permissions, required)) {
    const isTopUp = receipt.receipt_kind === STORED_VALUE_TOP_UP;
    throw new ValidationError(isTopUp ? '当前账号无权作废储值充值单' : MAY_NOT.voidReceipts);
  }
  const cancelBillNo = buildReceiptBillNo(source, 'cancel');
  if (findMoneyRow(database, Receipt, tenantId, cancelBillNo, shopId)) {
    throw new ValidationError('该收款单已作废');
  }
  if (receipt._status !== 'synced') throw new ValidationError('仅支持作废已同步的收款单');

  await runtime.money.reverseManualReceipt({ ...userOf(scope), billNo: receipt.bill_no, remark: reason });
  await bringProjectionsUpToDate({ accounts: runtime.accounts }, scope.tenantId);
}
