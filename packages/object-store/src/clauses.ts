import type { Value } from './column.ts';

type Operator = '=' | '!=' | '<' | '<=' | '>' | '>=' | 'like' | 'not like' | 'includes';

/** A test of one row. `Row` is the least that a row must have to be tested. */
export type Condition<Row> = Tests<Row> &
  (
    | {
        readonly type: 'compare';
        readonly column: string;
        readonly operator: Operator;
        readonly value: Value;
      }
    | { readonly type: 'oneOf'; readonly column: string; readonly values: readonly Value[] }
    | { readonly type: 'notOneOf'; readonly column: string; readonly values: readonly Value[] }
    | { readonly type: 'and'; readonly conditions: readonly Condition<never>[] }
    | { readonly type: 'or'; readonly conditions: readonly Condition<never>[] }
  );

/** The parts of a query as plain data: conditions, which must all hold, the order and the page. */
export type Clause<Row> =
  | Condition<Row>
  | (Tests<Row> & { readonly type: 'sortBy'; readonly column: string; readonly order: 'asc' | 'desc' })
  | { readonly type: 'skip'; readonly count: number }
  | { readonly type: 'take'; readonly count: number };

/** Never set. Its type lets the compiler refuse a clause on a missing column or on one of another type. */
interface Tests<Row> {
  readonly tests?: (row: Row) => void;
}

type With<Name extends string, V> = { readonly [K in Name]: [V] extends [null] ? Value : Widened<V> | null };
type Widened<V> = V extends string ? string : V extends number ? number : V extends boolean ? boolean : never;
type TestedBy<C> = (C extends Condition<infer Row> ? (row: Row) => void : never) extends (
  row: infer All,
) => void
  ? All
  : never;

function compare(operator: Operator) {
  return <Name extends string, V extends Value>(column: Name, value: V): Condition<With<Name, V>> => ({
    type: 'compare',
    column,
    operator,
    value,
  });
}

export const eq = compare('=');
/** An empty column passes too, unless the value is null. */
export const notEq = compare('!=');
export const lt = compare('<');
export const lte = compare('<=');
export const gt = compare('>');
export const gte = compare('>=');
/** SQLite's LIKE: `%` and `_` are wildcards, the case of ASCII letters is ignored. */
export const like = compare('like');
/** An empty column passes too. */
export const notLike = compare('not like');
/** Contains the text exactly: no wildcards, and the case counts. */
export const includes = compare('includes');

/** The list can have any length, because it is bound as one parameter. */
export function oneOf<Name extends string, V extends Value>(
  column: Name,
  values: readonly V[],
): Condition<With<Name, V>> {
  return { type: 'oneOf', column, values };
}

export function notOneOf<Name extends string, V extends Value>(
  column: Name,
  values: readonly V[],
): Condition<With<Name, V>> {
  return { type: 'notOneOf', column, values };
}

export function and<C extends readonly Condition<never>[]>(...conditions: C): Condition<TestedBy<C[number]>> {
  return { type: 'and', conditions };
}

export function or<C extends readonly Condition<never>[]>(...conditions: C): Condition<TestedBy<C[number]>> {
  return { type: 'or', conditions };
}

export function sortBy<Name extends string>(
  column: Name,
  order: 'asc' | 'desc' = 'asc',
): Clause<{ readonly [K in Name]: Value }> {
  return { type: 'sortBy', column, order };
}

export function skip(count: number): Clause<unknown> {
  return { type: 'skip', count };
}

export function take(count: number): Clause<unknown> {
  return { type: 'take', count };
}

/** Every character that a LIKE pattern could take for a wildcard, or that is no ASCII letter or digit, becomes `_`. */
export function sanitiseLike(text: string): string {
  return text.replace(/[^a-zA-Z0-9]/g, '_');
}
