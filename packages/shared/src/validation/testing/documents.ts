import type { PersistenceValidationResult } from '../issues.ts';

export const ID = 'a0000000-0000-4000-8000-000000000001';
export const OTHER_ID = 'a0000000-0000-4000-8000-000000000002';

/** The issues as "path: message", in their order. */
export function issuesOf(result: PersistenceValidationResult<unknown>): string[] {
  return result.ok ? [] : result.issues.map(({ path, message }) => `${path.join('.')}: ${message}`);
}
