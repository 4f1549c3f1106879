import type { Column, Value } from './column.ts';

export type SyncStatus = 'synced' | 'created' | 'updated' | 'deleted';

/** The columns that the store keeps on every row. */
export interface StoreColumns {
  id: string;
  /** Whether the row equals the server's copy ('synced') or waits to be pushed. */
  _status: SyncStatus;
  /** The columns changed since the last synchronisation, joined by commas. */
  _changed: string;
}

/** A row of a table that is not known at compile time. */
export interface AnyRow extends StoreColumns {
  [column: string]: Value;
}

export type Columns = Readonly<Record<string, Column>>;

export interface Table {
  readonly name: string;
  /** In the order of the definition, without the store's own columns. */
  readonly columns: Columns;
}

/** The plain row of a table with these columns. */
export type RowOfColumns<C extends Columns> = {
  [K in keyof StoreColumns | keyof C]: K extends keyof StoreColumns
    ? StoreColumns[K]
    : K extends keyof C
      ? C[K]['types']['stored']
      : never;
};

type CamelCase<S extends string> = S extends `${infer Head}_${infer Tail}`
  ? `${Head}${Capitalize<CamelCase<Tail>>}`
  : S;

type PropertyOf<Name, C extends Column> = C['types']['property'] extends string
  ? C['types']['property']
  : CamelCase<Name & string>;

/** The properties of a model of a table with these columns. */
export type FieldsOfColumns<C extends Columns> = {
  [K in keyof C as C[K]['types']['access'] extends 'writable'
    ? PropertyOf<K, C[K]>
    : never]: C[K]['types']['field'];
} & {
  readonly [K in keyof C as C[K]['types']['access'] extends 'writable'
    ? never
    : PropertyOf<K, C[K]>]: C[K]['types']['field'];
};

export function propertyName(name: string, column: Column): string {
  return column.property ?? name.replace(/_([^_])/g, (_, letter: string) => letter.toUpperCase());
}

export const STORE_COLUMNS: readonly (keyof StoreColumns)[] = ['id', '_status', '_changed'];

export function quoteIdentifier(name: string): string {
  return `"${name.replaceAll('"', '""')}"`;
}
