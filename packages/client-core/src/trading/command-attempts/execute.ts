import type { Database } from '@marwinto/object-store';
import { resolveUnknownV2ErrorDisposition } from '@marwinto/shared/server-api';
import { createLogger } from '../../diagnostics/index.ts';
import { DuplicateBillNoError, generateFreeBillNo } from '../../documents/index.ts';
import { awaitsOutcome } from '../online-trade.ts';
import {
  type AttemptEntry,
  buildAttemptKey,
  type CommandAttemptRecord,
  normalizeDesktopClientRequestId,
  readAttempt,
  removeAttemptAndIndex,
  writeAttemptAndIndex,
} from './attempt-record.ts';
import {
  actionSpecOf,
  type CommandAttemptAction,
  type CommandScope,
  isDocumentBooked,
  rowBillNoOf,
  summarizeCommandPayload,
} from './commands.ts';
import { CommandAttemptConflictError, CommandAttemptPendingConflictError } from './errors.ts';
import { buildCommandPayloadDigest } from './payload.ts';

/** Whether the server may still carry out a trade for the bill or the request. */
export type IsExternallyPending = (billNo: string, requestId?: string) => Promise<boolean>;

export interface CommandInput {
  readonly clientRequestId?: string | null | undefined;
  /** The name that a sale uses for `clientRequestId`. */
  readonly requestId?: string | undefined;
  readonly billNo?: string | null | undefined;
}

export interface CreatedDocument {
  /** Empty when the document has the number that it was given. */
  readonly billNo?: string | null | undefined;
}

export interface BookedCommand {
  readonly billNo: string;
  /** An earlier submission has booked the document. */
  readonly reused?: true;
}

export interface CommandAttemptOptions {
  readonly isExternallyPending?: IsExternallyPending | undefined;
}

const log = createLogger('CommandAttempt');

/** The commands that are running, so that a second click joins the first. */
const inFlightByDatabase = new WeakMap<Database, Map<string, Promise<BookedCommand>>>();

function getInFlightMap(database: Database): Map<string, Promise<BookedCommand>> {
  const running = inFlightByDatabase.get(database) ?? new Map<string, Promise<BookedCommand>>();
  inFlightByDatabase.set(database, running);
  return running;
}

/**
 * Books a form's command once, however often the form is sent. The attempt is stored before the document, together with
 * the document's number: after a crash the next submission finds the document, or books it under that number.
 */
export async function executeCommandAttempt(
  database: Database,
  scope: CommandScope,
  action: CommandAttemptAction,
  input: CommandInput,
  execute: (billNo: string) => Promise<CreatedDocument>,
  options: CommandAttemptOptions = {},
): Promise<BookedCommand> {
  const requestId = normalizeDesktopClientRequestId(input.clientRequestId ?? input.requestId);
  if (!requestId) {
    const billNo = targetBillNo(database, scope, action, input);
    const created = await execute(billNo);
    return { ...created, billNo: created.billNo || billNo };
  }

  const key = buildAttemptKey(scope, action, requestId);
  const running = getInFlightMap(database);
  const earlier = running.get(key);
  if (earlier) return { billNo: (await earlier).billNo, reused: true };

  const task = runAttempt({ database, scope, action, input, execute, options, requestId, key });
  running.set(key, task);
  try {
    return await task;
  } finally {
    if (running.get(key) === task) running.delete(key);
  }
}

interface Attempt {
  readonly database: Database;
  readonly scope: CommandScope;
  readonly action: CommandAttemptAction;
  readonly input: CommandInput;
  readonly execute: (billNo: string) => Promise<CreatedDocument>;
  readonly options: CommandAttemptOptions;
  readonly requestId: string;
  readonly key: string;
}

async function runAttempt(attempt: Attempt): Promise<BookedCommand> {
  const { database, scope, action, input, options, requestId, key } = attempt;
  const payloadDigest = buildCommandPayloadDigest(action, input);
  const summary = summarizeCommandPayload(action, input);
  const stored = readAttempt(database, action, key);
  const begin = (): Promise<BookedCommand> => {
    const record: CommandAttemptRecord = {
      requestId,
      action,
      billNo: targetBillNo(database, scope, action, input),
      payloadDigest,
      summary,
      status: 'pending',
      createdAt: Date.now(),
      input,
    };
    writeAttemptAndIndex(database, scope, { key, attempt: record });
    return create(attempt, record);
  };
  if (!stored) return begin();

  const conflict = { billNo: stored.billNo, originalSummary: stored.summary, currentSummary: summary };
  const isSame = stored.payloadDigest === payloadDigest;
  if (stored.status === 'committed' || isDocumentBooked(database, scope, action, stored.billNo)) {
    if (stored.status !== 'committed') persistCommittedBestEffort(attempt, stored, stored.billNo);
    if (!isSame) throw new CommandAttemptConflictError(conflict);
    return { billNo: stored.billNo, reused: true };
  }
  if (isSame) return create(attempt, stored);
  // The program may have stopped before it stored the document: then the form may still be changed.
  const entry = { key, attempt: stored };
  const outcome = await settleFailedAttempt(database, scope, entry, options.isExternallyPending);
  if (outcome !== 'forgotten') throw new CommandAttemptPendingConflictError(conflict);
  return begin();
}

async function create(attempt: Attempt, record: CommandAttemptRecord): Promise<BookedCommand> {
  const { database, scope, key, options, execute } = attempt;
  let created: CreatedDocument;
  try {
    created = await execute(record.billNo);
  } catch (error) {
    const entry = { key, attempt: record };
    if (hasBookedNothing(error)) {
      forgetAttempt(database, scope, entry);
      throw error;
    }
    const outcome = await settleFailedAttempt(database, scope, entry, options.isExternallyPending);
    if (outcome === 'pending') throw awaitsOutcome(error);
    if (outcome !== 'booked') throw error;
    log.error('A document was booked before its command failed', { billNo: record.billNo, error });
    created = {};
  }
  const billNo = created.billNo || record.billNo;
  persistCommittedBestEffort(attempt, record, billNo);
  return { billNo };
}

/**
 * Whether a failure is certain. Then a document with the command's number is another one: it was fetched or renumbered
 * since the number was drawn, and must not pass as the one that was refused.
 */
function hasBookedNothing(error: unknown): boolean {
  return (
    error instanceof DuplicateBillNoError || resolveUnknownV2ErrorDisposition(error) === 'definite_rejected'
  );
}

/** A failure is only logged: the document is booked, and the next submission finds it. */
function persistCommittedBestEffort(
  { database, scope, key }: Attempt,
  record: CommandAttemptRecord,
  billNo: string,
): void {
  try {
    const committed = { ...record, billNo, status: 'committed', committedAt: Date.now() } as const;
    writeAttemptAndIndex(database, scope, { key, attempt: committed });
  } catch (error) {
    log.warn('A booked command could not be marked', { billNo, error });
  }
}

/** Forgets an attempt that has certainly booked nothing, and keeps one that may have. */
export async function settleFailedAttempt(
  database: Database,
  scope: CommandScope,
  entry: AttemptEntry,
  isExternallyPending?: IsExternallyPending,
): Promise<'booked' | 'pending' | 'unknown' | 'forgotten'> {
  const { action, billNo, requestId } = entry.attempt;
  try {
    if (await isExternallyPending?.(billNo, requestId)) return 'pending';
    if (isDocumentBooked(database, scope, action, billNo)) return 'booked';
  } catch (error) {
    log.warn('Nobody knows whether a command was booked', { billNo, error });
    return 'unknown';
  }
  forgetAttempt(database, scope, entry);
  return 'forgotten';
}

function forgetAttempt(database: Database, scope: CommandScope, entry: AttemptEntry): void {
  try {
    removeAttemptAndIndex(database, scope, entry);
  } catch (error) {
    log.warn('A failed command could not be forgotten', { billNo: entry.attempt.billNo, error });
  }
}

function targetBillNo(
  database: Database,
  scope: CommandScope,
  action: CommandAttemptAction,
  { billNo }: CommandInput,
): string {
  const wanted = billNo?.trim();
  if (wanted && isDocumentBooked(database, scope, action, wanted)) throw new DuplicateBillNoError(wanted);
  return wanted || drawBillNo(database, scope.tenantId, action);
}

/** Draws a number that no document has: otherwise that document would pass as the one of this command. */
export function drawBillNo(database: Database, tenantId: string, action: CommandAttemptAction): string {
  const { table, prefix } = actionSpecOf(action);
  const toRow = (billNo: string) => rowBillNoOf(action, billNo);
  return generateFreeBillNo(database, { table, tenantId, prefix }, { toRow });
}
