import type { Database } from '@marwinto/object-store';
import { normalizePaymentSourceBillNo, normalizeReceiptSourceBillNo } from '@marwinto/shared/documents';
import {
  type AttemptEntry,
  buildAttemptKey,
  type CommandAttemptRecord,
  findAttemptByBillNo,
  normalizeDesktopClientRequestId,
  readAttempt,
  removeBillIndex,
  writeAttemptAndIndex,
} from './attempt-record.ts';
import {
  type CommandAttemptAction,
  type CommandScope,
  isDocumentBooked,
  type ShopScope,
} from './commands.ts';
import { type IsExternallyPending, settleFailedAttempt } from './execute.ts';

export interface CommandAttemptReference {
  readonly clientRequestId?: string | undefined;
  readonly action?: CommandAttemptAction | undefined;
}

export type SettledCommandAttempt = Pick<CommandAttemptRecord, 'requestId' | 'action' | 'billNo'>;

/** Notes that the server has carried out a command, once its document is on this device. */
export async function markCommandAttemptCommittedByBillNo(
  database: Database,
  scope: CommandScope,
  billNo: string,
  reference: CommandAttemptReference = {},
): Promise<SettledCommandAttempt | undefined> {
  const entry = resolveAttemptEntry(database, scope, billNo, reference);
  if (!entry) return undefined;
  const { key, attempt } = entry;
  const { requestId, action } = attempt;
  const bookedBillNo = [attempt.billNo, billNo].find(
    (each) => each && isDocumentBooked(database, scope, action, each),
  );
  if (!bookedBillNo) return undefined;

  if (attempt.status !== 'committed' || attempt.billNo !== bookedBillNo) {
    const committed = {
      ...attempt,
      billNo: bookedBillNo,
      status: 'committed',
      committedAt: Date.now(),
    } as const;
    writeAttemptAndIndex(database, scope, { key, attempt: committed });
  }
  return { requestId, action, billNo: bookedBillNo };
}

/** Forgets a command that the server has refused. Answers whether it did. */
export async function reconcileRejectedCommandAttemptByBillNo(
  database: Database,
  scope: CommandScope,
  billNo: string,
  isExternallyPending?: IsExternallyPending,
  reference: CommandAttemptReference = {},
): Promise<boolean> {
  const entry = resolveAttemptEntry(database, scope, billNo, reference);
  if (!entry || entry.attempt.status === 'committed') return false;
  return (await settleFailedAttempt(database, scope, entry, isExternallyPending)) === 'forgotten';
}

/** Notes the new number of a document, so that its form still finds it. */
export function renumberCommandAttempt(
  database: Database,
  scope: ShopScope,
  oldBillNo: string,
  newBillNo: string,
): void {
  const entry = findAttemptByBillNo(database, scope, oldBillNo);
  if (entry?.attempt.billNo !== oldBillNo) return;
  const { key, attempt } = entry;
  writeAttemptAndIndex(database, scope, { key, attempt: { ...attempt, billNo: newBillNo } });
  removeBillIndex(database, scope, attempt);
}

function resolveAttemptEntry(
  database: Database,
  scope: CommandScope,
  billNo: string,
  { clientRequestId, action }: CommandAttemptReference,
): AttemptEntry | undefined {
  const requestId = normalizeDesktopClientRequestId(clientRequestId);
  if (requestId && action) {
    const key = buildAttemptKey(scope, action, requestId);
    const attempt = readAttempt(database, action, key);
    if (attempt) return { key, attempt };
  }
  const forms = [billNo, normalizeReceiptSourceBillNo(billNo), normalizePaymentSourceBillNo(billNo)];
  for (const form of new Set(forms.filter((each) => each.trim()))) {
    const entry = findAttemptByBillNo(database, scope, form);
    if (entry) return entry;
  }
  return undefined;
}

/** Throws when a document was booked under another number than it was given. Returns the number. */
export function assertMatchingCreatedBillNo(
  label: string,
  expectedBillNo: string,
  created: { readonly billNo?: string | null | undefined },
): string {
  const actualBillNo = created.billNo?.trim();
  if (!actualBillNo || actualBillNo === expectedBillNo) return expectedBillNo;
  throw new Error(`${label}单号不一致（预期 ${expectedBillNo}，实际 ${actualBillNo}），请核对原单`);
}
