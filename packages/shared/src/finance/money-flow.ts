import { resolveReferenceTypeForAction } from '../documents/cancellation.ts';
import { normalizeZero } from '../money/decimal.ts';

/** `cancel` writes the row that reverses an earlier `create`. */
export type FlowAction = 'create' | 'cancel';

/**
 * One signed row of what a partner and the shop owe each other. A customer's balance is the sum of its flows
 * (positive: the customer owes); what the shop owes a supplier is minus the sum of its flows.
 */
export interface ArFlowRecord {
  readonly id: string;
  readonly tenantId: string;
  readonly shopId: string;
  readonly partnerType: string;
  readonly partnerId: string;
  readonly flowType: string;
  readonly amount: number;
  readonly referenceType: string;
  readonly referenceNo: string;
  readonly remark: string;
  readonly operatedBy: string;
  readonly occurredAt?: Date;
  readonly operatedAt?: Date;
  readonly createdAt?: Date;
  readonly lastModified?: Date;
  readonly isDeleted?: boolean;
}

/** One signed row of a partner's prepaid wallet: positive raises the balance. */
export interface WalletFlowRecord extends ArFlowRecord {
  /** The part of a deposit that was paid in; a deposit's amount is this plus `creditAmount`. */
  readonly depositAmount?: number;
  /** The part of a deposit that was given without payment. */
  readonly creditAmount?: number;
}

/** A rule that only a programming error can break. */
export class InvariantError extends Error {
  override readonly name = 'InvariantError';

  constructor(message: string) {
    super(`[Invariant Violation] ${message}`);
  }
}

export function invariant(condition: unknown, message: string): asserts condition {
  if (!condition) throw new InvariantError(message);
}

interface SignRule {
  readonly sign: 1 | -1;
  readonly effect: string;
}

const CUSTOMER_SIGN_RULES: ReadonlyMap<string, SignRule> = new Map([
  ['receivable', { sign: 1, effect: 'AR increase' }],
  ['refund_in', { sign: 1, effect: 'AR increase' }],
  ['receipt', { sign: -1, effect: 'AR decrease' }],
  ['consume', { sign: -1, effect: 'AR decrease' }],
]);

const SUPPLIER_SIGN_RULES: ReadonlyMap<string, SignRule> = new Map([
  ['payable', { sign: -1, effect: 'AP increase' }],
  ['refund_out', { sign: -1, effect: 'AP increase' }],
  ['payment', { sign: 1, effect: 'AP decrease' }],
  ['deposit', { sign: 1, effect: 'AP decrease' }],
]);

const WALLET_SIGN_RULES: ReadonlyMap<string, SignRule> = new Map([
  ['consume', { sign: -1, effect: 'balance decrease' }],
  ['deposit', { sign: 1, effect: 'balance increase' }],
  ['refund_in', { sign: 1, effect: 'balance increase' }],
]);

/** Exchange cancellations end in `_cancel` and don't flip: their flow type follows the sign instead. */
const FLIPPING_REFERENCE = 'cancellation';

export function validateArFlowSign(
  partnerType: string,
  flowType: string,
  amount: number,
  referenceType?: string | null,
): void {
  const isCustomer = partnerType === 'customer';
  const rule = (isCustomer ? CUSTOMER_SIGN_RULES : SUPPLIER_SIGN_RULES).get(flowType);
  if (!rule) return;
  const direction = referenceType?.includes(FLIPPING_REFERENCE) ? -rule.sign : rule.sign;
  invariant(amount * direction >= 0, signMessage(isCustomer ? 'Customer' : 'Supplier', flowType, rule));
}

function validateWalletFlowSign(flowType: string, amount: number): void {
  const rule = WALLET_SIGN_RULES.get(flowType);
  if (rule && amount * rule.sign < 0) throw new Error(signMessage('Wallet', flowType, rule));
}

function signMessage(owner: string, flowType: string, { sign, effect }: SignRule): string {
  return `${owner} ${flowType} amount must be ${sign > 0 ? 'positive' : 'negative'} (${effect})`;
}

const directed =
  (direction: 1 | -1) =>
  (amount: number, action: FlowAction = 'create'): number =>
    withCancel(Math.abs(amount) * direction, action);

/** Signs an amount by what it means; the sign that it came with is ignored. */
export const MoneyDirection = {
  CustomerReceivable: directed(1),
  CustomerReceipt: directed(-1),
  SupplierPayable: directed(-1),
  SupplierPayment: directed(1),
  WalletDeposit: directed(1),
  WalletConsume: directed(-1),
} as const;

export function withCancel(amount: number, action: FlowAction): number {
  return normalizeZero(action === 'cancel' ? -amount : amount);
}

export function cancelAwareRefType(baseType: string, action: FlowAction): string {
  return resolveReferenceTypeForAction(baseType, action);
}

export function resolveArFlowType(partnerType: string, amount: number): string {
  if (partnerType === 'customer') return amount >= 0 ? 'receivable' : 'receipt';
  return amount >= 0 ? 'payment' : 'payable';
}

/** A wallet flow is reversed by an adjustment, never by a flow of its own type. */
export function resolveReversibleWalletFlow(
  createFlowType: string,
  action: FlowAction = 'create',
  absoluteAmount: number,
): { readonly flowType: string; readonly amount: number } {
  const created = Math.abs(absoluteAmount) * (createFlowType === 'consume' ? -1 : 1);
  return { flowType: action === 'cancel' ? 'adjust' : createFlowType, amount: withCancel(created, action) };
}

type Unsaved<Flow> = Omit<Flow, 'id'>;
type Operated<Flow> = Flow & { readonly operatedAt: Date };

/** Refuses a flow whose sign contradicts its type, before anything is written. */
export const MoneyFlowBuilder = {
  buildArFlow<Flow extends Unsaved<ArFlowRecord>>(params: Flow, now = new Date()): Operated<Flow> {
    validateArFlowSign(params.partnerType, params.flowType, params.amount, params.referenceType);
    return { ...params, operatedAt: params.operatedAt ?? now };
  },

  buildWalletFlow<Flow extends Unsaved<WalletFlowRecord>>(params: Flow, now = new Date()): Operated<Flow> {
    validateWalletFlowSign(params.flowType, params.amount);
    return { ...params, operatedAt: params.operatedAt ?? now };
  },
} as const;
