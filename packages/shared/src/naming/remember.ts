/**
 * Computes each key's value once and keeps it: for conversions that a search repeats over the same names. Marked so
 * that a page that only imports a neighbour of these conversions is built without the pinyin dictionary (300 kB).
 */
// @__NO_SIDE_EFFECTS__
export function remember<Key, Value>(compute: (key: Key) => Value): (key: Key) => Value {
  const values = new Map<Key, Value>();
  return (key) => {
    const known = values.get(key);
    if (known !== undefined) return known;
    const value = compute(key);
    values.set(key, value);
    return value;
  };
}
