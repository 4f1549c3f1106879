import type { Bill, RowWriter, ShopRow } from '@marwinto/local-server/books';
import { buildPaymentBillNo } from '@marwinto/shared/documents';
import {
  cancelAwareRefType,
  type FlowAction,
  MoneyDirection,
  MoneyFlowBuilder,
  withCancel,
} from '@marwinto/shared/finance';
import type { LedgerAllocationRow } from '@marwinto/shared/ledger';
import { REFERENCE_TYPES } from '@marwinto/shared/vocabulary';
import type { Supplier } from './partners.ts';

/** The rows of money between the shop and its suppliers, for which there is no ledger compiler. */

export interface SupplierSettlement {
  readonly supplier: Supplier;
  readonly finalAmount: number;
  readonly paidAmount: number;
  readonly paymentMethod: string;
}

interface SupplierFlow {
  readonly flowType: 'payable' | 'payment';
  readonly amount: number;
  readonly referenceType: string;
  readonly remark: string;
}

export interface SupplierAllocation {
  readonly billNo: string;
  readonly allocatedAmount: number;
}

const REVERSAL = '[作废红冲] ';

/** The shop owes the whole purchase, and what is paid with it comes off again. */
export function purchaseMoney(
  write: RowWriter,
  bill: Bill,
  action: FlowAction,
  { supplier, finalAmount, paidAmount, paymentMethod }: SupplierSettlement,
): ShopRow[] {
  const referenceType = cancelAwareRefType(REFERENCE_TYPES.PURCHASE, action);
  const [prefix, owed, paid] =
    action === 'create' ? ['', '应付增加', '实付冲销'] : [REVERSAL, '应付减少', '实付回退'];
  const debt = accountRow(write, bill, supplier, {
    flowType: 'payable',
    amount: MoneyDirection.SupplierPayable(finalAmount, action),
    referenceType,
    remark: `${prefix}进货单 ${bill.billNo} ${owed}`,
  });
  if (paidAmount === 0) return [debt];
  const amount = MoneyDirection.SupplierPayment(paidAmount, action);
  return [
    debt,
    paymentRow(write, bill, action, { supplier, amount, paymentMethod, referenceType, remark: prefix }),
    accountRow(write, bill, supplier, {
      flowType: 'payment',
      amount,
      referenceType,
      remark: `${prefix}进货单 ${bill.billNo} ${paid}`,
    }),
  ];
}

export function returnMoney(
  write: RowWriter,
  bill: Bill,
  action: FlowAction,
  supplier: Supplier,
  totalAmount: number,
): ShopRow[] {
  const [prefix, purpose] = action === 'create' ? ['', '冲减应付'] : [REVERSAL, '应付恢复'];
  const flow = accountRow(write, bill, supplier, {
    flowType: 'payment',
    amount: withCancel(totalAmount, action),
    referenceType: cancelAwareRefType(REFERENCE_TYPES.PURCHASE_RETURN, action),
    remark: `${prefix}采购退货单 ${bill.billNo} ${purpose}`,
  });
  return [flow];
}

export function accountRow(write: RowWriter, bill: Bill, supplier: Supplier, flow: SupplierFlow): ShopRow {
  return write.account(
    bill,
    MoneyFlowBuilder.buildArFlow({
      ...flow,
      tenantId: bill.tenantId,
      shopId: bill.shopId,
      partnerType: 'supplier' as const,
      partnerId: supplier.id,
      referenceNo: bill.billNo,
      operatedBy: bill.operatedBy,
      occurredAt: bill.billDate,
      operatedAt: bill.billDate,
    }),
  );
}

export function paymentRow(
  write: RowWriter,
  bill: Bill,
  action: FlowAction,
  payment: {
    readonly supplier: Supplier;
    readonly amount: number;
    readonly paymentMethod: string;
    readonly referenceType: string;
    /** The documents that the payment settles, where it is not part of one. */
    readonly referenceNo?: string;
    readonly remark: string;
  },
): ShopRow {
  return write.payment(bill, {
    bill_no: buildPaymentBillNo(bill.billNo, action),
    supplier_id: payment.supplier.id,
    supplier_name: payment.supplier.name,
    amount: payment.amount,
    payment_method: payment.paymentMethod,
    reference_type: payment.referenceType,
    reference_no: payment.referenceNo ?? bill.billNo,
    remark: payment.remark,
  });
}

/** How a payment or a return is put on open purchases, or taken off them again. */
export function allocationsOf(
  bill: Bill,
  action: FlowAction,
  allocations: readonly SupplierAllocation[],
): LedgerAllocationRow[] {
  return allocations
    .filter(({ allocatedAmount }) => allocatedAmount > 0)
    .map(({ billNo, allocatedAmount }) => ({
      tenantId: bill.tenantId,
      shopId: bill.shopId,
      orderTable: 'purchase_orders',
      orderBillNo: billNo,
      action,
      sourceBillNo: bill.billNo,
      amount: withCancel(allocatedAmount, action),
      operatedBy: bill.operatedBy,
    }));
}
