export function snakeToCamel(key: string): string {
  return key.replace(/[_-]([a-z])/gi, (_, letter: string) => letter.toUpperCase());
}

export function camelToSnake(key: string): string {
  return key.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`);
}

/** Application form of a stored record: camel-case keys, and times as dates. */
export function keysToCamel(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(keysToCamel);
  if (!isPlainRecord(value)) return value;
  return mapEntries(value, (key, member) => [
    snakeToCamel(key),
    typeof member === 'number' && /_(?:at|date)$/.test(key) ? new Date(member) : keysToCamel(member),
  ]);
}

/** Stored form of an application record: snake-case keys, and times as epoch milliseconds. */
export function keysToSnake(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(keysToSnake);
  if (!isPlainRecord(value)) return value;
  return mapEntries(value, (key, member) => [
    camelToSnake(key),
    member instanceof Date && /(?:At|Date)$/.test(key) ? member.getTime() : keysToSnake(member),
  ]);
}

export function toRaw(record: object): Record<string, unknown> {
  return keysToSnake(record) as Record<string, unknown>;
}

/** Defines each member anew, so that a key such as "__proto__" stays a plain member. */
function mapEntries(
  record: Readonly<Record<string, unknown>>,
  map: (key: string, member: unknown) => readonly [string, unknown],
): Record<string, unknown> {
  return Object.fromEntries(Object.entries(record).map(([key, member]) => map(key, member)));
}

function isPlainRecord(value: unknown): value is Readonly<Record<string, unknown>> {
  if (typeof value !== 'object' || value === null) return false;
  const prototype: unknown = Object.getPrototypeOf(value);
  return prototype === Object.prototype || prototype === null;
}
