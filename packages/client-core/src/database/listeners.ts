import type { Database } from '@marwinto/object-store';

/** The listeners of each database, in the order in which they were added. They are forgotten with the database. */
export class DatabaseListeners<Listener extends object> {
  private readonly byDatabase = new WeakMap<Database, Set<Listener>>();

  /** Returns the function that removes the listener. One that is added twice is called once. */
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
