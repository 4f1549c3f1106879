import { columnIndexName, type Database, type Schema } from '@marwinto/object-store';
import {
  buildCreateCompositeIndexSql,
  buildDropCompositeIndexSql,
  DOCUMENT_SEARCH_INDEXES,
  MOBILE_DB_COMPOSITE_INDEXES,
} from '../../database/index.ts';

export interface HeldIndex {
  readonly name: string;
  readonly table: string;
  readonly dropSql: string;
  readonly createSql: string;
}

/** The indexes that are built once all rows are stored: kept up row by row, they would cost many times as much. */
export function buildInitialPullHeldIndexes({ tables }: Schema): HeldIndex[] {
  const ofColumns = tables.flatMap(({ name: table, columns }) =>
    Object.entries(columns)
      .filter(([, { isIndexed }]) => isIndexed)
      .map(([column]) => ({ name: columnIndexName(table, column), table, columns: [column] })),
  );
  return [...ofColumns, ...MOBILE_DB_COMPOSITE_INDEXES, ...DOCUMENT_SEARCH_INDEXES].map((index) => ({
    name: index.name,
    table: index.table,
    dropSql: buildDropCompositeIndexSql(index),
    createSql: buildCreateCompositeIndexSql(index),
  }));
}

/** Drops the indexes and returns how many. */
export async function holdInitialPullIndexes(database: Database): Promise<number> {
  const { storage } = database;
  const indexes = buildInitialPullHeldIndexes(storage.schema);
  await database.write(
    () => storage.execute(...indexes.map(({ dropSql }) => dropSql)),
    'sync-initial-pull-index-hold',
  );
  return indexes.length;
}

/** Builds the indexes table by table, so that other work can run in between. */
export async function releaseInitialPullIndexes(database: Database): Promise<number> {
  const { storage } = database;
  const indexes = buildInitialPullHeldIndexes(storage.schema);
  for (const ofTable of Map.groupBy(indexes, ({ table }) => table).values()) {
    const statements = ofTable.map(({ createSql }) => createSql);
    await database.write(() => storage.execute(...statements), 'sync-initial-pull-index-release');
  }
  return indexes.length;
}
