import { compareCodeUnits } from '../text/code-units.ts';

/** The value with every record's members sorted and those without a value left out. */
export function canonicalizeJsonValue(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(canonicalizeJsonValue);
  if (value instanceof Date) return value.toJSON();
  if (typeof value !== 'object' || value === null) return value;
  return Object.fromEntries(
    sortedMembers(value).map(([name, member]) => [name, canonicalizeJsonValue(member)]),
  );
}

/**
 * Gives equal values the same text, whatever the order in which their members were set, so that digests can be
 * compared. The text is put together here, because an object lists whole-number names by their value and not as texts.
 */
export function canonicalJsonStringify(value: unknown): string {
  if (Array.isArray(value)) return `[${Array.from(value, canonicalJsonStringify).join(',')}]`;
  if (typeof value !== 'object' || value === null || value instanceof Date)
    return JSON.stringify(value) ?? 'null';
  const members = sortedMembers(value).map(
    ([name, member]) => `${JSON.stringify(name)}:${canonicalJsonStringify(member)}`,
  );
  return `{${members.join(',')}}`;
}

function sortedMembers(record: object): [string, unknown][] {
  return Object.entries(record)
    .filter(([, member]) => member !== undefined)
    .sort(([a], [b]) => compareCodeUnits(a, b));
}
