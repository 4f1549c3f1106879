import type { SettlementCandidate } from '../finance/allocation-planner.ts';
import type { BackfillSettlementPlan } from '../finance/credit-planner.ts';
import type { OpeningBalanceSnapshot } from '../finance/opening-balance.ts';
import type { PaymentMethod } from '../vocabulary/codes.ts';
import type { DocumentSettlementTarget } from './sales.ts';

interface MoneyInput {
  /** Above 0. */
  readonly amount: number;
  readonly paymentMethod?: PaymentMethod;
  readonly clientRequestId: string;
}

/** At most one of `isStoredValueTopUp`, `allocationMode` and `documentTarget`. */
export interface ReceiptInput extends MoneyInput {
  readonly customerId: string;
  readonly remark?: string;
  readonly isStoredValueTopUp?: boolean;
  readonly allocationMode?: 'auto';
  readonly documentTarget?: DocumentSettlementTarget;
}

/** At most one of `allocationMode` and `documentTarget`. */
export interface PaymentInput extends MoneyInput {
  readonly supplierId: string;
  readonly remark?: string;
  readonly allocationMode?: 'auto';
  readonly documentTarget?: DocumentSettlementTarget;
}

export interface ExpenseInput extends MoneyInput {
  readonly expenseType: string;
  readonly payee?: string;
  readonly description?: string;
}

export const FINANCE_WRITE_ACTION_KINDS = [
  'createReceipt',
  'voidReceiptDoc',
  'createPayment',
  'voidPaymentDoc',
  'createExpense',
  'voidExpenseDoc',
] as const;
export type FinanceWriteActionKind = (typeof FINANCE_WRITE_ACTION_KINDS)[number];

/** The answer of each write of money. */
export interface FinanceReceipt {
  readonly action: FinanceWriteActionKind;
  /** For a new receipt or payment, the number without the prefix that its row carries. */
  readonly billNo: string;
  readonly clientRequestId?: string;
  /** Epoch milliseconds. */
  readonly committedAt: number;
}

export interface AllocatedOrder {
  readonly orderBillNo: string;
  readonly amount: number;
}

interface MoneyListItem {
  readonly billNo: string;
  readonly amount: number;
  readonly paymentMethod: string;
  readonly cancelled: boolean;
  readonly synced: boolean;
  readonly canVoid: boolean;
}

export interface ManualReceiptListItem extends MoneyListItem {
  readonly customerId: string;
  readonly customerName: string;
  /** Epoch milliseconds, as the dates of the other two. */
  readonly receiptDate: number;
  readonly receiptKind: string | null;
  readonly receiptLabel: string | null;
  readonly remark: string | null;
  readonly allocations: readonly AllocatedOrder[];
}

export interface ManualPaymentListItem extends MoneyListItem {
  readonly supplierId: string;
  readonly supplierName: string;
  readonly paymentDate: number;
  readonly remark: string | null;
  readonly allocations: readonly AllocatedOrder[];
}

export interface ExpenseListItem extends MoneyListItem {
  readonly expenseType: string;
  readonly expenseDate: number;
  readonly payee: string | null;
  readonly description: string | null;
}

export type FlowDocumentKind = 'receipt' | 'payment' | 'expense';

export interface FlowDocumentRequest {
  readonly documentKind: FlowDocumentKind;
  readonly id: string;
  readonly allShops?: boolean;
}

/** A receipt, payment or expense behind a flow of a report. */
export interface FlowDocument {
  readonly billNo: string;
  readonly amount: number;
  readonly method?: string;
  /** The customer, the supplier or the payee. */
  readonly partner?: string;
  readonly remark?: string;
  /** Absent for expenses. */
  readonly referenceNo?: string;
}

export interface ReconciliationPreview {
  readonly canExecute: boolean;
  readonly plan: BackfillSettlementPlan;
  readonly balance: number;
}

export interface ReconciliationResult {
  readonly allocatedCount: number;
  readonly settledOrderCount: number;
  readonly totalAllocated: number;
}

export interface SettlementPreviewAnswer {
  readonly retail: boolean;
  readonly balance: number;
  readonly candidates: readonly SettlementCandidate[];
}

export interface PartnerOpeningBalance {
  readonly snapshot: OpeningBalanceSnapshot;
  readonly partnerName: string;
  /** An adjustment of this device that has not reached the server. */
  readonly pendingId?: string | null;
  readonly hasUnsyncedSources: boolean;
}

export interface OpeningBalanceAdjustment {
  readonly adjustmentId: string;
  readonly partnerName: string;
  readonly openingBalance: number;
}

export type { BackfillSettlementPlan, OpeningBalanceSnapshot, SettlementCandidate };
