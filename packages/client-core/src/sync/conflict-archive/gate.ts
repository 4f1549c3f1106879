import { AsyncLocalStorage } from 'node:async_hooks';
import type { Model } from '@marwinto/object-store';
import { createLogger } from '../../diagnostics/index.ts';
import type { DbMutationPlan } from '../mutation-plan/index.ts';
import {
  type ConflictArchive,
  type ConflictArchiveReceipt,
  type ConflictArchiveSender,
  uploadConflictArchive,
} from './upload.ts';

const log = createLogger('ConflictArchiveGate');

/** The sender of the running synchronisation. Other databases in this process have their own. */
const senders = new AsyncLocalStorage<ConflictArchiveSender | undefined>();

/** Binds the sender for the caller, from here on, and for all that it starts. */
export function bindConflictArchiveSender(sender: ConflictArchiveSender | undefined): void {
  senders.enterWith(sender);
}

/** Uploads rows before they are given up. Await it before the write that destroys them: a failure must keep them. */
export async function archiveRecordsBeforeDestructiveCleanup(
  archive: ConflictArchive,
): Promise<ConflictArchiveReceipt | undefined> {
  const send = senders.getStore();
  if (!send || archive.records.length === 0) return undefined;
  const receipt = await uploadConflictArchive({ send, ...archive });
  if (receipt) log.info('[ARCHIVE] Uploaded conflict backup before destructive cleanup', receipt);
  return receipt;
}

/** The stored rows that a plan changes or destroys. */
export function collectArchiveRecordsFromMutationPlan(plan: DbMutationPlan): Model[] {
  const changed = [plan.syncStatusRestores, plan.fieldUpdates, plan.invisibleFieldUpdates].flatMap((list) =>
    (list ?? []).map(({ record }) => record),
  );
  const records = new Map<string, Model>();
  for (const record of [...plan.destroyRecords, ...changed]) {
    const key = `${record.collection.table.name}:${record.id}`;
    if (!records.has(key)) records.set(key, record);
  }
  return [...records.values()];
}
