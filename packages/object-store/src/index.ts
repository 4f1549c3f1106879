export * from './clauses.ts';
export { type Collection, RowNotFoundError } from './collection.ts';
export {
  boolean,
  type Column,
  type ColumnKind,
  creationTime,
  date,
  normalise,
  number,
  text,
  textOf,
  UnfitValueError,
  type Value,
} from './column.ts';
export { type AnyCollection, Database, type Draft } from './database.ts';
export * from './files.ts';
export * from './ids.ts';
export {
  addColumns,
  createTable,
  type Migration,
  type MigrationAction,
  type SchemaAdditions,
  sql,
} from './migrations.ts';
export {
  Model,
  type ModelClass,
  model,
  type PreparedState,
  ReadonlyFieldError,
  type RowOf,
  type SqlRowOf,
} from './model.ts';
export type { Query } from './query.ts';
export { hasLostCommits } from './salvage/pages.ts';
export { type SalvagedFile, salvageFile } from './salvage/salvage.ts';
export { columnIndexName, type Schema, type SchemaSqlKind } from './schema.ts';
export { openStorages, type SqlRow, Storage, type StorageOptions } from './storage.ts';
export * from './sync.ts';
export {
  type AnyRow,
  type Columns,
  propertyName,
  quoteIdentifier,
  type StoreColumns,
  type SyncStatus,
  type Table,
} from './table.ts';
