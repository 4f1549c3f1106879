/*
 * Checks with a counting generator that a session repeats its id until it is reset, and that the
 * default generator gives a UUID.
 */
import { expect, it } from 'vitest';
import { createRequestIdSession } from './request-id.ts';

it('holds one request id until the form is reset', () => {
  let count = 0;
  const session = createRequestIdSession(() => `id-${++count}`);
  expect([session.current(), session.current(), session.reset(), session.current()]).toEqual([
    'id-1',
    'id-1',
    'id-2',
    'id-2',
  ]);
  // An id of the `req-` fallback would fail this pattern.
  expect(createRequestIdSession().current()).toMatch(/^[0-9a-f-]{36}$/);
});
