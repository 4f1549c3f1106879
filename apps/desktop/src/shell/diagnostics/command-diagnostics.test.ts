import { expect, it, vi } from 'vitest';
import { type CommandEvent, createCommandDiagnostics } from './index.ts';

it('times commands in the order in which they were queued, and passes on what they do', async () => {
  vi.useFakeTimers();
  const events: CommandEvent[] = [];
  const queue = createCommandDiagnostics((event) => events.push(event));
  const [first, second] = [queue('submit'), queue('lookup')];
  vi.advanceTimersByTime(30);
  const failure = Object.assign(new Error('拒绝'), { code: 'NO', status: 409 });
  await expect(second(() => Promise.reject(failure))).rejects.toBe(failure);
  const work = async () => {
    vi.advanceTimersByTime(12);
    return 'sold';
  };
  expect(await first(work)).toBe('sold');
  vi.useRealTimers();
  expect(events).toEqual([
    { id: 2, action: 'lookup', phase: 'started', queuedMs: 30 },
    { id: 2, action: 'lookup', phase: 'failed', elapsedMs: 0, code: 'NO', status: 409 },
    { id: 1, action: 'submit', phase: 'started', queuedMs: 30 },
    { id: 1, action: 'submit', phase: 'completed', elapsedMs: 12 },
  ]);
  expect(await createCommandDiagnostics()('unheard')(async () => 7)).toBe(7);
});
