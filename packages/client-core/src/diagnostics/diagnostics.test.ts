/*
 * Checks that diagnostics keep the trace of a failure but drop what users typed, and that
 * recording doesn't disturb the work it observes. The first test filters one set of fields twice.
 * The second takes the shared sink through three states, none, collecting and throwing, so its
 * steps depend on their order.
 */
import { describe, expect, it, onTestFinished } from 'vitest';
import { isFailure, withoutData } from './kept-events.ts';
import { createLogger } from './logger.ts';
import {
  measureSessionDiagnostic,
  recordSessionDiagnostic,
  setDiagnosticSink,
} from './session-diagnostics.ts';

describe('diagnostics', () => {
  it('keep the way to a failure, and nothing of the shop', () => {
    const cause = Object.assign(new Error('李先生欠款 13900000000'), { errcode: 11 });
    const error = Object.assign(new TypeError('SO-20260101 Wang', { cause }), { code: 'NO_STOCK' });
    const fields = {
      action: 'submit',
      rows: 3,
      error,
      phone: '13900000000',
      name: '李先生',
      bill: { id: 1 },
    };
    // Both extra strings fail the pattern for the program's own words: 'Wang 139' has a space with
    // no call place after it, 'a8f0-77' a digit in its first word.
    const kept = withoutData({ ...fields, remark: 'Wang 139', token: 'a8f0-77' });
    expect(kept).toEqual({
      action: 'submit',
      rows: 3,
      error: expect.stringMatching(/^TypeError\/NO_STOCK \S*@diagnostics\.test\.ts:\d+:\d+/),
      error_cause: expect.stringMatching(/^Error\/11 \S*@diagnostics\.test\.ts/),
    });
    // The fields are filtered once more where the events of several processes come together.
    expect(withoutData(kept)).toEqual(kept);
    expect(['sync.failed', 'bridge.started', 'sales.warn'].map(isFailure)).toEqual([true, false, true]);
  });

  it('what is recorded reaches whoever listens, and harms nobody', async () => {
    const events: unknown[] = [];
    // The sink outlives the test, so it is cleared even when an assertion fails.
    onTestFinished(() => setDiagnosticSink(undefined));
    // Dropped, as no sink is set yet: the expected list starts with 'sale.warn'.
    recordSessionDiagnostic('unheard');
    setDiagnosticSink((event, fields) => events.push([event, fields]));
    createLogger('sale').warn('李先生欠款', { phone: '13900000000' });
    expect(await measureSessionDiagnostic('build', { kind: 1 }, async () => 7)).toBe(7);
    const failure = new Error('locked');
    // `toBe` demands the same error object, so wrapping it would fail here.
    await expect(measureSessionDiagnostic('build', {}, () => Promise.reject(failure))).rejects.toBe(failure);
    expect(events).toEqual([
      ['sale.warn', {}],
      ['build.started', { kind: 1 }],
      ['build.finished', { kind: 1 }],
      ['build.started', {}],
      ['build.failed', {}],
    ]);
    setDiagnosticSink(() => {
      throw failure;
    });
    expect(() => recordSessionDiagnostic('unheard')).not.toThrow();
  });
});
