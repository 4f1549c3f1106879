/** A list with headings between its rows, as one sequence. */
export type ListEntry<Row> =
  | { readonly kind: 'heading'; readonly key: string; readonly text: string }
  | { readonly kind: 'row'; readonly key: string; readonly row: Row };

/** Rows of one heading stand together already: a new one begins wherever its text changes. */
export function listEntries<Row>(
  rows: readonly Row[],
  keyOf: (row: Row) => string,
  headingOf: ((row: Row) => string) | undefined,
): readonly ListEntry<Row>[] {
  const entries: ListEntry<Row>[] = [];
  let heading = '';
  for (const row of rows) {
    const key = keyOf(row);
    const text = headingOf?.(row) ?? '';
    if (text !== heading) entries.push({ kind: 'heading', key: `heading ${key}`, text });
    heading = text;
    entries.push({ kind: 'row', key, row });
  }
  return entries;
}
