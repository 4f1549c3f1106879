import { resolvePurchaseOcrAllowedTableHeader } from '@marwinto/shared/ocr';

type Texts = readonly string[];

export interface TableBody {
  readonly headers: Texts;
  readonly rows: readonly Texts[];
}

const MIN_SHARED_COLUMNS = 3;

interface BlockColumn {
  /** Its header, and a number for where the block has that header again. */
  readonly key: string;
  readonly column: number;
}

/** Narrow notes print the same columns twice, side by side, maybe with a gap or a remark between or behind them. */
export function stackBlocksSideBySide({ headers, rows }: TableBody): TableBody {
  const words = headers.map((header) => resolvePurchaseOcrAllowedTableHeader(header) ?? header);
  // The line numbers may stand on the left alone.
  const firstOfGoods = words.findIndex((word) => word !== '' && word !== '序');
  const blocks = findBlocks(words, 0) ?? findBlocks(words, firstOfGoods);
  if (!blocks) return { headers, rows };
  const headerOf = new Map(blocks.flat().map(({ key, column }) => [key, headers[column] ?? '']));
  const keys = [...headerOf.keys()];
  return {
    headers: [...headerOf.values()],
    rows: blocks.flatMap((block) => {
      const sources = keys.map((key) => block.find((column) => column.key === key)?.column ?? -1);
      return rows.map((row) => sources.map((column) => row[column] ?? ''));
    }),
  };
}

/** The blocks that begin with the header at `start`. */
function findBlocks(words: Texts, start: number): readonly (readonly BlockColumn[])[] | undefined {
  const starts = [...words.keys()].filter((column) => column >= start && words[column] === words[start]);
  const blocks = starts.map((first, index) => keyColumns(words, first, starts[index + 1] ?? words.length));
  const [keys = [], ...others] = blocks.map((block) => block.map(({ key }) => key));
  const shared = keys.filter((key) => others.every((other) => other.includes(key)));
  return others.length > 0 && shared.length >= MIN_SHARED_COLUMNS ? blocks : undefined;
}

function keyColumns(words: Texts, first: number, end: number): readonly BlockColumn[] {
  const seen = new Map<string, number>();
  return words.slice(first, end).map((word, offset) => {
    const count = (seen.get(word) ?? 0) + 1;
    seen.set(word, count);
    return { key: `${word} ${count}`, column: first + offset };
  });
}
