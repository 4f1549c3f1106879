import { z } from 'zod';
import { amountsEqual, safeSubtract, toCents } from '../money/amount.ts';
import { fitsDecimalScale, signedDecimalAmountSchema } from '../money/stored-decimals.ts';
import type { PartnerType } from '../server-api/fields.ts';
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
  /** Absent: any. */
  readonly referenceNo?: string;
}

export const OPENING_BALANCE_SOURCES: readonly OpeningBalanceSource[] = [
  { referenceType: OPENING_BALANCE_ADJUSTMENT },
  { referenceType: 'adjustment', referenceNo: 'OPEN' },
];

/** What a flow was written for. */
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

export type OpeningBalanceAdjustmentChanges = z.infer<typeof openingBalanceAdjustmentChangesSchema>;

export interface OpeningBalanceAdjustmentDraft {
  readonly flowType: 'adjust';
  readonly referenceType: typeof OPENING_BALANCE_ADJUSTMENT;
  /** The id of the flow itself. */
  readonly referenceNo: string;
  readonly amount: number;
  readonly changes: OpeningBalanceAdjustmentChanges;
}

export type OpeningBalanceAdjustmentVerdict = 'accept' | 'stale' | 'invalid';

const openingAmountSchema = signedDecimalAmountSchema.refine(
  (amount) => fitsDecimalScale(amount, 2),
  '金额最多保留两位小数',
);

const flowIdsSchema = z.array(z.string().min(1)).refine((ids) => new Set(ids).size === ids.length);

export const openingBalanceAdjustmentChangesSchema = z.strictObject({
  openingBalance: z.object({ before: openingAmountSchema, after: openingAmountSchema }),
  openingFlowIds: z.object({ before: flowIdsSchema, after: flowIdsSchema }),
});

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

/** Throws what the text or the record breaks. */
export function parseOpeningBalanceAdjustmentChanges(changes: unknown): OpeningBalanceAdjustmentChanges {
  const record: unknown = typeof changes === 'string' ? JSON.parse(changes) : changes;
  return openingBalanceAdjustmentChangesSchema.parse(record);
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
  const { error } = openingAmountSchema.safeParse(amount);
  if (error) throw new Error(error.issues[0]?.message, { cause: error });
}

/** The basis is compared first: an adjustment of a balance that has moved since is stale, whatever it says. */
export function validateOpeningBalanceAdjustment(
  current: OpeningBalanceSnapshot,
  flow: {
    readonly flowType: string;
    readonly amount: number;
    readonly referenceNo?: string | null | undefined;
  },
  changes: unknown,
): OpeningBalanceAdjustmentVerdict {
  try {
    const { openingBalance, openingFlowIds } = parseOpeningBalanceAdjustmentChanges(changes);
    if (!sameOpeningBalanceBasis(current.flowIds, openingFlowIds.before)) return 'stale';
    if (!amountsEqual(openingBalance.before, current.openingBalance) || !flow.referenceNo) return 'invalid';

    const expected = buildOpeningBalanceAdjustment(current, openingBalance.after, flow.referenceNo);
    const isExpected =
      flow.flowType === expected.flowType &&
      amountsEqual(flow.amount, expected.amount) &&
      sameOpeningBalanceBasis(openingFlowIds.after, expected.changes.openingFlowIds.after);
    return isExpected ? 'accept' : 'invalid';
  } catch {
    // Whatever can't be read or built again was never a valid adjustment: that is the verdict, not a failure.
    return 'invalid';
  }
}
