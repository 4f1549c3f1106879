/*
 * Gathers what is needed to reconcile one partner in one shop: his balance, his open documents and
 * his allocatable sources. These three feed the plan, and the plan's totals feed the summary. It
 * only reads, so the same snapshot can be shown to a user or used as the basis of a backfill.
 */
import {
  type BackfillSettlementPlan,
  buildPartnerBalanceReconciliationSummary,
  compareSettlementCandidatesFifo,
  type PartnerBalanceReconciliationSummary,
  planBackfillSettlementAllocations,
  type SettlementCandidate,
} from '@marwinto/shared/finance';
import { queryPartnerAccountBalance } from '../../reads/index.ts';
import { type OpenDocumentsScope, readOpenDocuments, toSettlementCandidate } from '../open-documents.ts';
import { type AllocatableSource, loadAllocatablePartnerSources, type PartnerInShop } from './sources.ts';

/** A partner's balance and unpaid documents, with the money and credit that would settle them. */
export interface PartnerReconciliationSnapshot {
  /** Positive: the customer owes the shop, or the shop owes the supplier. */
  readonly partnerBalance: number;
  readonly candidates: readonly SettlementCandidate[];
  readonly sources: readonly AllocatableSource[];
  readonly plan: BackfillSettlementPlan;
  readonly summary: PartnerBalanceReconciliationSummary;
}

/** The partner's unpaid documents, the oldest first. */
export function loadPartnerUnsettledOrderCandidates({
  partnerType,
  ...scope
}: PartnerInShop): SettlementCandidate[] {
  // A partner that is not fully identified has no candidates, and no query is run for him.
  if (!scope.tenantId || !scope.shopId || !scope.partnerId) return [];
  const candidates =
    partnerType === 'customer'
      ? loadReceivableOrdersWithFacts(scope)
      : readOpenDocuments('purchase_orders', scope).map(toSettlementCandidate);
  // The sort is needed even if each table is already in order, because exchanges are appended
  // after all sales. It changes only the new array made above.
  return candidates.sort(compareSettlementCandidatesFifo);
}

/** The sales and exchanges that customers still have to pay. */
export function loadReceivableOrdersWithFacts(scope: OpenDocumentsScope): SettlementCandidate[] {
  // The result is grouped by table and not sorted; callers that need the oldest first must sort
  // it.
  return [...readOpenDocuments('sales_orders', scope), ...readOpenDocuments('sales_exchanges', scope)].map(
    toSettlementCandidate,
  );
}

export function loadPartnerReconciliationSnapshot(partner: PartnerInShop): PartnerReconciliationSnapshot {
  const partnerBalance = queryPartnerAccountBalance(partner.database, partner);
  const candidates = loadPartnerUnsettledOrderCandidates(partner);
  const sources = loadAllocatablePartnerSources(partner);
  const plan = planBackfillSettlementAllocations({ partnerBalance, candidates, sources });
  // The summary takes its totals from the plan instead of adding them up again, so the two can't
  // disagree.
  const { totalUnpaidDocs, totalUnallocatedSources } = plan;
  const summary = buildPartnerBalanceReconciliationSummary({
    partnerBalance,
    totalUnpaidDocs,
    totalUnallocatedSources,
  });
  return { partnerBalance, candidates, sources, plan, summary };
}
