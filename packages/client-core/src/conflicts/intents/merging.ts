/*
 * Joins two intents of one aggregate into one. The stronger document kind wins, conflicts and
 * their keys are appended in step, and local facts are combined. Since only one kind survives,
 * marks in the local facts record which kinds took part.
 */
import type { IntentLocalFacts, OrderIntentKind, PendingIntent } from './types.ts';

/**
 * Only the ranking counts: the higher number wins when kinds meet, so "order" with
 * "linkedSettlement" gives "linkedSettlement".
 */
const ORDER_KIND_PRIORITY: Readonly<Record<OrderIntentKind, number>> = {
  linkedSettlement: 3,
  terminalCancel: 2,
  order: 1,
};

const MERGED_ORDER_KIND_FACT_KEYS = [
  'mergedLinkedSettlementKind',
  'mergedTerminalCancelKind',
  'mergedOrderKind',
] as const;

const FACT_OF_KIND: Readonly<Record<OrderIntentKind, (typeof MERGED_ORDER_KIND_FACT_KEYS)[number]>> = {
  linkedSettlement: 'mergedLinkedSettlementKind',
  terminalCancel: 'mergedTerminalCancelKind',
  order: 'mergedOrderKind',
};

export function isOrderIntentKind(kind: PendingIntent['kind']): kind is OrderIntentKind {
  return Object.hasOwn(ORDER_KIND_PRIORITY, kind);
}

export function markMergedOrderKindPresence(intent: PendingIntent, kind: OrderIntentKind): PendingIntent {
  return { ...intent, localFacts: { ...intent.localFacts, [FACT_OF_KIND[kind]]: true } };
}

/** Merges two intents for the same aggregate. */
export function mergeIntents(existing: PendingIntent, incoming: PendingIntent): PendingIntent {
  const kind = resolveMergedOrderKind(existing.kind, incoming.kind);
  const { dirtyScope } = existing;
  return {
    ...existing,
    kind,
    conflictKeys: [...existing.conflictKeys, ...incoming.conflictKeys],
    conflicts: [...existing.conflicts, ...incoming.conflicts],
    localFacts: mergeOrderLocalFacts(existing.localFacts, incoming.localFacts),
    dirtyScope: 'billNo' in dirtyScope && isOrderIntentKind(kind) ? { ...dirtyScope, kind } : dirtyScope,
  };
}

function resolveMergedOrderKind(
  one: PendingIntent['kind'],
  other: PendingIntent['kind'],
): PendingIntent['kind'] {
  // Kinds outside the document ranking can't be compared, so the first one stays.
  if (!isOrderIntentKind(one) || !isOrderIntentKind(other)) return one;
  return ORDER_KIND_PRIORITY[other] > ORDER_KIND_PRIORITY[one] ? other : one;
}

function mergeOrderLocalFacts(one: IntentLocalFacts, other: IntentLocalFacts): IntentLocalFacts {
  const truths = [
    'isLocalCreateCollision',
    'isAmbiguousCreateCollision',
    'isRejectedMutation',
    ...MERGED_ORDER_KIND_FACT_KEYS,
  ] as const;
  // Later spreads win. The first intent's filled values go over the other's, while its empty ones
  // give way: billNo "" and tenantId "T1" merged with "SO-1" and "T2" give "SO-1" and "T1".
  return {
    ...other,
    ...Object.fromEntries(Object.entries(one).filter(([, value]) => value)),
    ...Object.fromEntries(truths.filter((fact) => one[fact] || other[fact]).map((fact) => [fact, true])),
  };
}
