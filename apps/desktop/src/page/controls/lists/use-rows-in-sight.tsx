import { defaultRangeExtractor, type Range, useVirtualizer } from '@tanstack/react-virtual';
import { type ReactNode, type RefObject, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { rowsOf } from './list-keys.ts';
import { KEPT_WHILE_HIDDEN } from './use-window.ts';

export interface RowsInSightOptions<Row> {
  /** Scrolls, and holds the list and nothing above it. */
  readonly body: RefObject<HTMLElement | null>;
  readonly rows: readonly Row[];
  readonly keyOf: (row: Row) => string;
  /** The key of the row where Tab stops; without it Tab stops at the first one. */
  readonly tabStop?: string | undefined;
}

const UNMEASURED = { height: 84, columns: 1 };

/**
 * For rows of one height that have the keys themselves, side by side where there is room. Draws those in sight and a
 * few more; the one with the keys and the one where Tab stops are there wherever they lie, each between its neighbours.
 */
export function useRowsInSight<Row>(
  options: RowsInSightOptions<Row>,
): (renderRow: (row: Row) => ReactNode) => ReactNode {
  const { body, rows, keyOf, tabStop } = options;
  const [{ height, columns }, setShape] = useState(UNMEASURED);
  const [focused, setFocused] = useState<string>();
  const keys = useRef(new WeakMap<Element, string>());
  // biome-ignore lint/correctness/useExhaustiveDependencies: the function reads nothing but the row.
  const places = useMemo(() => new Map(rows.map((row, index) => [keyOf(row), index])), [rows]);

  function extract(range: Range): number[] {
    const kept = [tabStop, focused]
      .map((key = '') => places.get(key) ?? 0)
      .flatMap((place) => [place - 1, place, place + 1])
      .map((place) => Math.floor(place / columns))
      .filter((line) => line >= 0 && line < range.count);
    return [...new Set([...defaultRangeExtractor(range), ...kept])].sort((a, b) => a - b);
  }

  const virtualizer = useVirtualizer<HTMLElement, HTMLElement>({
    count: Math.ceil(rows.length / columns),
    getScrollElement: () => body.current,
    estimateSize: () => height,
    rangeExtractor: extract,
    overscan: 8,
    ...KEPT_WHILE_HIDDEN,
  });
  const lines = virtualizer.getVirtualItems().map(({ index, start, end }) => ({
    index,
    start,
    end,
    rows: rows.slice(index * columns, (index + 1) * columns),
  }));

  useLayoutEffect(() => {
    const drawn = rowsOf(body.current?.querySelector('ul'));
    for (const [index, row] of lines.flatMap((line) => line.rows).entries()) {
      const element = drawn[index];
      if (element) keys.current.set(element, keyOf(row));
    }
  });

  // The next row is there before the next key, even where many were pressed within one frame.
  useLayoutEffect(() => {
    const list = body.current;
    const follow = ({ target }: FocusEvent): void => {
      const row = (target as Element).closest('li');
      if (row) setFocused(keys.current.get(row));
    };
    list?.addEventListener('focusin', follow);
    return () => list?.removeEventListener('focusin', follow);
  }, [body]);

  // A wider window has room for more columns. Hidden rows have no height.
  useLayoutEffect(() => {
    const list = body.current?.querySelector('ul');
    if (!list) return;
    const observer = new ResizeObserver(() => {
      const now = rowsOf(list)[0]?.offsetHeight;
      if (now)
        setShape({ height: now, columns: getComputedStyle(list).gridTemplateColumns.split(' ').length });
    });
    observer.observe(list);
    return () => observer.disconnect();
  }, [body]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: lines are taken to be as high as before until then.
  useLayoutEffect(() => virtualizer.measure(), [virtualizer, height]);

  return (renderRow) => [
    ...lines.flatMap((line, index) => [
      <Gap key={`above ${line.index}`} height={line.start - (lines[index - 1]?.end ?? 0)} />,
      ...line.rows.map(renderRow),
    ]),
    <Gap key="below" height={virtualizer.getTotalSize() - (lines.at(-1)?.end ?? 0)} />,
  ];
}

/** Stands in for rows out of sight. */
function Gap({ height }: { readonly height: number }) {
  return height > 0 && <li role="presentation" style={{ height, gridColumn: '1 / -1' }} />;
}
