import { describe, expect, it, onTestFinished } from 'vitest';
import { createLogger } from './logger.ts';
import {
  measureSessionDiagnostic,
  recordSessionDiagnostic,
  setDiagnosticSink,
} from './session-diagnostics.ts';

describe('diagnostics', () => {
  it('what is recorded reaches whoever listens, and harms nobody', async () => {
    const events: unknown[] = [];
    onTestFinished(() => setDiagnosticSink(undefined));
    recordSessionDiagnostic('unheard');
    setDiagnosticSink((event, fields) => events.push([event, fields]));
    createLogger('sale').warn('李先生欠款', { phone: '13900000000' });
    expect(await measureSessionDiagnostic('build', { kind: 1 }, async () => 7)).toBe(7);
    const failure = new Error('locked');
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
