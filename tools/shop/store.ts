import { authorizeSystemSyncWrite, dbWriteTransaction } from '@marwinto/client-core/database';
import type { Database } from '@marwinto/object-store';
import type { GeneratedShop } from './generate.ts';

/** Writes a small business event by event, as the client writes what it receives. A file is written far quicker. */
export async function storeShop(database: Database, shop: GeneratedShop): Promise<void> {
  const authority = authorizeSystemSyncWrite('sync_replay');
  for (const { rows, changes = [] } of shop.events()) {
    await dbWriteTransaction(database, {
      authority,
      writeSync: (_, transaction) => {
        transaction.add(
          rows.map(({ table, values }) => database.collectionNamed(table).prepareCreateFromRaw(values)),
          changes.map(({ table, values }) =>
            database
              .collectionNamed(table)
              .find(values.id)
              .prepareUpdate(({ raw }) => Object.assign(raw, values)),
          ),
        );
      },
    });
  }
}
