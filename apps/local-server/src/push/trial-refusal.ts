import type { SyncChangeSet, SyncPushResponse } from '@marwinto/shared/sync';
import { buildRejectedMutationConflict } from '@marwinto/shared/sync';
import type { Backend } from '../backend.ts';
import type { Fault } from '../http/faults.ts';
import { readProductWithHeads } from './product-heads.ts';
import { entityKeyValueOf } from './verdict.ts';

const MESSAGE = '服务器拒绝了该记录';

/** Refuses a push for a row of one table, whatever is in it. Returns nothing when the push has no such row. */
export function refuseOneRow(
  { rows }: Pick<Backend, 'rows'>,
  tenantId: string,
  changes: SyncChangeSet,
  { table, place = 0, code, as }: Extract<Fault, { kind: 'refuse-row' }>,
): SyncPushResponse | undefined {
  const { created = [], updated = [] } = changes[table] ?? {};
  const pushed = [...created, ...updated];
  const record = pushed[place % pushed.length];
  if (!record) return undefined;
  const recordId = String(record.id);
  const known = rows.get(table, tenantId, recordId);
  const serverRecord = known && table === 'products' ? readProductWithHeads(rows, tenantId, known) : known;
  const change = as === 'delete' && record.isDeleted === true ? 'delete' : 'update';
  const operation = serverRecord ? change : 'create';
  const entityKeyValue = entityKeyValueOf(table, record);
  if (as === 'error-detail') {
    const detail = {
      code,
      message: MESSAGE,
      retryable: false,
      recordId,
      operation,
      ...(entityKeyValue && { billNo: entityKeyValue }),
    } as const;
    return { success: false, errorDetails: { [table]: detail } };
  }
  if (as === 'orphan') {
    const bill = {
      entityType: 'order',
      entityKey: { field: 'bill_no', value: entityKeyValue ?? '' },
    } as const;
    return {
      success: false,
      conflicts: [{ type: 'orphan_conflict', table, ...bill, recordId, serverHead: null }],
    };
  }
  const refusal = { table, recordId, operation, code, message: MESSAGE, entityKeyValue } as const;
  const conflict = buildRejectedMutationConflict({
    ...refusal,
    localRecord: record,
    ...(serverRecord && { serverRecord }),
  });
  return { success: false, conflicts: [conflict] };
}
