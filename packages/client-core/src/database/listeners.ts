import type { Database } from '@marwinto/object-store';

/** Who wants to hear of something in a database, in the order of asking. They are forgotten with the database. */
export class DatabaseListeners<Listener extends object> {
  private readonly byDatabase = new WeakMap<Database, Set<Listener>>();

  /** Answers how to stop listening. Who asks twice is told once. */
  add(database: Database, listener: Listener): () => void {
    const listeners = this.byDatabase.get(database) ?? new Set();
    this.byDatabase.set(database, listeners.add(listener));
    return () => {
      listeners.delete(listener);
    };
  }

  of(database: Database): readonly Listener[] {
    return [...(this.byDatabase.get(database) ?? [])];
  }
}
