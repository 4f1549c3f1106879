/**
 * Puts what is there now where it was shown before, and what is new behind it: somebody may be about to click the next
 * item. Of one that stands there twice the last counts.
 */
export function inPlaces<Item>(
  shown: readonly Item[],
  now: readonly Item[],
  keyOf: (item: Item) => unknown,
): readonly Item[] {
  const known = new Map(now.map((item) => [keyOf(item), item]));
  const kept = shown.flatMap((item) => known.get(keyOf(item)) ?? []);
  const places = new Set(shown.map(keyOf));
  return [...kept, ...now.filter((item) => !places.has(keyOf(item)))];
}
