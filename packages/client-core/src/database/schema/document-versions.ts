import {
  type AnyRow,
  type Database,
  eq,
  lte,
  type Model,
  type ModelClass,
  type Query,
  type RowOf,
  sortBy,
} from '@marwinto/object-store';

/** What the models of all documents and of their lines ask about their versions. */

type VersionRow = AnyRow & {
  tenant_id: string;
  bill_no: string;
  sequence: number;
  event_type: string;
  is_deleted: boolean;
  created_at: number;
};
type OrderRow = VersionRow & { original_order_id: string | null };
type LineRow = VersionRow & { line_business_id: string; sku_business_id: string | null };

/** All versions under a bill number, rows that the server has deleted included. */
export function versionsOfBill<M extends Model<VersionRow>>(
  database: Database,
  model: ModelClass<M>,
  tenantId: string,
  billNo: string,
): RowOf<M>[] {
  return ofBill(database, model, tenantId, billNo).with(sortBy('sequence')).rows();
}

/** The version of a document that held at a time; null before the first one. */
export function versionAt<M extends Model<VersionRow>>(
  model: ModelClass<M>,
  document: M,
  time: Date | number,
): RowOf<M> | null {
  const { tenant_id, bill_no } = document.raw;
  return ofBill(document.collection.database, model, tenant_id, bill_no)
    .with(lte('created_at', Number(time)), sortBy('sequence', 'desc'))
    .firstRow();
}

/** All versions of one line. Lines from before lines had an identity are told apart by their SKU. */
export function versionsOfLine<M extends Model<LineRow>>(model: ModelClass<M>, line: M): RowOf<M>[] {
  const { tenant_id, bill_no, line_business_id, sku_business_id } = line.raw;
  return ofBill(line.collection.database, model, tenant_id, bill_no)
    .with(
      line_business_id
        ? eq('line_business_id', line_business_id)
        : eq('sku_business_id', sku_business_id ?? ''),
      sortBy('sequence'),
    )
    .rows();
}

/** The versions that record one kind of event, newest first. */
export function versionsOfEvent<M extends Model<VersionRow>>(
  database: Database,
  model: ModelClass<M>,
  tenantId: string,
  eventType: string,
): Query<M> {
  return database
    .collection(model)
    .query(
      eq('tenant_id', tenantId),
      eq('event_type', eventType),
      eq('is_deleted', false),
      sortBy('created_at', 'desc'),
    );
}

/** The orders that were re-created from a version of an order, newest first. */
export function ordersRecreatedFrom<M extends Model<OrderRow>>(model: ModelClass<M>, order: M): RowOf<M>[] {
  return order.collection.database
    .collection(model)
    .query(eq('original_order_id', order.id), eq('is_deleted', false), sortBy('created_at', 'desc'))
    .rows();
}

function ofBill<M extends Model<VersionRow>>(
  database: Database,
  model: ModelClass<M>,
  tenantId: string,
  billNo: string,
): Query<M> {
  return database.collection(model).query(eq('tenant_id', tenantId), eq('bill_no', billNo));
}
