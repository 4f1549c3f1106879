import type { Database } from '@marwinto/object-store';
import { generateBillNo } from '@marwinto/shared/documents';
import { normalizeZero } from '@marwinto/shared/money';
import { isRecord } from '@marwinto/shared/text';
import { createLogger } from '../../diagnostics/index.ts';
import {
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
  type ShopScope,
  summarizeCommandPayload,
} from './commands.ts';
import { CommandAttemptConflictError, CommandAttemptPendingConflictError } from './errors.ts';

/** Whether the server may still carry out a trade for the bill or the request. */
export type IsExternallyPending = (billNo: string, requestId?: string) => Promise<boolean>;

export interface CommandInput {
  readonly clientRequestId?: string | null | undefined;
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

/** Books what a form sends once, however often it sends it. */
export async function executeCommandAttempt(
  database: Database,
  scope: ShopScope,
  action: CommandAttemptAction,
  input: CommandInput,
  execute: (billNo: string) => Promise<CreatedDocument>,
  options: CommandAttemptOptions = {},
): Promise<BookedCommand> {
  const requestId = normalizeDesktopClientRequestId(input.clientRequestId);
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
  readonly scope: ShopScope;
  readonly action: CommandAttemptAction;
  readonly input: CommandInput;
  readonly execute: (billNo: string) => Promise<CreatedDocument>;
  readonly options: CommandAttemptOptions;
  readonly requestId: string;
  readonly key: string;
}

async function runAttempt(attempt: Attempt): Promise<BookedCommand> {
  const { database, scope, action, input, requestId, key } = attempt;
  const payloadDigest = buildCommandPayloadDigest(action, input);
  const summary = summarizeCommandPayload(action, input);
  const stored = readAttempt(database, key);
  if (!stored) {
    const record: CommandAttemptRecord = {
      requestId,
      action,
      billNo: targetBillNo(database, scope, action, input),
      payloadDigest,
      summary,
      status: 'pending',
      createdAt: Date.now(),
    };
    writeAttemptAndIndex(database, scope, key, record);
    return create(attempt, record);
  }

  const conflict = { billNo: stored.billNo, originalSummary: stored.summary, currentSummary: summary };
  const isSame = stored.payloadDigest === payloadDigest;
  if (isBooked(database, scope, stored)) {
    if (stored.status !== 'committed') persistCommittedBestEffort(attempt, stored, stored.billNo);
    if (!isSame) throw new CommandAttemptConflictError(conflict);
    return { billNo: stored.billNo, reused: true };
  }
  if (!isSame) throw new CommandAttemptPendingConflictError(conflict);
  return create(attempt, stored);
}

function isBooked(
  database: Database,
  scope: ShopScope,
  { status, action, billNo }: CommandAttemptRecord,
): boolean {
  return status === 'committed' || actionSpecOf(action).existsInDatabase(database, scope, billNo);
}

async function create(attempt: Attempt, record: CommandAttemptRecord): Promise<BookedCommand> {
  const { database, scope, key, options, requestId } = attempt;
  let created: CreatedDocument;
  try {
    created = await attempt.execute(record.billNo);
  } catch (error) {
    await cleanupAttemptIfUncommitted(
      database,
      scope,
      key,
      { ...record, requestId },
      options.isExternallyPending,
    );
    throw error;
  }
  const billNo = created.billNo || record.billNo;
  persistCommittedBestEffort(attempt, record, billNo);
  return { billNo };
}

/** The document is booked, whether this is noted or not: the next try would find it. */
function persistCommittedBestEffort(
  { database, scope, key }: Attempt,
  record: CommandAttemptRecord,
  billNo: string,
): void {
  try {
    const committed = { ...record, billNo, status: 'committed', committedAt: Date.now() } as const;
    writeAttemptAndIndex(database, scope, key, committed);
  } catch (error) {
    log.warn('A booked command could not be marked', { billNo, error });
  }
}

/** Forgets an attempt that has certainly booked nothing. While that is in doubt it stays. */
export async function cleanupAttemptIfUncommitted(
  database: Database,
  scope: ShopScope,
  key: string,
  attempt: Pick<CommandAttemptRecord, 'action' | 'billNo' | 'requestId'>,
  isExternallyPending: IsExternallyPending = async () => false,
): Promise<boolean> {
  const { action, billNo, requestId } = attempt;
  try {
    if (await isExternallyPending(billNo, requestId)) return false;
    if (billNo && actionSpecOf(action).existsInDatabase(database, scope, billNo)) return false;
  } catch (error) {
    log.warn('Nobody knows whether a command was booked', { billNo, error });
    return false;
  }
  try {
    removeAttemptAndIndex(database, scope, key, attempt);
  } catch (error) {
    log.warn('A failed command could not be forgotten', { billNo, error });
  }
  return true;
}

/** A number that somebody else's document has would pass this one off as booked. */
function targetBillNo(
  database: Database,
  scope: ShopScope,
  action: CommandAttemptAction,
  { billNo }: CommandInput,
): string {
  const wanted = billNo?.trim();
  if (wanted) return wanted;
  const { prefix, existsInDatabase } = actionSpecOf(action);
  for (;;) {
    const drawn = generateBillNo(prefix);
    if (!existsInDatabase(database, scope, drawn)) return drawn;
  }
}

/** Equal for inputs that mean the same: only blanks, the order of fields and absent fields make no difference. */
export function buildCommandPayloadDigest(
  action: CommandAttemptAction,
  input: object | null | undefined,
): string {
  const {
    clientRequestId: _id,
    billNo: _billNo,
    ...content
  } = { ...input } as Readonly<Record<string, unknown>>;
  return `${action}:${JSON.stringify(canonicalizeValue(content) ?? {})}`;
}

function canonicalizeValue(value: unknown): unknown {
  if (value === null || value === undefined) return undefined;
  if (typeof value === 'string') return value.trim() || undefined;
  if (typeof value === 'number') return normalizeZero(value);
  if (Array.isArray(value)) return value.map((item) => canonicalizeValue(item) ?? null);
  if (!isRecord(value)) return value;
  const names = Object.keys(value).sort();
  const fields = names.map((name) => [name, canonicalizeValue(value[name])] as const);
  return Object.fromEntries(fields.filter(([, field]) => field !== undefined));
}
