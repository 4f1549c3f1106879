export function escapeSqlLikePattern(value: string): string {
  return value.replace(/[\\%_]/g, '\\$&');
}

/** Escapes a text that a regular expression has to match literally. */
export function escapePattern(text: string): string {
  return text.replace(/[.*+?^${}()|[\]\\]/g, '\\$&');
}

const END_MARKS = /^[\s\p{Term}]+|[\s\p{Term}]+$/gu;

/** What is searched for: a comma makes an input method write the name that it shows, and stays behind it. */
export function trimSearch(typed: string): string {
  return typed.replace(END_MARKS, '');
}

export function normalizeTextContainsQuery(rawQuery: string): string {
  return rawQuery.trim().toLowerCase();
}

/** An empty query matches nothing. */
export function matchesTextContains(haystack: string, rawQuery: string): boolean {
  const query = normalizeTextContainsQuery(rawQuery);
  return query !== '' && haystack.toLowerCase().includes(query);
}

/** None for a query with a wildcard in it: this pattern carries no escapes. */
export function sqliteLikeContainsPattern(rawQuery: string): string | undefined {
  const query = rawQuery.trim();
  return query === '' || /[%_]/.test(query) ? undefined : `%${query}%`;
}

export function postgresLikeContainsPattern(rawQuery: string): string | undefined {
  const query = normalizeTextContainsQuery(rawQuery);
  return query === '' ? undefined : `%${escapeSqlLikePattern(query)}%`;
}
