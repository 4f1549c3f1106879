import type { Database, Model } from '@marwinto/object-store';
import { convertPayloadToSyncChanges, type SyncChangeSet } from '@marwinto/shared/sync';

/** Stores new rows, and changes of known ones, so that they wait to be pushed. */
export async function writeLocally(database: Database, ...changes: readonly SyncChangeSet[]): Promise<void> {
  await database.write(() => {
    const models = changes.flatMap((set) =>
      Object.entries(convertPayloadToSyncChanges(set)).flatMap(([table, { created, updated }]): Model[] => {
        const collection = database.collectionNamed(table);
        return [
          ...created.map((row) => collection.prepareCreateFromRaw(row)),
          ...updated.map((row) =>
            collection.find(String(row.id)).prepareUpdate((model) => {
              // The server alone sets that time.
              const { last_modified: _, ...columns } = collection.table.columns;
              for (const name of Object.keys(columns)) {
                if (row[name] !== undefined) model.setColumn(name, row[name]);
              }
            }),
          ),
        ];
      }),
    );
    database.batch(models);
  });
}
