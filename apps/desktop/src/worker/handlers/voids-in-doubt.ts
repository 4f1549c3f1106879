import { readRoomForCopy } from '@marwinto/client-core/documents';
import { findLatestSettledDocument, SETTLED_DOCUMENTS } from '@marwinto/client-core/reads';
import { addSyncNotices, noticeOfRow } from '@marwinto/client-core/sync';
import type { Database } from '@marwinto/object-store';
import { isDocumentTerminalCancelled, VOIDED_TWICE } from '@marwinto/shared/documents';
import type { SettlementOrderTable } from '@marwinto/shared/finance';

/** A void of this till that the server may have had from another one before. */
interface Doubt {
  readonly table: SettlementOrderTable;
  readonly from: string;
  /** What has taken the place of the voided document by now. */
  readonly to?: string;
  /** The server has not taken it. */
  readonly isLost?: boolean;
}

const IN_DOUBT = 'voids-in-doubt';

/** Nobody at the counter waits until the server has said whose void came first. */
export function noteDoubt(database: Database, doubt: Doubt): void {
  database.storage.setLocal(IN_DOUBT, JSON.stringify([...readDoubts(database), doubt]));
}

/** After a synchronisation: names the bills whose place was taken, or whose money was paid out, at another till as well. */
export function tellOfRivals(database: Database, tenantId: string): void {
  const doubts = readDoubts(database);
  if (doubts.length === 0) return;
  const left = doubts.flatMap((doubt) => {
    const key = { tenantId, billNo: doubt.from };
    const room = readRoomForCopy(database, SETTLED_DOCUMENTS[doubt.table].model, key);
    if (!room.isSettled) return doubt;
    // The void of another till comes with the pull after the push that has lost this one's.
    if (!room.isVoid && !doubt.isLost) return { ...doubt, isLost: true };
    tellOfRival(database, tenantId, doubt, room);
    return [];
  });
  database.storage.setLocal(IN_DOUBT, JSON.stringify(left));
}

function tellOfRival(
  database: Database,
  tenantId: string,
  { table, from, to }: Doubt,
  { isVoid, rival }: ReturnType<typeof readRoomForCopy>,
): void {
  const document = findLatestSettledDocument(database, table, { tenantId, billNo: to ?? from });
  if (!rival || !document) return;
  // A document that still stands is told of by whoever has refused its void.
  if (to ? isDocumentTerminalCancelled(document) : !isVoid) return;
  const reason = to ? `原单 ${from} ${rival}。请到记录里核对货款，重复的请作废` : VOIDED_TWICE;
  addSyncNotices(database, [noticeOfRow(table, document.raw, reason)]);
}

function readDoubts({ storage }: Database): readonly Doubt[] {
  return JSON.parse(storage.getLocal(IN_DOUBT) ?? '[]');
}
