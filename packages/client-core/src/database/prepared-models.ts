import type { Model } from '@marwinto/object-store';
import type { SyncWriteOperation } from '@marwinto/shared/write-policy';

/** What the next batch does with the row. A row marked as deleted waits for the server, but is gone for everybody here. */
export function operationOf({ preparedState, raw }: Model): SyncWriteOperation {
  if (preparedState === 'delete' || raw._status === 'deleted') return 'delete';
  return preparedState === 'create' ? 'create' : 'update';
}
