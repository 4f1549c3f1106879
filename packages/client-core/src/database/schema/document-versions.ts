import {
  type AnyRow,
  type Condition,
  type Database,
  eq,
  type Model,
  type ModelClass,
  type Query,
  type RowOf,
  sortBy,
} from '@marwinto/object-store';

/** What all versions of a document have in common. */
export interface BillKey {
  readonly tenantId: string;
  readonly billNo: string;
}

export type VersionRow = AnyRow & { tenant_id: string; bill_no: string; sequence: number };
type EventRow = VersionRow & { event_type: string; is_deleted: boolean; created_at: number };

/** Every version of a document, or of its lines, from the first; deleted ones too. */
export function historyByBillNo<M extends Model<VersionRow>>(
  database: Database,
  model: ModelClass<M>,
  { tenantId, billNo }: BillKey,
): Query<M> {
  return database
    .collection(model)
    .query(eq('tenant_id', tenantId), eq('bill_no', billNo), sortBy('sequence'));
}

/** The versions that record one kind of event, here by one user, newest first. */
export function listEvents<M extends Model<EventRow>>(
  database: Database,
  model: ModelClass<M>,
  tenantId: string,
  eventType: string,
  by: Condition<M['raw']>,
): RowOf<M>[] {
  return database
    .collection(model)
    .query(
      eq('tenant_id', tenantId),
      eq('event_type', eventType),
      eq('is_deleted', false),
      by,
      sortBy('created_at', 'desc'),
    )
    .rows();
}
