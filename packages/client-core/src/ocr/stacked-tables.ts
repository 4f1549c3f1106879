import { resolvePurchaseOcrAllowedTableHeader } from '@marwinto/shared/ocr';

type Texts = readonly string[];

export interface TableBody {
  readonly headers: Texts;
  readonly rows: readonly Texts[];
}

const MIN_SHARED_WORDS = 3;

/** Narrow notes print the same columns twice, side by side, maybe with a gap or a remark between or behind them. */
export function separateHalves({ headers, rows }: TableBody): readonly TableBody[] {
  const words = headers.map(wordOf);
  // The line numbers may stand on the left alone.
  const firstOfGoods = words.findIndex((word) => word !== '' && word !== '序');
  const starts = [0, firstOfGoods]
    .map((start) => findStarts(words, start))
    .find(({ length }) => length > 1) ?? [0];
  return starts.map((start, index) => {
    const cut = (texts: Texts): Texts => texts.slice(start, starts[index + 1]);
    return { headers: cut(headers), rows: rows.map(cut) };
  });
}

/** Where the columns begin again that begin at `start`. */
function findStarts(words: Texts, start: number): readonly number[] {
  const starts = [...words.keys()].filter((column) => column >= start && words[column] === words[start]);
  const [first = [], ...others] = starts.map((begin, index) => words.slice(begin, starts[index + 1]));
  const shared = new Set(first.filter((word) => others.every((other) => other.includes(word))));
  return shared.size >= MIN_SHARED_WORDS ? starts : [];
}

/** One table of several: columns with the same header become one. */
export function stackTables(tables: readonly TableBody[]): TableBody {
  const keyed = tables.map((table) => ({ ...table, keys: keysOf(table.headers) }));
  const headerOf = new Map(
    keyed.flatMap(({ keys, headers }) => keys.map((key, column) => [key, headers[column] ?? ''] as const)),
  );
  return {
    headers: [...headerOf.values()],
    rows: keyed.flatMap(({ keys, rows }) => {
      const columns = [...headerOf.keys()].map((key) => keys.indexOf(key));
      return rows.map((row) => columns.map((column) => row[column] ?? ''));
    }),
  };
}

/** The words of the headers, with a number for those that stand there again. */
function keysOf(headers: Texts): Texts {
  const words = headers.map(wordOf);
  return words.map((word, column) => {
    const earlier = words.slice(0, column).filter((other) => other === word);
    return `${word} ${earlier.length}`;
  });
}

function wordOf(header: string): string {
  return resolvePurchaseOcrAllowedTableHeader(header) ?? header;
}
