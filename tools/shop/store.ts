import { authorizeSystemSyncWrite, dbWriteTransaction } from '@marwinto/client-core/database';
import type { AnyCollection, Database } from '@marwinto/object-store';
import type { GeneratedShop } from './generate.ts';

/** Writes a business event by event, as the client writes what it receives. For more than a few thousand rows, write a file. */
export async function storeShop(database: Database, shop: GeneratedShop): Promise<void> {
  const authority = authorizeSystemSyncWrite('sync_replay');
  for (const { rows, changes = [] } of shop.events()) {
    await dbWriteTransaction(database, {
      authority,
      writeSync: (_, transaction) => {
        transaction.add(
          rows.map(({ table, values }) => collectionOf(database, table).prepareCreateFromRaw(values)),
          changes.map(({ table, values }) =>
            collectionOf(database, table)
              .find(values.id)
              .prepareUpdate(({ raw }) => Object.assign(raw, values)),
          ),
        );
      },
    });
  }
}

function collectionOf(database: Database, table: string): AnyCollection {
  const collection = database.collections.get(table);
  if (!collection) throw new Error(`The database has no table ${table}`);
  return collection;
}
