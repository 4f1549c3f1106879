import { toCents } from '../money/amount.ts';
import { formatAmountCompact } from '../money/display.ts';
import type { SettlementDirection } from '../tables/manifest-entries.ts';
import type { SettlementAllocationPlan } from './allocation-planner.ts';

const WORDS = {
  receipt: {
    action: '收款',
    excess: '客户预存',
    unpaid: '待收单据',
    opening: '期初欠款',
    debtor: '客户',
    advance: '预收款',
  },
  payment: {
    action: '付款',
    excess: '供应商多付',
    unpaid: '待付采购单',
    opening: '期初应付',
    debtor: '我方',
    advance: '预付款',
  },
} as const;

/** Tells in one sentence how an automatic settlement would spread the typed amount. */
export function describeAutoSettlementPreview(
  direction: SettlementDirection,
  plan: SettlementAllocationPlan,
): string {
  const words = WORDS[direction];
  if (plan.amount <= 0) {
    const owesNothing = plan.openingDebtRemaining <= 0 && plan.totalUnpaidDocs <= 0;
    return owesNothing
      ? `当前无${words.unpaid}，${words.action}将记为${words.excess}`
      : '输入金额后将优先结清最早欠款';
  }

  const projected = toCents(plan.projectedPartnerBalance);
  const balance = formatAmountCompact(Math.abs(plan.projectedPartnerBalance));
  const covered =
    plan.coveredOpeningDebt > 0 && `抵扣${words.opening} ¥${formatAmountCompact(plan.coveredOpeningDebt)}`;
  const parts =
    projected > 0
      ? [`${words.debtor}仍欠 ¥${balance}`, covered && `先${covered}`, describePartSettlement(plan)]
      : [
          projected === 0 ? `${words.debtor}欠款将全部结清` : `将多出${words.advance} ¥${balance}`,
          covered,
          describeFullSettlement(plan),
        ];
  return [`本笔${words.action}后`, ...parts].filter(Boolean).join('，');
}

type Allocations = Pick<
  SettlementAllocationPlan,
  'allocations' | 'fullySettledCount' | 'partiallySettledCount'
>;

function describeFullSettlement({ allocations, fullySettledCount }: Allocations): string {
  if (allocations.length === 0) return '';
  return fullySettledCount > 0 ? `结清 ${fullySettledCount} 笔单据` : `冲抵 ${allocations.length} 笔单据`;
}

function describePartSettlement(plan: Allocations): string {
  const { allocations, fullySettledCount, partiallySettledCount } = plan;
  if (allocations.length === 0) return '';
  const left = formatAmountCompact(allocations.find(({ fullySettled }) => !fullySettled)?.unpaidAfter ?? 0);
  if (partiallySettledCount === 0) return `结清 ${fullySettledCount} 笔欠款`;
  if (allocations.length === 1) return `冲抵 1 笔欠款（该笔还欠 ¥${left}）`;
  if (partiallySettledCount > 1) {
    return `优先结清 ${fullySettledCount} 笔欠款，另有 ${partiallySettledCount} 笔结清部分`;
  }
  return fullySettledCount > 0
    ? `优先结清最早 ${fullySettledCount} 笔欠款，另 1 笔还欠 ¥${left}`
    : `优先冲抵 ${allocations.length} 笔欠款（1 笔还欠 ¥${left}）`;
}
