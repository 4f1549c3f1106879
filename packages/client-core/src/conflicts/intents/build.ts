/*
 * Groups sync conflicts into pending intents, one for each aggregate key, so that what concerns
 * one document is decided once. Each conflict gets a kind, is wrapped by the builders next door,
 * and is folded into a map where an equal key leads to a merge. The map is also read while it
 * grows: a refused allocation looks there for its document, so the order of the conflicts matters.
 * A last pass moves refused rows into the documents whose numbers collide.
 */
import type { Database } from '@marwinto/object-store';
import { keysToSnakePlain, type RejectedMutation, type SyncConflict } from '@marwinto/shared/sync';
import { textOf } from '@marwinto/shared/text';
import { orderKeysFromRecord, ownOrderKey, type StoredColumns } from '../orders/aggregate/index.ts';
import {
  buildOrderConflictFacts,
  classifyOrderIntentKindFromFacts,
  type OrderConflictFacts,
} from '../orders/cases/index.ts';
import {
  isDocumentTerminalCancelCandidate,
  normalizeDocumentTerminalCancelConflict,
} from '../orders/terminal-cancel/index.ts';
import {
  detectLinkedSettlementConflictCase,
  isSourceCapAllocationRejectedConflict,
  isSourceCapOrderRejectedConflict,
} from '../settlements/linked/index.ts';
import { buildOrderBillAggregateKey, buildSingleConflictIntent } from './identities.ts';
import { markMergedOrderKindPresence, mergeIntents } from './merging.ts';
import { buildRejectedMutationIntent } from './rejections.ts';
import type { OrderIntentKind, PendingIntent } from './types.ts';

type Intents = ReadonlyMap<string, PendingIntent>;

/** Gathers the conflicts that have to be decided together. */
export function buildPendingIntents(database: Database, conflicts: readonly SyncConflict[]): PendingIntent[] {
  const intents = new Map<string, PendingIntent>();
  // Refused allocations come last: they go with their document, which has to be known by then.
  const isLate = (conflict: SyncConflict) => isSourceCapAllocationRejectedConflict(conflict);
  // Both filters keep the relative order: an allocation A followed by documents B and C is handled
  // as B, C, A.
  const ordered = [...conflicts.filter((conflict) => !isLate(conflict)), ...conflicts.filter(isLate)];
  for (const conflict of ordered) {
    const intent = buildIntent(database, conflict, intents);
    const known = intents.get(intent.aggregateKey);
    // Setting a known key again leaves it at its old place in the map, so intents come out in the
    // order in which their aggregates first appeared.
    intents.set(intent.aggregateKey, known ? mergeIntents(known, intent) : intent);
  }
  return joinRefusalsOfCollidingDocuments(database, intents);
}

function buildIntent(database: Database, conflict: SyncConflict, grouped: Intents): PendingIntent {
  if (conflict.type === 'rejected_mutation') {
    // The source cap builder gives undefined for refusals that aren't its case, and these get the
    // general treatment.
    return (
      buildSourceCapIntent(database, conflict, grouped) ?? buildRejectedMutationIntent(database, conflict)
    );
  }
  // The kind passed here isn't final for a unique constraint merge: the builder looks at the
  // conflict's type first and makes it "lww".
  if (conflict.type === 'unique_constraint_merge' || conflict.entityType === 'product') {
    return buildSingleConflictIntent(conflict, 'product');
  }
  return buildOrderIntent(database, conflict, classifyOrderIntentKind(database, conflict));
}

/** A document that takes more than its source can give is settled anew, with its allocations. */
function buildSourceCapIntent(
  database: Database,
  conflict: RejectedMutation,
  grouped: Intents,
): PendingIntent | undefined {
  if (isSourceCapOrderRejectedConflict(conflict)) {
    return detectLinkedSettlementConflictCase(database, conflict)
      ? buildOrderIntent(database, conflict, 'linkedSettlement')
      : undefined;
  }
  // Any other refusal leaves here, so the lines below deal with allocations alone.
  if (!isSourceCapAllocationRejectedConflict(conflict)) return undefined;
  const paired = grouped.get(readAllocationOrderTarget(database, conflict) ?? '');
  // An allocation joins only a document that already counts as a linked settlement. Otherwise it
  // is treated as an ordinary refusal, even if its document is in the map.
  if (paired?.kind !== 'linkedSettlement') return undefined;
  const { aggregateKey, dirtyScope } = paired;
  // The allocation's own facts are cleared, as they could fill gaps in the document's facts on
  // merging. Its key and scope give way to the document's, which is what makes the caller merge
  // the two.
  const intent = { ...buildSingleConflictIntent(conflict, 'linkedSettlement'), localFacts: {} };
  return markMergedOrderKindPresence({ ...intent, aggregateKey, dirtyScope }, 'linkedSettlement');
}

function buildOrderIntent(database: Database, conflict: SyncConflict, kind: OrderIntentKind): PendingIntent {
  const facts = buildOrderConflictFacts(database, conflict);
  // The facts replace those of the single intent rather than adding to them. Without a snapshot,
  // the local side keeps just the mark of its kind.
  const intent = {
    ...buildSingleConflictIntent(conflict, kind),
    localFacts: facts ? orderLocalFactsFromSnapshot(facts) : {},
    serverFacts: facts ? { isServerTerminalCancel: facts.isServerTerminalCancel } : {},
  };
  return markMergedOrderKindPresence(intent, kind);
}

function orderLocalFactsFromSnapshot(facts: OrderConflictFacts): PendingIntent['localFacts'] {
  const { billNo, tenantId, isLocalCreateCollision, isAmbiguousCreateCollision } = facts;
  return { billNo, tenantId, isLocalCreateCollision, isAmbiguousCreateCollision };
}

function classifyOrderIntentKind(database: Database, conflict: SyncConflict): OrderIntentKind {
  // The check for a terminal cancel comes before that for a linked settlement, so a single
  // conflict that fits both is a "terminalCancel". The priorities used in merging rank these two
  // the other way round, but they apply only between separate intents.
  if (
    isDocumentTerminalCancelCandidate(conflict) &&
    normalizeDocumentTerminalCancelConflict(database, conflict)
  ) {
    return 'terminalCancel';
  }
  if (detectLinkedSettlementConflictCase(database, conflict)) return 'linkedSettlement';
  const facts = buildOrderConflictFacts(database, conflict);
  return facts ? classifyOrderIntentKindFromFacts(conflict, facts) : 'order';
}

/** The aggregate key of the document that a refused allocation pays. */
function readAllocationOrderTarget(database: Database, conflict: RejectedMutation): string | undefined {
  const row = refusedRow(database, conflict, 'order_bill_no');
  // All three values come from the same row, and one that is missing means no target, so no key is
  // built from half a name.
  const [tenantId, orderTable, billNo] = [row?.tenant_id, row?.order_table, row?.order_bill_no].map(textOf);
  return tenantId && orderTable && billNo
    ? buildOrderBillAggregateKey(orderTable, tenantId, billNo)
    : undefined;
}

/** The row as it was pushed, or as it is here when the pushed one says too little. */
function refusedRow(
  database: Database,
  { table, recordId, localRecord }: RejectedMutation,
  column: string,
): StoredColumns | null {
  // The pushed record is brought to column names first, so that callers read it and a stored row
  // in the same way.
  const pushed = keysToSnakePlain(localRecord ?? {}) as StoredColumns;
  // The given column decides for the whole row. Columns are not mixed: if the pushed row has this
  // one, the others aren't filled in from the store.
  return textOf(pushed[column]) ? pushed : database.collectionNamed(table).findRow(recordId);
}

/** A document that gets a new number takes its refused rows along: the next push brings a fresh verdict on them. */
function joinRefusalsOfCollidingDocuments(database: Database, intents: Intents): PendingIntent[] {
  const colliding = new Map(
    [...intents].filter(
      ([, { localFacts }]) => localFacts.isLocalCreateCollision || localFacts.isAmbiguousCreateCollision,
    ),
  );
  // Without a collision there is nothing to join, and no rows have to be looked up.
  if (colliding.size === 0) return [...intents.values()];
  const others = [...intents.values()].filter((intent) => {
    // A colliding document is never moved into another one, so it stays in the list and can be
    // swapped for its merged form below.
    const key = colliding.has(intent.aggregateKey)
      ? undefined
      : documentKeysOfRefusal(database, intent).find((name) => colliding.has(name));
    const document = key && colliding.get(key);
    if (!document) return true;
    // The merged intent goes back under the same key, so refusals add up: with R1 and R2 for
    // document D, the entry becomes D+R1, then D+R1+R2.
    colliding.set(key, mergeIntents(document, intent));
    return false;
  });
  // This runs after the whole filter, so a document has all its refusals even if they stood before
  // it in the list.
  return others.map((intent) => colliding.get(intent.aggregateKey) ?? intent);
}

function documentKeysOfRefusal(database: Database, { conflicts }: PendingIntent): string[] {
  // The first conflict speaks for the whole intent. If it isn't a refusal, the intent stays on its
  // own.
  const [conflict] = conflicts;
  if (conflict?.type !== 'rejected_mutation') return [];
  const { table } = conflict;
  // Allocations name their document in columns of their own, which the general lookup by reference
  // number doesn't read.
  if (table === 'settlement_allocations') return [readAllocationOrderTarget(database, conflict) ?? ''];
  const row = refusedRow(database, conflict, 'tenant_id') ?? {};
  // A receipt or payment goes with the document that wrote it. The documents it merely refers to
  // count only when its own number leads to none.
  const own = table === 'receipts' || table === 'payments' ? ownOrderKey(row, table) : undefined;
  const keys = own ? [own] : orderKeysFromRecord(row, table);
  return keys.map(({ orderTable, tenantId, billNo }) =>
    buildOrderBillAggregateKey(orderTable, tenantId, billNo),
  );
}
