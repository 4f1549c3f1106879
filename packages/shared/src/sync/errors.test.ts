/*
 * Pins how a refusal code maps to a category, an action and an effect on the push, and that a
 * refusal is still read when its code is unknown here.
 */
import { expect, it } from 'vitest';
import {
  getSyncErrorAction,
  getSyncErrorCategory,
  isSyncConvergenceError,
  isSyncHardFailure,
  syncErrorDetailSchema,
} from './errors.ts';

// 'constructor' is a member that plain objects inherit; it has to end as 'system', so the lookup
// may count own keys only.
it.each([
  ['CONFLICT', 'recoverable', 'retry', 'fails the push'],
  ['FIELD_TYPE_INVALID', 'data', 'converge', 'converges'],
  ['PERMISSION_DENIED', 'business', 'converge', 'converges'],
  ['CAUSALITY_CONFLICT', 'business', 'manual_intervention', 'converges'],
  ['SEQUENCE_CONFLICT', 'business', 'manual_intervention', 'is not understood'],
  ['', 'system', 'manual_intervention', 'is not understood'],
  ['constructor', 'system', 'manual_intervention', 'is not understood'],
])('the code "%s" is %s, asks for %s and %s', (code, category, action, outcome) => {
  expect([getSyncErrorCategory(code), getSyncErrorAction(code)]).toEqual([category, action]);
  expect([isSyncHardFailure(code), isSyncConvergenceError(code)]).toEqual([
    outcome === 'fails the push',
    outcome === 'converges',
  ]);
});

it('reads a refusal with a code of a newer server', () => {
  const detail = { code: 'NEW_RULE', message: '不行', retryable: false };
  expect(syncErrorDetailSchema.parse(detail)).toEqual(detail);
  // The spread leaves retryable undefined, which z.boolean() refuses.
  expect(syncErrorDetailSchema.safeParse({ ...detail, retryable: undefined }).success).toBe(false);
});
