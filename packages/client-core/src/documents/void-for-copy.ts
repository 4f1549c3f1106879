import type { Database, ModelClass } from '@marwinto/object-store';
import { CHECK_RECORDS, isDocumentTerminalCancelled } from '@marwinto/shared/documents';
import { type BillKey, latestHeaderByBillNo, ValidationError } from '../database/index.ts';
import type { OnlineCancellation } from './online-cancellation.ts';
import type { CancellableVersion } from './order-service.ts';

/*
 * Two tills may void one document in the same moment, each to write it anew. The void that the server has had first stands,
 * and the other one goes. Only the till whose void it is may write the new document.
 */

type Voided = CancellableVersion | Pick<OnlineCancellation<CancellableVersion, never>, 'id' | 'syncStatus'>;

/** Remembers whose void has made room. Of one that the server has written, nothing tells but who has asked for it. */
export function noteVoidForCopy(
  { storage }: Database,
  model: ModelClass<CancellableVersion>,
  { billNo, cancelledBy }: { readonly billNo: string; readonly cancelledBy: string },
  voided: Voided,
): void {
  const isOfServer = 'syncStatus' in voided;
  storage.setLocal(keyOf(model, billNo), isOfServer ? cancelledBy : voided.id);
}

/** `synchronise` is asked for while the server may not have the void yet. */
export async function assertVoidedForCopy(
  database: Database,
  model: ModelClass<CancellableVersion>,
  key: BillKey,
  synchronise: () => Promise<unknown>,
): Promise<void> {
  const findVoid = () => {
    const head = latestHeaderByBillNo(database, model, key).first();
    return head && isDocumentTerminalCancelled(head) ? head : undefined;
  };
  if (findVoid()?.raw._status !== 'synced') await synchronise();
  const standing = findVoid();
  const own = database.storage.getLocal(keyOf(model, key.billNo));
  if (standing && (!own || [standing.id, standing.raw.cancelled_by].includes(own))) return;
  const reason = standing
    ? '已先在别处作废，可能已经重新开过'
    : '没有作废，仍然有效：别处刚办过它的退换货或收付款';
  throw new ValidationError(`原单 ${key.billNo} ${reason}。${CHECK_RECORDS}`);
}

const keyOf = ({ table }: ModelClass<CancellableVersion>, billNo: string): string =>
  `voided-for-copy:${table.name}:${billNo}`;
