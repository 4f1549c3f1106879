import { matchesPermission } from '../access/permissions.ts';
import { toCents } from '../money/amount.ts';
import { formatAmountCompact } from '../money/display.ts';
import { isRetailTopUpPaymentMethod, RETAIL_TOP_UP_PAYMENT_METHODS } from '../retail/settlement.ts';
import type { SettlementDirection } from '../tables/manifest-entries.ts';
import { PAYMENT_METHODS } from '../vocabulary/codes.ts';
import type { SettlementAllocationMode } from './allocation-planner.ts';
import { DEFAULT_PAYMENT_METHOD, type RetailMode } from './checkout-methods.ts';
import type { SubmitGuardNotice } from './checkout-policy.ts';

export const MANUAL_RECEIPT_PAYMENT_METHODS = Object.values(PAYMENT_METHODS);
export const RETAIL_RECEIPT_DISABLED_MESSAGE = '零售模式不支持挂账收款，请使用「客户充值」或先关闭零售模式';

export interface ReceiptWorkspaceCapability {
  readonly canCreateDebtReceipt: boolean;
  readonly canCreateRecharge: boolean;
  readonly canCreateForCurrentMode: boolean;
  readonly canAccessReceiptWorkspace: boolean;
  readonly canListManualReceipts: boolean;
  readonly canReadFinanceCustomers: boolean;
  readonly canPreviewReceiptSettlement: boolean;
  readonly canVoidReceipt: boolean;
  readonly isRetailTopUp: boolean;
  readonly requiredPermissionForCurrentMode: 'customer.recharge' | 'sales.final_payment';
  readonly allowedPaymentMethods: readonly string[];
  readonly shouldResetPaymentMethod: (method: string) => boolean;
}

/** An absent list of permissions grants everything, an empty one nothing. */
export function resolveReceiptWorkspaceCapability(input: {
  readonly permissions?: readonly string[] | undefined;
  readonly retailMode?: RetailMode;
  readonly isSuperAdmin?: boolean | undefined;
}): ReceiptWorkspaceCapability {
  const { permissions, retailMode, isSuperAdmin } = input;
  const may = (permission: string) =>
    isSuperAdmin === true || permissions === undefined || matchesPermission(permissions, permission);
  const canCreateDebtReceipt = may('sales.final_payment');
  const canCreateRecharge = may('customer.recharge');
  const canAccessReceiptWorkspace = canCreateDebtReceipt || canCreateRecharge;
  const isRetailTopUp = retailMode === true;
  const canCreateInMode = isRetailTopUp ? canCreateRecharge : canCreateDebtReceipt;
  return {
    canCreateDebtReceipt,
    canCreateRecharge,
    canCreateForCurrentMode: typeof retailMode === 'boolean' ? canCreateInMode : canAccessReceiptWorkspace,
    canAccessReceiptWorkspace,
    canListManualReceipts: canAccessReceiptWorkspace || may('sales.view'),
    canReadFinanceCustomers: canAccessReceiptWorkspace || may('customer.view'),
    canPreviewReceiptSettlement: isRetailTopUp ? canAccessReceiptWorkspace : canCreateDebtReceipt,
    canVoidReceipt: canAccessReceiptWorkspace,
    isRetailTopUp,
    requiredPermissionForCurrentMode: isRetailTopUp ? 'customer.recharge' : 'sales.final_payment',
    allowedPaymentMethods: isRetailTopUp ? RETAIL_TOP_UP_PAYMENT_METHODS : MANUAL_RECEIPT_PAYMENT_METHODS,
    shouldResetPaymentMethod: (method) => isRetailTopUp && !isRetailTopUpPaymentMethod(method),
  };
}

export interface ReceiptCreatePolicy {
  readonly retailEnabled: boolean;
  readonly isRetailTopUp: boolean;
  readonly shouldComputeAutoPlan: boolean;
  readonly canFillFullBalance: boolean;
}

interface SettlementContext {
  readonly direction: SettlementDirection;
  readonly retailMode?: RetailMode;
}

export function deriveReceiptCreatePolicy(
  input: SettlementContext & { readonly partnerBalance?: number | null | undefined },
): ReceiptCreatePolicy {
  const shouldComputeAutoPlan = input.direction === 'payment' || input.retailMode === false;
  return {
    retailEnabled: input.retailMode === true,
    isRetailTopUp: isRetailReceipt(input),
    shouldComputeAutoPlan,
    canFillFullBalance: shouldComputeAutoPlan && toCents(input.partnerBalance ?? 0) > 0,
  };
}

function isRetailReceipt({ direction, retailMode }: SettlementContext): boolean {
  return direction === 'receipt' && retailMode === true;
}

export interface ReceiptSubmitSettlement {
  readonly isRetailTopUp: boolean;
  readonly paymentMethod: string;
  readonly amount: number;
  readonly allocationMode: SettlementAllocationMode | undefined;
}

export function resolveReceiptSubmitSettlement(
  input: SettlementContext & {
    readonly paymentMethod: string;
    readonly amount: number;
    readonly allocationMode?: SettlementAllocationMode | undefined;
    readonly fallbackPaymentMethod?: string | undefined;
  },
): ReceiptSubmitSettlement {
  const { paymentMethod, amount, allocationMode, fallbackPaymentMethod = DEFAULT_PAYMENT_METHOD } = input;
  if (isRetailReceipt(input)) {
    const topUpMethod = isRetailTopUpPaymentMethod(paymentMethod) ? paymentMethod : fallbackPaymentMethod;
    return { isRetailTopUp: true, paymentMethod: topUpMethod, amount, allocationMode: undefined };
  }
  const defaultMode = input.direction === 'receipt' ? 'auto' : undefined;
  return { isRetailTopUp: false, paymentMethod, amount, allocationMode: allocationMode ?? defaultMode };
}

/** A receipt waits for the retail setting: it decides what the receipt is. */
export function evaluateReceiptCreateSubmitGuard({
  direction,
  retailMode,
}: SettlementContext): SubmitGuardNotice | undefined {
  if (direction !== 'receipt' || retailMode !== undefined) return undefined;
  return { title: '请稍候', message: '正在同步零售模式设置，请稍后再试' };
}

export function resolveReceiptFillBalancePatch(
  amount: number,
  partnerId: string | null | undefined,
): { readonly text: string; readonly fullBalancePartnerId: string } | undefined {
  return partnerId ? { text: formatAmountCompact(amount), fullBalancePartnerId: partnerId } : undefined;
}

export function canShowSingleDocumentSettlementAction(
  input: SettlementContext & {
    readonly isCancelled: boolean;
    readonly hasPermission: boolean;
    readonly partnerDeleted: boolean;
    readonly unpaidAmount: number;
  },
): boolean {
  if (input.isCancelled || !input.hasPermission || input.partnerDeleted) return false;
  return !isRetailReceipt(input) && toCents(input.unpaidAmount) > 0;
}

export type SingleDocumentSettlementVerdict =
  { readonly ok: true } | ({ readonly ok: false } & SubmitGuardNotice);

export function validateSingleDocumentSettlementInput(
  input: SettlementContext & { readonly amount: number; readonly maxUnpaidAmount: number },
): SingleDocumentSettlementVerdict {
  const notice = singleDocumentNotice(input, toCents(input.amount), toCents(input.maxUnpaidAmount));
  return notice ? { ok: false, ...notice } : { ok: true };
}

function singleDocumentNotice(
  input: SettlementContext & { readonly maxUnpaidAmount: number },
  amount: number,
  unpaid: number,
): SubmitGuardNotice | undefined {
  const waiting = evaluateReceiptCreateSubmitGuard(input);
  if (waiting) return waiting;
  if (isRetailReceipt(input)) return { title: '暂不可收款', message: RETAIL_RECEIPT_DISABLED_MESSAGE };
  if (amount <= 0) return { title: '请输入金额', message: '金额必须大于 0' };
  if (unpaid <= 0) return { title: '单据已结清', message: '当前单据已结清，无需重复操作' };
  if (amount <= unpaid) return undefined;
  const [verb, page] = input.direction === 'receipt' ? ['收', '客户页'] : ['付', '供应商页'];
  const most = formatAmountCompact(input.maxUnpaidAmount);
  return { title: '金额超出未结金额', message: `最多可${verb}本单未结 ¥${most}，多单合并请从${page}操作` };
}
