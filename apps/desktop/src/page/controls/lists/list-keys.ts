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
