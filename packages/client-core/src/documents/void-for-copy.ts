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

const OWN_VOIDS = 'own-voids';
/** What was voided before so many others is long settled between all tills. */
const MOST_VOIDS = 500;

/** Remembers that this till has voided it. Of a void that the server has written, nothing tells but who has asked for it. */
export function noteOwnVoid(
  database: Database,
  model: ModelClass<CancellableVersion>,
  { billNo, cancelledBy }: { readonly billNo: string; readonly cancelledBy: string },
  voided: Voided,
): void {
  const isOfServer = 'syncStatus' in voided;
  const voids = readOwnVoids(database);
  const key = keyOf(model, billNo);
  voids.delete(key);
  voids.set(key, isOfServer ? cancelledBy : voided.id);
  database.storage.setLocal(OWN_VOIDS, JSON.stringify([...voids].slice(-MOST_VOIDS)));
}

/** `synchronise` is asked for while the server may not have the void yet. */
export async function assertVoidedForCopy(
  database: Database,
  model: ModelClass<CancellableVersion>,
  key: BillKey,
  synchronise: () => Promise<unknown>,
): Promise<void> {
  let room = readRoomForCopy(database, model, key);
  // The void of another till comes with the pull after the push that has lost this one's.
  for (let pulls = 0; pulls < 2 && !(room.isVoid && room.isSettled); pulls++) {
    await synchronise();
    room = readRoomForCopy(database, model, key);
  }
  const { rival } = room;
  if (rival) throw new ValidationError(`原单 ${key.billNo} ${rival}。${CHECK_RECORDS}`);
}

interface RoomForCopy {
  readonly isVoid: boolean;
  /** The server knows of it as this till does. */
  readonly isSettled: boolean;
  /** What another till has done to it first, in words that follow its number. */
  readonly rival: string | undefined;
}

export function readRoomForCopy(
  database: Database,
  model: ModelClass<CancellableVersion>,
  key: BillKey,
): RoomForCopy {
  const head = latestHeaderByBillNo(database, model, key).first();
  const isSettled = head?.raw._status === 'synced';
  if (!head || !isDocumentTerminalCancelled(head)) {
    return { isVoid: false, isSettled, rival: '没有作废，仍然有效：别处刚办过它的退换货或收付款' };
  }
  const own = readOwnVoids(database).get(keyOf(model, key.billNo));
  const isOwn = !own || [head.id, head.raw.cancelled_by].includes(own);
  return { isVoid: true, isSettled, rival: isOwn ? undefined : '已先在别处作废，可能已经重新开过' };
}

/** The oldest first. */
function readOwnVoids({ storage }: Database): Map<string, string> {
  return new Map(JSON.parse(storage.getLocal(OWN_VOIDS) ?? '[]'));
}

const keyOf = ({ table }: ModelClass<CancellableVersion>, billNo: string): string =>
  `${table.name} ${billNo}`;
