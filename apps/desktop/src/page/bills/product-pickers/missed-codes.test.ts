import { expect, it, vi } from 'vitest';
import { Store } from '../../state/index.ts';
import { MissedCodes } from './missed-codes.ts';

it('a code whose goods were found goes with the bill on which it is missed again', () => {
  const shown = new Store<{ readonly missed: readonly string[] }>({ missed: [] });
  const missed = new MissedCodes(shown);
  missed.refuse('6901');
  missed.forgetFound((code) => code === '6901', true);
  missed.add('6901');
  missed.noteSubmitted();
  missed.forgetSubmitted();
  expect(shown.get().missed).toEqual([]);
});

it('words that were left a moment before the bill is paid are still told beside the next one', () => {
  vi.useFakeTimers();
  const shown = new Store<{ readonly missed: readonly string[] }>({ missed: [] });
  const missed = new MissedCodes(shown);
  const pay = () => {
    missed.noteSubmitted();
    missed.forgetSubmitted();
    return shown.get().missed;
  };
  missed.leave('1999');
  const first = pay();
  vi.advanceTimersByTime(1000);
  expect([first, pay()]).toEqual([['1999'], []]);
  vi.useRealTimers();
});
