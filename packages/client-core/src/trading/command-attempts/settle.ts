import type { Database } from '@marwinto/object-store';
import { normalizePaymentSourceBillNo, normalizeReceiptSourceBillNo } from '@marwinto/shared/documents';
import {
  buildAttemptKey,
  buildBillIndexKey,
  type CommandAttemptRecord,
  normalizeDesktopClientRequestId,
  readAttempt,
  writeAttemptAndIndex,
} from './attempt-record.ts';
import { actionSpecOf, type CommandAttemptAction, type ShopScope } from './commands.ts';
import { cleanupAttemptIfUncommitted, type IsExternallyPending } from './execute.ts';

export interface CommandAttemptReference {
  readonly clientRequestId?: string | undefined;
  readonly action?: CommandAttemptAction | undefined;
}

export type SettledCommandAttempt = Pick<CommandAttemptRecord, 'requestId' | 'action' | 'billNo'>;

interface AttemptEntry {
  readonly key: string;
  readonly attempt: CommandAttemptRecord;
}

/** Notes that the server has carried out a command. Nothing as long as its document isn't here. */
export async function markCommandAttemptCommittedByBillNo(
  database: Database,
  scope: ShopScope,
  billNo: string,
  reference: CommandAttemptReference = {},
): Promise<SettledCommandAttempt | undefined> {
  const entry = resolveAttemptEntry(database, scope, billNo, reference);
  if (!entry) return undefined;
  const { key, attempt } = entry;
  const { requestId, action } = attempt;
  const { existsInDatabase } = actionSpecOf(action);
  const bookedBillNo = [attempt.billNo, billNo].find(
    (each) => each && existsInDatabase(database, scope, each),
  );
  if (!bookedBillNo) return undefined;

  if (attempt.status !== 'committed' || attempt.billNo !== bookedBillNo) {
    const committed = {
      ...attempt,
      billNo: bookedBillNo,
      status: 'committed',
      committedAt: Date.now(),
    } as const;
    writeAttemptAndIndex(database, scope, key, committed);
  }
  return { requestId, action, billNo: bookedBillNo };
}

/** Forgets a command that the server has refused. Answers whether it did. */
export async function reconcileRejectedCommandAttemptByBillNo(
  database: Database,
  scope: ShopScope,
  billNo: string,
  isExternallyPending?: IsExternallyPending,
  reference: CommandAttemptReference = {},
): Promise<boolean> {
  const entry = resolveAttemptEntry(database, scope, billNo, reference);
  if (!entry || entry.attempt.status === 'committed') return false;
  return cleanupAttemptIfUncommitted(database, scope, entry.key, entry.attempt, isExternallyPending);
}

/** Follows a document that got another number, so that its form still finds it. */
export function renumberCommandAttempt(
  database: Database,
  scope: ShopScope,
  oldBillNo: string,
  newBillNo: string,
): void {
  const entry = findAttemptEntryByBillNo(database, scope, oldBillNo);
  if (entry?.attempt.billNo !== oldBillNo) return;
  writeAttemptAndIndex(database, scope, entry.key, { ...entry.attempt, billNo: newBillNo });
  for (const indexed of actionSpecOf(entry.attempt.action).dbBillNos(oldBillNo)) {
    database.storage.removeLocal(buildBillIndexKey(scope, indexed));
  }
}

function resolveAttemptEntry(
  database: Database,
  scope: ShopScope,
  billNo: string,
  { clientRequestId, action }: CommandAttemptReference,
): AttemptEntry | undefined {
  const requestId = normalizeDesktopClientRequestId(clientRequestId);
  if (requestId && action) {
    const key = buildAttemptKey(scope, action, requestId);
    const attempt = readAttempt(database, key);
    if (attempt) return { key, attempt };
  }
  return findAttemptEntryByBillNo(database, scope, billNo);
}

function findAttemptEntryByBillNo(
  database: Database,
  scope: ShopScope,
  billNo: string,
): AttemptEntry | undefined {
  const forms = [billNo, normalizeReceiptSourceBillNo(billNo), normalizePaymentSourceBillNo(billNo)];
  for (const form of new Set(forms.filter((each) => each.trim()))) {
    const key = database.storage.getLocal(buildBillIndexKey(scope, form));
    const attempt = key && readAttempt(database, key);
    if (attempt) return { key, attempt };
  }
  return undefined;
}

/** A create that books under another number than it was given has gone wrong. Answers the number. */
export function assertMatchingCreatedBillNo(
  label: string,
  expectedBillNo: string,
  created: { readonly billNo?: string | null | undefined },
): string {
  const actualBillNo = created.billNo?.trim();
  if (!actualBillNo || actualBillNo === expectedBillNo) return expectedBillNo;
  throw new Error(`${label}单号不一致（预期 ${expectedBillNo}，实际 ${actualBillNo}），请核对原单`);
}
