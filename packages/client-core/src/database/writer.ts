import { setImmediate } from 'node:timers/promises';
import { type Database, Model, type ModelClass } from '@marwinto/object-store';
import { convertSyncChangesToPayload, type SyncChangeSet } from '@marwinto/shared/sync';
import { ValidationError } from './errors.ts';
import { runPostCommitHooks } from './post-commit-hooks.ts';
import { markPreparedAsSynced, operationOf } from './prepared-models.ts';
import { ProjectionWriteContext } from './projection-protocol/index.ts';
import { healPreparedModelsFromDisk } from './recovery.ts';
import { assertSupplierLinkParents } from './supplier-link-preflight.ts';
import { validatePreparedOpsForSync } from './sync-validation.ts';
import { DbTransaction } from './transaction.ts';
import { assertValidDbWriteAuthority, type DbWriteAuthority } from './write-authority.ts';

/** One write. No other can change what it reads before its rows are stored. */
export interface DbWriteSpec<Result, Read = undefined> {
  /**
   * For documents of thousands of rows, which would keep a sale waiting: `read` then runs before the write has its
   * turn. It may only add new rows to these tables, and doesn't look at them unless `writeSync` reads them again. When
   * another table has changed by then, `read` runs again. So it does when other work comes while the rows are being
   * stored: they are given up for it, and the write begins anew.
   */
  readonly neverReads?: readonly ModelClass[];
  readonly read?: (transaction: DbTransaction) => Read | Promise<Read>;
  /**
   * Prepares changes and adds them to the transaction, without waiting for anything. Only new rows may have been prepared
   * before the write had its turn, and what `read` has prepared.
   */
  readonly writeSync: (data: Read, transaction: DbTransaction) => Result;
  /** May depend on what was read: a cancellation takes the shop of its document. */
  readonly authority: DbWriteAuthority | ((data: Read) => DbWriteAuthority);
  /**
   * Gets the checked rows in place of the database, for a commit by the server. It copies them and returns: right
   * afterwards they are as they were, and a request would hold up every other write.
   */
  readonly captureForRemoteCommit?: (ops: readonly Model[]) => undefined;
  /** The row by which a staged document is found, when the result is not that row. */
  readonly selectLocator?: (ops: readonly Model[]) => Model | undefined;
}

/** Stores everything that the write prepares, or nothing, and answers when all hooks have run. */
export async function dbWriteTransaction<Result, Read = undefined>(
  database: Database,
  spec: DbWriteSpec<Result, Read>,
): Promise<Result> {
  const { result, committed } = await runWrite(database, spec, (write) => {
    const { result, transaction } = write;
    if (!spec.captureForRemoteCommit) {
      commit(database, write);
      return { result, committed: transaction.ops };
    }
    if (transaction.ops.length > 0) spec.captureForRemoteCommit(transaction.ops);
    return { result, committed: [] };
  });
  await runPostCommitHooks(database, committed);
  return result;
}

/** A write that has nothing to read. */
export function dbWriter<Result>(
  database: Database,
  prepare: () => { readonly ops: readonly Model[]; readonly result: Result },
  authority: DbWriteAuthority,
): Promise<Result> {
  return dbWriteTransaction(database, {
    authority,
    writeSync: (_, transaction) => {
      const { ops, result } = prepare();
      transaction.add(ops);
      return result;
    },
  });
}

/** A settlement as the server takes it. */
export interface StagedServerTransaction {
  readonly changes: SyncChangeSet;
  /** Whether the write's result is itself a row. */
  readonly returnsModel: boolean;
  readonly locator: { readonly table: string; readonly id: string };
}

/** Runs a write to learn what it would store, and stores nothing. */
export function stageServerTransaction<Result, Read = undefined>(
  database: Database,
  spec: DbWriteSpec<Result, Read>,
): Promise<StagedServerTransaction> {
  return runWrite(database, spec, ({ result, transaction: { ops } }) => {
    const changes = convertSyncChangesToPayload(changesOf(ops));
    const located = result instanceof Model ? result : spec.selectLocator?.(ops);
    if (!located) throw new ValidationError('结算单据缺失');
    return {
      changes,
      returnsModel: result instanceof Model,
      locator: { table: located.collection.table.name, id: located.id },
    };
  });
}

interface PreparedWrite<Result> {
  readonly result: Result;
  readonly authority: DbWriteAuthority;
  readonly transaction: DbTransaction;
}

/**
 * The number of times that a draft is tried. The last one doesn't give way any more, and if it is outdated too, the
 * write reads in its own turn after all.
 */
const MOST_DRAFTS = 3;
/** Rows that are checked at a time, so that others have their turn in between. */
const CHECKED_AT_ONCE = 250;

/** A write that fails, or is not stored on purpose, leaves the database and its models as they were. */
async function runWrite<Result, Read, Outcome>(
  database: Database,
  spec: DbWriteSpec<Result, Read>,
  finish: (write: PreparedWrite<Result>) => Outcome,
): Promise<Outcome> {
  // A write without valid authority is refused before it waits for its turn.
  if (typeof spec.authority !== 'function') assertValidDbWriteAuthority(spec.authority);
  for (let count = 1; spec.neverReads && count <= MOST_DRAFTS; count++) {
    const draft = await database.draft(() => readBeside(database, spec), spec.neverReads);
    // Storing so many rows takes long: waiting work goes before it, and right after it, ahead of all that follows.
    await setImmediate();
    const written = await database.write(async () => {
      if (!draft.isCurrent()) return null;
      return storeDraft(database, spec, finish, draft.result, count < MOST_DRAFTS);
    });
    await setImmediate();
    if (written) return written.outcome;
  }
  return database.write(() => takeTurn(database, spec, finish));
}

/** The data that was read for a write, and the changes prepared from it. */
interface ReadAhead<Read> {
  readonly data: Read;
  readonly transaction: DbTransaction;
}

async function readBeside<Result, Read>(
  database: Database,
  spec: DbWriteSpec<Result, Read>,
): Promise<ReadAhead<Read>> {
  const transaction = new DbTransaction();
  const data = (await spec.read?.(transaction)) as Read;
  const authority = authorityOf(spec, data);
  const { ops } = transaction;
  assertParentsOfLinks(database, ops, authority);
  for (let from = 0; from < ops.length; from += CHECKED_AT_ONCE) {
    await setImmediate();
    validatePreparedOpsForSync(ops.slice(from, from + CHECKED_AT_ONCE), authority);
  }
  transaction.markChecked();
  return { data, transaction };
}

/** A draft that gives way stores nothing and answers null as soon as other work wants to read or write. */
async function storeDraft<Result, Read, Outcome>(
  database: Database,
  spec: DbWriteSpec<Result, Read>,
  finish: (write: PreparedWrite<Result>) => Outcome,
  { data, transaction }: ReadAhead<Read>,
  givesWay: boolean,
): Promise<{ readonly outcome: Outcome } | null> {
  healPreparedModelsFromDisk(database);
  try {
    const write = prepare(database, spec, data, transaction);
    const store = () => {
      // The authority may have ended while other work had its turn.
      assertValidDbWriteAuthority(write.authority);
      const outcome = finish(write);
      transaction.markCommitted();
      return { outcome };
    };
    return givesWay ? await database.batchInSteps(transaction.ops, store) : store();
  } finally {
    healPreparedModelsFromDisk(database);
  }
}

async function takeTurn<Result, Read, Outcome>(
  database: Database,
  spec: DbWriteSpec<Result, Read>,
  finish: (write: PreparedWrite<Result>) => Outcome,
): Promise<Outcome> {
  // Changes that were prepared and abandoned before must not be taken for a part of this write.
  healPreparedModelsFromDisk(database);
  const transaction = new DbTransaction();
  try {
    const data = (await spec.read?.(transaction)) as Read;
    // From here on nothing waits, so the authority still holds when the rows are stored.
    const outcome = finish(prepare(database, spec, data, transaction));
    transaction.markCommitted();
    return outcome;
  } finally {
    healPreparedModelsFromDisk(database);
  }
}

function authorityOf<Result, Read>({ authority }: DbWriteSpec<Result, Read>, data: Read): DbWriteAuthority {
  return typeof authority === 'function' ? authority(data) : authority;
}

function prepare<Result, Read>(
  database: Database,
  spec: DbWriteSpec<Result, Read>,
  data: Read,
  transaction: DbTransaction,
): PreparedWrite<Result> {
  const authority = authorityOf(spec, data);
  assertValidDbWriteAuthority(authority);
  const result = spec.writeSync(data, transaction);
  if (result instanceof Promise)
    throw new Error('writeSync must not wait: a part of its rows would be stored');
  assertNoneForgotten(database, transaction.ops);
  validatePreparedOpsForSync(transaction.uncheckedOps, authority);
  return { result, authority, transaction };
}

/** Throws when a prepared row wasn't added to the write: a sale without one of its movements is worse than none. */
function assertNoneForgotten(database: Database, ops: readonly Model[]): void {
  const added = new Set(ops);
  for (const model of database.uncommitted) {
    if (added.has(model)) continue;
    throw new Error(
      `${model.collection.table.name}/${model.id} is prepared but not added to the transaction`,
    );
  }
}

function commit(database: Database, { authority, transaction }: PreparedWrite<unknown>): void {
  const { ops, projectionInvalidations } = transaction;
  if (transaction.uncheckedOps.length > 0) assertParentsOfLinks(database, ops, authority);
  if (authority.mode === 'localOnly') markPreparedAsSynced(ops);
  new ProjectionWriteContext(database).commit(ops, projectionInvalidations);
}

function assertParentsOfLinks(
  database: Database,
  ops: readonly Model[],
  { mode, syncContext }: DbWriteAuthority,
): void {
  if (mode === 'userWrite') assertSupplierLinkParents(database, syncContext.tenantId, ops);
}

function changesOf(ops: readonly Model[]): SyncChangeSet {
  const tables = Map.groupBy(ops, ({ collection }) => collection.table.name);
  return Object.fromEntries(
    [...tables].map(([table, models]) => {
      const rows = Object.groupBy(models, operationOf);
      if (rows.delete) throw new ValidationError('结算不能删除历史记录');
      return [table, { created: rawsOf(rows.create), updated: rawsOf(rows.update), deleted: [] }];
    }),
  );
}

function rawsOf(models: readonly Model[] = []) {
  return models.map(({ raw }) => raw);
}
