import { DOCUMENT_CANCELLED_STATUS } from '@marwinto/shared/documents';
import {
  getHeaderTableForDetail,
  getSyncManifestEntry,
  isDocumentEventSourcedHeaderTable,
} from '@marwinto/shared/tables';
import type { Bill, RowWriter, ShopRow } from './rows.ts';

/** The header and every line get a last version, and the ones before give way. */
export function cancelVersions(
  write: RowWriter,
  rows: readonly ShopRow[],
  cancellation: Bill,
  reason: string,
): { readonly rows: readonly ShopRow[]; readonly changes: readonly ShopRow[] } {
  const header = rows.find(({ table }) => isDocumentEventSourcedHeaderTable(table));
  if (!header) return { rows: [], changes: [] };
  const lines = rows.filter(({ table }) => getHeaderTableForDetail(table) === header.table);
  const cancelledHeader = nextVersion(write, header, cancellation, {
    status: DOCUMENT_CANCELLED_STATUS,
    operated_by: cancellation.operatedBy,
    cancelled_by: cancellation.operatedBy,
    cancelled_at: cancellation.billDate.getTime(),
    cancelled_reason: reason,
  });
  return {
    rows: [
      cancelledHeader,
      ...lines.map((line) => {
        const { fkField = '' } = getSyncManifestEntry(line.table);
        return nextVersion(write, line, cancellation, { [fkField]: cancelledHeader.values.id });
      }),
    ],
    changes: [header, ...lines].map(({ table, values: { id } }) => ({
      table,
      values: { id, is_latest: false, last_modified: cancellation.billDate.getTime() },
    })),
  };
}

function nextVersion(
  write: RowWriter,
  { table, values }: ShopRow,
  cancellation: Bill,
  changes: Partial<ShopRow['values']>,
): ShopRow {
  const { id, last_modified } = write.stamp(cancellation);
  return {
    table,
    values: {
      ...values,
      ...changes,
      id,
      last_modified,
      event_type: 'cancelled',
      sequence: Number(values.sequence) + 1,
      event_id: write.eventId(),
      prev_event_id: values.event_id ?? null,
    },
  };
}
