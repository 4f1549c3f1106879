import type { KeyboardEvent } from 'react';

/** The row that a key leads to, or nothing when the key doesn't move the choice. Without a choice, index is −1. */
export function rowAfterKey(key: string, index: number, count: number, page: number): number | undefined {
  const last = count - 1;
  const target = {
    ArrowDown: index + 1,
    ArrowUp: index < 0 ? last : index - 1,
    PageDown: Math.max(index, 0) + page,
    PageUp: index - page,
    Home: 0,
    End: last,
  }[key];
  if (target === undefined || count === 0) return undefined;
  return Math.min(last, Math.max(0, target));
}

/**
 * The same for rows that have the keys themselves, of which there may be too many to be seen: left to the browser, a
 * page would move them out of sight and leave the keys there. Nothing at the end that an arrow key points to.
 */
export function rowWithKeys<Row extends Element>(
  { key, target }: KeyboardEvent,
  rows: readonly Row[],
): Row | undefined {
  const index = rows.findIndex((row) => row.contains(target as Node));
  const row = rows[index];
  const next = row && rowAfterKey(key, index, rows.length, rowsInSight(row));
  return next === undefined || (next === index && key.startsWith('Arrow')) ? undefined : rows[next];
}

/** The rows of a list, without what stands in for those that aren't drawn. */
export function rowsOf(list: Element | null | undefined): readonly HTMLElement[] {
  return [...(list?.querySelectorAll<HTMLElement>(':scope > li:not([role="presentation"])') ?? [])];
}

function rowsInSight(row: Element): number {
  let place = row.parentElement;
  while (place?.parentElement && place.scrollHeight <= place.clientHeight) place = place.parentElement;
  return Math.max(1, Math.floor((place?.clientHeight ?? 0) / row.clientHeight) - 1);
}
