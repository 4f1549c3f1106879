/*
 * Finds the first version of a document and of its lines in the history of its bill number, so
 * that a reprint shows what was originally made. Both readers prefer rows of the created event and
 * fall back to the current data that the caller supplies. The caller must therefore load the
 * current version beforehand.
 */
import type { AnyRow, Database, Model, ModelClass, RowOf } from '@marwinto/object-store';
import { listHistoryByBillNo } from '../../database/index.ts';
import { createLogger } from '../../diagnostics/index.ts';

type VersionRow = AnyRow & {
  tenant_id: string;
  bill_no: string;
  sequence: number;
  event_type: string;
  is_latest: boolean;
  is_deleted: boolean;
};

const logger = createLogger('OpeningPrintSnapshot');

/** The document as it was made, whatever was changed since. */
export function readOpeningHeader<M extends Model<VersionRow>>(
  database: Database,
  model: ModelClass<M>,
  current: RowOf<M>,
): RowOf<M> {
  const key = { tenantId: current.tenant_id, billNo: current.bill_no };
  const history = listHistoryByBillNo(database, model, key).filter((row) => !row.is_deleted);
  // A created event wins over position; the row with sequence 1 is the second choice. Deleted rows
  // were filtered out before, so neither search can return one.
  const opening = history.find(isCreation) ?? history.find((row) => row.sequence === 1);
  if (!opening) logger.warn('Missing opening event; using the current one', key);
  return opening ?? current;
}

/** The lines that the document was made with, in its order. */
export function readOpeningLines<M extends Model<VersionRow & { sort_order: number }>>(
  database: Database,
  model: ModelClass<M>,
  key: { readonly tenantId: string; readonly billNo: string },
  current: readonly RowOf<M>[],
): readonly RowOf<M>[] {
  const history = listHistoryByBillNo(database, model, key);
  const opening = history.filter((row) => isCreation(row) && !row.is_deleted);
  // The filter made a new array, so sorting in place leaves the history untouched.
  if (opening.length > 0) return opening.sort((left, right) => left.sort_order - right.sort_order);
  // An empty history falls back silently. The warning is for a history that has rows but no usable
  // creation among them.
  if (history.length > 0) logger.warn('Missing created lines; using the latest ones', key);
  return current;
}

function isCreation(row: Readonly<VersionRow>): boolean {
  return row.event_type === 'created';
}
