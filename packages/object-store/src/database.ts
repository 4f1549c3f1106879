import { AsyncLocalStorage } from 'node:async_hooks';
import type { Clause } from './clauses.ts';
import { Collection } from './collection.ts';
import { HeldModels } from './held-models.ts';
import type { Model, ModelClass } from './model.ts';
import type { Query } from './query.ts';
import type { Storage } from './storage.ts';

/** A collection found by its table's name: its columns are checked when a query runs, not by the compiler. */
export interface AnyCollection extends Collection<Model> {
  query(...clauses: readonly Clause<never>[]): Query<Model>;
}

interface Turn {
  readonly label: string;
  readonly isWriting: boolean;
  isOver: boolean;
  readonly draft?: DraftedModels;
}

/** A draft has its own models, which nobody else sees. */
interface DraftedModels {
  readonly prepared: Set<Model>;
  /** By table, without those that it never reads. */
  readonly held: ReadonlyMap<string, HeldModels<Model>>;
}

/**
 * Changes prepared while other writes go on. The next write may store them only while `isCurrent` holds: then no table
 * that the draft reads has changed. The models of a draft are copies, so a later change must read its row anew.
 */
export interface Draft<Result> {
  readonly result: Result;
  readonly isCurrent: () => boolean;
}

/** The rows that are stored in one step, before other readers and writers have their turn. */
const ROWS_OF_A_STEP = 250;

const NONE: ReadonlySet<Model> = new Set();

/** The models over one storage. Reads answer at once; every change goes through one queued writer. */
export class Database {
  readonly storage: Storage;
  /** By table name. */
  readonly collections: ReadonlyMap<string, AnyCollection>;
  private readonly prepared = new Set<Model>();
  private readonly turns = new AsyncLocalStorage<Turn>();
  private lastTurn: Promise<unknown> = Promise.resolve();
  private newestTurn: Turn | undefined;
  /** The models that `batchInSteps` has already stored in the open transaction. The next batch leaves them out. */
  private storedAhead = NONE;
  private resets = 0;

  constructor(storage: Storage, models: readonly ModelClass[]) {
    this.storage = storage;
    this.collections = new Map(models.map((model) => [model.table.name, new Collection(this, model)]));
  }

  /**
   * The models with a prepared change that no batch has stored yet; within a draft, its new rows. A new row that was
   * prepared elsewhere isn't among them: it belongs to whoever made it, until a batch takes it.
   */
  get uncommitted(): Set<Model> {
    return this.currentTurn()?.draft?.prepared ?? this.prepared;
  }

  collection<M extends Model>(model: ModelClass<M>): Collection<M> {
    return this.collectionNamed(model.table.name) as unknown as Collection<M>;
  }

  collectionNamed(table: string): AnyCollection {
    const collection = this.collections.get(table);
    if (!collection) throw new Error(`The database has no table ${table}`);
    return collection;
  }

  /**
   * Runs work as the only writer, after all turns queued before it. Reads inside it see its own batches.
   * The label names the write in errors. A write cannot be opened inside another turn: it would wait for itself.
   */
  async write<Result>(work: () => Result | Promise<Result>, label = 'write'): Promise<Result> {
    const current = this.currentTurn();
    if (current)
      throw new Error(`${label} cannot be queued inside ${current.label}, which it would wait for`);
    return this.queue({ label, isWriting: true, isOver: false }, work);
  }

  /** Runs work while no write does, so that all its reads see one state. Inside another turn it joins that one. */
  async read<Result>(work: () => Result | Promise<Result>, label = 'read'): Promise<Result> {
    return this.currentTurn() ? work() : this.queue({ label, isWriting: false, isOver: false }, work);
  }

  /**
   * Reads and prepares changes without keeping any write waiting. It doesn't matter what happens meanwhile to the tables
   * that it never reads; they only get new rows.
   */
  async draft<Result>(
    work: () => Result | Promise<Result>,
    neverRead: readonly ModelClass[] = [],
  ): Promise<Draft<Result>> {
    const current = this.currentTurn();
    if (current) throw new Error(`A draft cannot be begun inside ${current.label}`);
    const ignored = new Set(neverRead.map(({ table }) => table.name));
    const read = [...this.collections.values()].filter(({ table }) => !ignored.has(table.name));
    const countChanges = (): number => read.reduce((sum, { sql }) => sum + sql.changeCount, this.resets);
    const before = countChanges();
    const held = new Map(read.map(({ table }) => [table.name, new HeldModels()]));
    const draft = { prepared: new Set<Model>(), held };
    const turn = { label: 'draft', isWriting: false, isOver: false, draft };
    try {
      const result = await this.turns.run(turn, work);
      return { result, isCurrent: () => countChanges() === before };
    } finally {
      turn.isOver = true;
    }
  }

  /**
   * Stores the prepared changes in their order, all or none. Only inside `write`. What `alongside` writes to the storage
   * is stored with them or not at all.
   */
  batch(models: readonly Model[], alongside?: () => void): void {
    this.assertWriting();
    const prepared = new Set(models);
    const missing = [...prepared].filter((model) => !this.storedAhead.has(model));
    this.storedAhead = NONE;
    this.storage.transaction(() => {
      for (const model of missing) model.collection.store(model);
      alongside?.();
    });
    for (const model of prepared) model.collection.settle(model);
  }

  /**
   * Stores changes that would keep others waiting too long in a single batch. They are stored in steps, ahead of the
   * batch in `finish` to which they belong. As soon as anybody else reads or wants to write, nothing is stored,
   * `finish` never runs, and the answer is null.
   */
  async batchInSteps<Result>(models: readonly Model[], finish: () => Result): Promise<Result | null> {
    this.assertWriting();
    return this.storage.transactionInSteps(this.storeInSteps(models), () => {
      this.storedAhead = new Set(models);
      try {
        return finish();
      } finally {
        this.storedAhead = NONE;
      }
    });
  }

  get isWriting(): boolean {
    return this.currentTurn()?.isWriting === true;
  }

  get isDrafting(): boolean {
    return this.currentTurn()?.draft !== undefined;
  }

  /** The models of a table that belong to the running draft. */
  draftedModels(table: string): HeldModels<Model> | undefined {
    return this.currentTurn()?.draft?.held.get(table);
  }

  assertWriting(): void {
    if (!this.isWriting) throw new Error('The database can only be changed inside write()');
  }

  /** Grows with every reset, so that work that spans several writes can tell whether its data are still there. */
  get resetCount(): number {
    return this.resets;
  }

  assertNotResetSince(resetCount: number): void {
    if (this.resets !== resetCount) throw new Error('The database was reset in the meantime');
  }

  /** Removes everything, the key-value storage included. Only inside `write`. */
  reset(): void {
    this.assertWriting();
    this.storage.reset();
    this.resets++;
    for (const model of this.uncommitted) model.clearPrepared();
  }

  private currentTurn(): Turn | undefined {
    const turn = this.turns.getStore();
    return turn?.isOver ? undefined : turn;
  }

  /** Yields between the steps whether no other turn is waiting. */
  private *storeInSteps(models: readonly Model[]): Generator<boolean> {
    const turn = this.currentTurn();
    for (const [index, model] of models.entries()) {
      if (index > 0 && index % ROWS_OF_A_STEP === 0) yield this.newestTurn === turn;
      model.collection.store(model);
    }
  }

  private queue<Result>(turn: Turn, work: () => Result | Promise<Result>): Promise<Result> {
    this.newestTurn = turn;
    const result = this.lastTurn
      .then(() => this.turns.run(turn, work))
      .finally(() => {
        turn.isOver = true;
      });
    // The next turn only waits for the end of this one. Its result or failure goes to the caller.
    const ended = () => undefined;
    this.lastTurn = result.then(ended, ended);
    return result;
  }
}
