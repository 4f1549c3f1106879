import {
  measureElement,
  observeElementOffset,
  useVirtualizer,
  type Virtualizer,
  type VirtualizerOptions,
} from '@tanstack/react-virtual';
import { type RefObject, useLayoutEffect, useRef } from 'react';
import type { ListEntry } from './list-entries.ts';

const HEADING_HEIGHT = 28;
/** Above and below what is in sight, so that a turn of the wheel meets no gap. */
const DRAWN_AHEAD = 270;

export interface ListWindow {
  /** The entries in sight and a few more. */
  readonly visible: readonly number[];
  /** The heading that stays at the top although its own place is out of sight. */
  readonly pinned: number | undefined;
  /** The room of the entries above and below. */
  readonly above: number;
  readonly below: number;
  readonly measure: (element: Element | null) => void;
  readonly reveal: (index: number) => void;
  /** How many rows fit. */
  readonly page: () => number;
}

/** Renders only what is in sight: a list of thousands costs as much as one of twenty. */
export function useWindow<Row>(
  list: RefObject<HTMLElement | null>,
  entries: readonly ListEntry<Row>[],
  usualHeight = 34,
): ListWindow {
  const rowHeight = useRef(usualHeight);
  const hasHeadings = entries[0]?.kind === 'heading';
  const isEmpty = entries.length === 0;
  const virtualizer = useVirtualizer<HTMLElement, HTMLElement>({
    count: entries.length,
    getScrollElement: () => list.current,
    getItemKey: (index) => entries[index]?.key ?? index,
    estimateSize: (index) => (entries[index]?.kind === 'heading' ? HEADING_HEIGHT : rowHeight.current),
    ...KEPT_WHILE_HIDDEN,
    scrollPaddingStart: hasHeadings ? HEADING_HEIGHT : 0,
    overscan: Math.ceil(DRAWN_AHEAD / usualHeight),
  });

  // Rows out of sight are taken to be as high as those in sight, which grow with the height of the window.
  useLayoutEffect(() => {
    const learnHeight = (): void => {
      const rows = [...(list.current?.querySelectorAll<HTMLElement>(':scope > [data-index]') ?? [])];
      const height = rows.find((row) => row.ariaCurrent !== 'true')?.offsetHeight;
      if (!height || height === rowHeight.current) return;
      rowHeight.current = height;
      virtualizer.measure();
      for (const row of rows) virtualizer.resizeItem(Number(row.dataset.index), row.offsetHeight);
    };
    if (!isEmpty) learnHeight();
    window.addEventListener('resize', learnHeight);
    return () => window.removeEventListener('resize', learnHeight);
  }, [isEmpty, list, virtualizer]);

  const items = virtualizer.getVirtualItems();
  const first = items[0];
  const pinned = first && hasHeadings ? findPinned(entries, first.index) : undefined;
  return {
    visible: items.map((item) => item.index),
    pinned,
    above: (first?.start ?? 0) - (pinned === undefined ? 0 : HEADING_HEIGHT),
    below: virtualizer.getTotalSize() - (items.at(-1)?.end ?? 0),
    measure: (element) => virtualizer.measureElement(element as HTMLElement | null),
    reveal: (index) => virtualizer.scrollToIndex(index),
    page: () => Math.max(1, Math.floor((list.current?.clientHeight ?? 0) / rowHeight.current) - 1),
  };
}

type Options = VirtualizerOptions<HTMLElement, HTMLElement>;

/** A hidden workspace has no heights, and its list seems to stand at the top: rows and place stay as they were. */
export const KEPT_WHILE_HIDDEN: Pick<Options, 'measureElement' | 'observeElementOffset'> = {
  measureElement: measureShown,
  observeElementOffset: (instance, note) =>
    observeElementOffset(instance, (offset, isScrolling) => {
      if (instance.scrollElement?.checkVisibility()) note(offset, isScrolling);
    }),
};

function measureShown(
  element: HTMLElement,
  entry: ResizeObserverEntry | undefined,
  list: Virtualizer<HTMLElement, HTMLElement>,
): number {
  const height = measureElement(element, entry, list);
  if (height > 0) return height;
  const index = list.indexFromElement(element);
  return list.measurementsCache[index]?.size ?? list.options.estimateSize(index);
}

/** The heading of the first rendered entry, unless it is rendered as well. */
function findPinned(entries: readonly ListEntry<unknown>[], first: number): number | undefined {
  const heading = entries.findLastIndex((entry, index) => index <= first && entry.kind === 'heading');
  return heading < first ? heading : undefined;
}
