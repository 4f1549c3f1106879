import {
  buildCancelEventData,
  type DocumentCancellation,
  type DocumentVersionState,
} from '@marwinto/shared/documents';
import type { EventFields } from './event-fields.ts';
import type { DocumentVersion } from './event-store.ts';

/** A document that the server has voided, as the next synchronisation will bring it. */
export type OnlineCancellation<M extends DocumentVersion, Field extends keyof M> = ReturnType<
  EventFields<M, Field>['snapshot']
> & { readonly id: string; readonly syncStatus: 'synced' };

/** Fields that the server's answer lacks are taken from the version before. */
export function toOnlineCancellation<M extends DocumentVersion, Field extends keyof M>(
  events: EventFields<M, Field>,
  head: M,
  answer: {
    readonly id?: string | undefined;
    readonly billNo?: string | undefined;
    readonly operationId?: string | undefined;
  },
  cancellation: DocumentCancellation,
): OnlineCancellation<M, Field> {
  const cancelledAt = new Date();
  const current = events.snapshot(head) as DocumentVersionState;
  const version = {
    ...buildCancelEventData(current, { ...cancellation, cancelledAt }),
    id: answer.id ?? head.id,
    billNo: answer.billNo ?? head.billNo,
    ...(answer.operationId && { eventId: answer.operationId }),
    lastModified: cancelledAt,
    syncStatus: 'synced',
  };
  return version as unknown as OnlineCancellation<M, Field>;
}
