import type { SyncPushRequest, SyncPushResponse } from '@marwinto/shared/sync';

const TABLE = 'settlement_allocations';

/** A push to a server that doesn't know yet the bill which an allocation pays: it takes everything else. */
export function forgetBill(sent: string): {
  readonly received: string;
  readonly answer: (body: string) => string;
} {
  const request: SyncPushRequest = JSON.parse(sent);
  const { created = [], updated = [], deleted = [] } = request.changes[TABLE] ?? {};
  const [allocation, ...rest] = created;
  if (!allocation) return { received: sent, answer: (body) => body };
  const changes = { ...request.changes, [TABLE]: { created: rest, updated, deleted } };
  const skipped = {
    reason: 'missing_settlement_anchor',
    table: TABLE,
    entityKey: { field: 'allocation_key', value: String(allocation.allocationKey ?? allocation.id) },
    skippedRecordId: String(allocation.id),
  };
  return {
    received: JSON.stringify({ ...request, changes }),
    answer: (body) => {
      const { idempotentReplays = [], ...answer }: SyncPushResponse = JSON.parse(body);
      if (answer.success !== true) return body;
      return JSON.stringify({ ...answer, idempotentReplays: [...idempotentReplays, skipped] });
    },
  };
}
