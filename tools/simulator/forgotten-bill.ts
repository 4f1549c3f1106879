import type { SyncPushRequest, SyncPushResponse } from '@marwinto/shared/sync';

const TABLE = 'settlement_allocations';

/** A push to a server that doesn't know yet one of the bills which allocations pay: it takes everything else. */
export function forgetBill(sent: string): {
  readonly received: string;
  readonly answer: (body: string) => string;
} {
  const request: SyncPushRequest = JSON.parse(sent);
  const { created = [], updated = [], deleted = [] } = request.changes[TABLE] ?? {};
  const bill = created[0]?.orderBillNo;
  if (!bill) return { received: sent, answer: (body) => body };
  // An allocation to the bill waits together with the one that takes it back.
  const { skipped = [], taken = [] } = Object.groupBy(created, ({ orderBillNo }) =>
    orderBillNo === bill ? 'skipped' : 'taken',
  );
  const changes = { ...request.changes, [TABLE]: { created: taken, updated, deleted } };
  const replays = skipped.map(({ id, allocationKey }) => ({
    reason: 'missing_settlement_anchor' as const,
    table: TABLE,
    entityKey: { field: 'allocation_key', value: String(allocationKey ?? id) },
    skippedRecordId: String(id),
  }));
  return {
    received: JSON.stringify({ ...request, changes }),
    answer: (body) => {
      const { idempotentReplays = [], ...answer }: SyncPushResponse = JSON.parse(body);
      if (answer.success !== true) return body;
      return JSON.stringify({ ...answer, idempotentReplays: [...idempotentReplays, ...replays] });
    },
  };
}
