/*
 * Puts questions to one small table of books and checks the answers in two ways. A list of cases
 * compares the ids that several reading methods return with ids worked out by hand. A property
 * test lets fast-check build nested conditions and compares what SQL finds with `holds`, which
 * judges the same condition in plain JavaScript. The other tests look at long lists, query plans
 * and unknown columns. All share one library that is filled once and then only read.
 */
import * as fc from 'fast-check';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import {
  and,
  type Clause,
  type Condition,
  eq,
  gt,
  gte,
  includes,
  like,
  lt,
  lte,
  notEq,
  notLike,
  notOneOf,
  oneOf,
  or,
  sanitiseLike,
  skip,
  sortBy,
  take,
} from './index.ts';
import { buildSelect } from './query-sql.ts';
import { addBooks, type Book, openLibrary } from './testing/library.ts';

const library = openLibrary();
const { books } = library;

beforeAll(async () => {
  // A book without `_status` counts as synced. The price of `d` is 0.30000000000000004, not 0.3,
  // and the remarks `x` and `X` differ only in case. `gone` has 20 pages like `b` and `d`, so a
  // query that let deleted rows through would show it.
  await addBooks(
    library,
    { id: 'a', title: '100% wool', pages: 10, price: 1.5, remark: 'x', is_lent: true },
    { id: 'b', title: "O'Brien", pages: 20, price: 0, remark: '', _status: 'created' },
    { id: 'c', title: 'Größe', pages: 30, price: null, remark: null },
    { id: 'd', title: '连衣裙', pages: 20, price: 0.1 + 0.2, remark: 'X' },
    { id: 'gone', title: 'deleted here, not yet on the server', pages: 20, _status: 'deleted' },
  );
});
afterAll(() => library.storage.close());

/**
 * The books that can be found have ids of one letter, so the length of the joined text is the
 * number of rows.
 */
const idsOf = (rows: readonly { readonly id: string }[]) => rows.map(({ id }) => id).join('');

describe('a query', () => {
  // Each case names the expected ids as one word. `cbda` follows from 30, 20, 20 and 10 pages,
  // where price 0 puts `b` before `d`. `bc` for `notLike` shows that a null remark counts as no
  // match.
  it.each<[string, string, readonly Clause<Book['raw']>[]]>([
    ['everything but rows marked as deleted', 'abcd', []],
    ['all clauses together', 'b', [eq('pages', 20), eq('remark', '')]],
    ['an empty column', 'c', [eq('remark', null)]],
    ['a column that is not empty', 'abd', [notEq('remark', null)]],
    ['a flag', 'a', [eq('is_lent', true)]],
    ['LIKE without regard to the case', 'ad', [like('remark', 'x')]],
    ['no match of LIKE', 'bc', [notLike('remark', 'x')]],
    ['a text that holds a wildcard', 'a', [includes('title', '0%')]],
    ['the exact case', '', [includes('title', 'WOOL')]],
    ['a sanitised pattern', 'c', [like('title', `%${sanitiseLike('Größe')}%`)]],
    ['a quote', 'b', [eq('title', "O'Brien")]],
    ['a sum of binary fractions', 'd', [oneOf('price', [0.1 + 0.2])]],
    ['an empty list', '', [oneOf('id', [])]],
    ['what waits to be pushed', 'b', [notEq('_status', 'synced')]],
    ['what the server has', 'acd', [eq('_status', 'synced')]],
    ['several states', 'abcd', [oneOf('_status', ['synced', 'created'])]],
    ['an order within an order', 'cbda', [sortBy('pages', 'desc'), sortBy('price')]],
    ['a page', 'bc', [sortBy('id'), skip(1), take(2)]],
    ['all but the first rows', 'cd', [sortBy('id'), skip(2)]],
  ])('finds %s', (_, expected, clauses) => {
    const query = books.query(...clauses);
    const found = idsOf(query.rows());
    // Without `sortBy` SQL promises no order, so the letters are sorted before they are compared.
    expect(clauses.some(({ type }) => type === 'sortBy') ? found : [...found].sort().join('')).toBe(expected);
    expect(query.count()).toBe(expected.length);
    expect(query.firstRow()?.id).toBe(found[0]);
    expect(idsOf(query.models())).toBe(found);
    expect(idsOf([...query.iterate()])).toBe(found);
  });

  it('answers nested conditions as a filter of the rows does', async () => {
    const all = books.query().rows();
    await fc.assert(
      fc.property(conditions, (condition) => {
        // The filter keeps the order of `all`, which must therefore already be the order of the
        // ids.
        const expected = all.filter((row) => holds(condition, row));
        expect(idsOf(books.query(condition, sortBy('id')).rows())).toBe(idsOf(expected));
      }),
      { numRuns: 500 },
    );
  });

  it('takes lists of any length', () => {
    // Far more values than the 32,766 parameters that SQLite accepts in one statement by default.
    const many = Array.from({ length: 50_000 }, (_, index) => `none-${index}`);
    expect(idsOf(books.query(oneOf('id', [...many, 'b', "'"])).rows())).toBe('b');
    expect(books.query(notOneOf('id', many)).count()).toBe(4);
  });

  it.each<[string, Clause<Book['raw']>]>([
    ['the ids of a list', oneOf('id', ['a', 'b'])],
    ['an indexed column', eq('shelf_id', 'a')],
    ['what waits to be pushed', notEq('_status', 'synced')],
    ['what was created here', eq('_status', 'created')],
    ['what was changed or deleted here', oneOf('_status', ['updated', 'deleted'])],
  ])('finds %s by an index', (_, clause) => {
    const { sql, params } = buildSelect(books.sql, [clause], 'rows');
    const [step] = library.storage.all<{ detail: string }>(`explain query plan ${sql}`, params);
    // A plain scan of the table names no index in its plan and fails here.
    expect(step?.detail).toContain('books USING INDEX ');
  });

  it('refuses what is no column, whatever it spells', () => {
    // Put between double quotes unchecked, this would read as a valid comparison of `title` with
    // itself.
    const name: string = 'title" = "title" or "id';
    const untyped = library.database.collections.get('books');
    expect(() => untyped?.query(eq(name, 'x')).rows()).toThrow(`books has no column ${name}`);
    expect(() => untyped?.query(sortBy(name)).rows()).toThrow(`books has no column ${name}`);
    // @ts-expect-error: no such column
    expect(() => books.query(eq('titel', 'x')).rows()).toThrow('has no column');
    // @ts-expect-error: the column holds numbers
    expect(books.query(eq('pages', 'x')).rows()).toEqual([]);
  });
});

type Compared = 'pages' | 'price' | 'remark';
/**
 * No book has 25 pages: the value falls between 20 and 30, where `<` and `<=` must agree.
 */
const values = { pages: [10, 20, 25], price: [0, 1.5, null], remark: ['', 'x', null] } as const;
const comparisons = { '=': eq, '!=': notEq, '<': lt, '<=': lte, '>': gt, '>=': gte };

const { condition: conditions } = fc.letrec<{ condition: Condition<Book['raw']> }>((tie) => {
  const column = fc.constantFrom<Compared>('pages', 'price', 'remark');
  // The column is drawn first, so that the value suits its type.
  const comparison = column.chain((name) =>
    fc
      .tuple(fc.constantFrom(...Object.values(comparisons)), fc.constantFrom(...values[name]))
      .map(([compare, value]) => compare(name, value)),
  );
  const list = column.chain((name) =>
    fc
      .tuple(fc.constantFrom(oneOf, notOneOf), fc.subarray<string | number | null>([...values[name]]))
      .map(([make, listed]) => make(name, listed)),
  );
  // The array may be empty: `and()` then holds for every row and `or()` for none, and the SQL has
  // to agree.
  const nested = fc
    .tuple(fc.constantFrom(and, or), fc.array(tie('condition'), { maxLength: 3 }))
    .map(([join, parts]) => join(...parts));
  return {
    condition: fc.oneof({ maxDepth: 4 }, comparison, list, nested) as fc.Arbitrary<Condition<Book['raw']>>,
  };
});

/** The meaning of a condition, computed without SQL. */
function holds(condition: Condition<never>, row: Readonly<Book['raw']>): boolean {
  if (condition.type === 'and') return condition.conditions.every((part) => holds(part, row));
  if (condition.type === 'or') return condition.conditions.some((part) => holds(part, row));
  const stored = row[condition.column as Compared];
  if (condition.type === 'oneOf') return condition.values.includes(stored);
  if (condition.type === 'notOneOf') return !condition.values.includes(stored);
  const { operator, value } = condition;
  // Null equals null here, unlike in SQL, so `eq` with null finds the empty columns.
  if (operator === '=') return stored === value;
  if (operator === '!=') return stored !== value;
  // JavaScript would take null for 0 and find the price of `c` below 1.5. In SQL such a comparison
  // never holds.
  if (stored === null || value === null) return false;
  if (operator === '<') return stored < value;
  if (operator === '<=') return stored <= value;
  return operator === '>' ? stored > value : stored >= value;
}
