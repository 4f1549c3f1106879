import type { Database } from '@marwinto/object-store';

/** Texts that outlive the program. */
export interface KeyValueStorage {
  readonly getItem: (key: string) => Promise<string | null>;
  readonly setItem: (key: string, value: string) => Promise<void>;
  readonly removeItem: (key: string) => Promise<void>;
}

/** The texts live in the database's file, and go with it. */
export function createDatabaseLocalStorage({ storage }: Database): KeyValueStorage {
  return {
    getItem: async (key) => storage.getLocal(key),
    setItem: async (key, value) => storage.setLocal(key, value),
    removeItem: async (key) => storage.removeLocal(key),
  };
}

/**
 * Stores texts together, without waiting until the disk has them. After a power cut nothing can be there that was
 * stored later, so a later write that matters keeps them too. Inside a transaction they are a part of it.
 */
export function storeLocalTexts({ storage }: Database, texts: ReadonlyMap<string, string>): void {
  const store = () => {
    for (const [key, text] of texts) storage.setLocal(key, text);
  };
  if (storage.isInTransaction) {
    store();
    return;
  }
  storage.run('pragma synchronous = normal');
  try {
    storage.transaction(store);
  } finally {
    storage.run('pragma synchronous = full');
  }
}
