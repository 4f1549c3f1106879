import { safeSubtract, toCents } from '../money/amount.ts';
import { fitsDecimalBounds, fitsDecimalScale, getDecimalMax } from '../money/decimal-bounds.ts';
import type { PartnerType } from '../vocabulary/codes.ts';
import { partnerArBalanceFromCents } from './partner-balance.ts';

/**
 * What a partner and the shop owed each other when the partner was taken on. It is the sum of the flows that name it
 * as their source, so several devices can adjust it: an adjustment says which flows it was made on.
 */

export const OPENING_BALANCE_ADJUSTMENT = 'opening_balance_correction';
export const OPENING_BALANCE_RESOURCE = 'opening_balance_adjustment';
export const OPENING_BALANCE_STALE_MESSAGE = '期初已被其他设备修改，本次调整未保存，请重新修改';
export const OPENING_BALANCE_PENDING_MESSAGE = '期初调整待同步，请先完成同步后再修改';

interface OpeningBalanceSource {
  readonly referenceType: string;
  /** When absent, any reference number will do. */
  readonly referenceNo?: string;
}

export const OPENING_BALANCE_SOURCES: readonly OpeningBalanceSource[] = [
  { referenceType: OPENING_BALANCE_ADJUSTMENT },
  { referenceType: 'adjustment', referenceNo: 'OPEN' },
];

/** The document or adjustment that a flow was written for. */
export interface FlowReference {
  readonly referenceType?: string | null | undefined;
  readonly referenceNo?: string | null | undefined;
}

export interface OpeningBalanceScope {
  readonly tenantId: string;
  readonly shopId: string;
  readonly partnerType: PartnerType;
  readonly partnerId: string;
}

export interface OpeningBalanceFlow extends FlowReference {
  readonly id: string;
  readonly tenantId: string;
  readonly shopId: string;
  readonly partnerType: string;
  readonly partnerId: string;
  readonly amount: number;
  readonly isDeleted?: boolean | null | undefined;
}

export interface OpeningBalanceSnapshot extends OpeningBalanceScope {
  /** Positive: the customer owes the shop, or the shop owes the supplier. */
  readonly openingBalance: number;
  /** The flows that it is the sum of, in the order of their ids. */
  readonly flowIds: readonly string[];
}

interface BeforeAndAfter<Value> {
  readonly before: Value;
  readonly after: Value;
}

export interface OpeningBalanceAdjustmentChanges {
  readonly openingBalance: BeforeAndAfter<number>;
  readonly openingFlowIds: BeforeAndAfter<readonly string[]>;
}

export interface OpeningBalanceAdjustmentDraft {
  readonly flowType: 'adjust';
  readonly referenceType: typeof OPENING_BALANCE_ADJUSTMENT;
  /** The id of the flow itself. */
  readonly referenceNo: string;
  readonly amount: number;
  readonly changes: OpeningBalanceAdjustmentChanges;
}

export function openingBalancePermission(partnerType: PartnerType): string {
  return partnerType === 'customer' ? 'customer.edit' : 'goods.purchase.manage_supplier';
}

export function openingBalanceLogAction(partnerType: PartnerType): string {
  return `adjust_${partnerType}_opening_balance`;
}

export function isOpeningBalanceSource(flow: FlowReference): boolean {
  return OPENING_BALANCE_SOURCES.some(
    ({ referenceType, referenceNo }) =>
      flow.referenceType === referenceType && (referenceNo === undefined || flow.referenceNo === referenceNo),
  );
}

export function sameOpeningBalanceBasis(left: readonly string[], right: readonly string[]): boolean {
  if (left.length !== right.length) return false;
  const sorted = right.toSorted();
  return left.toSorted().every((id, index) => id === sorted[index]);
}

export function buildOpeningBalanceSnapshot(
  scope: OpeningBalanceScope,
  flows: readonly OpeningBalanceFlow[],
): OpeningBalanceSnapshot {
  const sources = flows.filter(
    (flow) =>
      !flow.isDeleted &&
      flow.tenantId === scope.tenantId &&
      flow.shopId === scope.shopId &&
      flow.partnerType === scope.partnerType &&
      flow.partnerId === scope.partnerId &&
      isOpeningBalanceSource(flow),
  );
  const cents = sources.reduce((sum, { amount }) => sum + toCents(amount), 0);
  return {
    ...scope,
    openingBalance: partnerArBalanceFromCents(cents, scope.partnerType),
    flowIds: sources.map(({ id }) => id).toSorted(),
  };
}

export function buildOpeningBalanceAdjustment(
  { partnerType, openingBalance, flowIds }: OpeningBalanceSnapshot,
  target: number,
  flowId: string,
): OpeningBalanceAdjustmentDraft {
  assertOpeningAmount(target);
  const delta = safeSubtract(target, openingBalance);
  assertOpeningAmount(delta);
  if (delta === 0) throw new Error('期初金额没有变化');
  if (flowIds.includes(flowId)) throw new Error('调整记录 ID 已存在');

  return {
    flowType: 'adjust',
    referenceType: OPENING_BALANCE_ADJUSTMENT,
    referenceNo: flowId,
    amount: partnerType === 'customer' ? delta : -delta,
    changes: {
      openingBalance: { before: openingBalance, after: target },
      openingFlowIds: { before: flowIds.toSorted(), after: [...flowIds, flowId].toSorted() },
    },
  };
}

function assertOpeningAmount(amount: number): void {
  const fault = findOpeningAmountFault(amount);
  if (fault !== undefined) throw new Error(fault);
}

/** Why a number can't be stored as an opening balance, in words that the user can read. */
export function findOpeningAmountFault(amount: number): string | undefined {
  if (Number.isNaN(amount)) return '金额必须是数字';
  if (!fitsDecimalBounds(amount, 15, 2)) return `金额超出允许范围（最大 ${getDecimalMax(15, 2)}）`;
  return fitsDecimalScale(amount, 2) ? undefined : '金额最多保留两位小数';
}
