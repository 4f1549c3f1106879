import { expect, it } from 'vitest';
import { Store } from '../../state/index.ts';
import { MissedCodes } from './missed-codes.ts';

it('a code whose goods were found goes with the bill on which it is missed again', () => {
  const shown = new Store<{ readonly missed: readonly string[] }>({ missed: [] });
  const missed = new MissedCodes(shown);
  missed.keep('6901');
  missed.forgetFound((code) => code === '6901', 1);
  missed.add('6901');
  missed.noteSubmitted();
  missed.forgetSubmitted();
  expect(shown.get().missed).toEqual([]);
});

it('what nobody can have read before the bill is paid is still told beside the next one', () => {
  const shown = new Store<{ readonly missed: readonly string[] }>({ missed: [] });
  const missed = new MissedCodes(shown);
  const pay = (...meanwhile: readonly string[]) => {
    missed.noteSubmitted();
    missed.keep(...meanwhile);
    missed.forgetSubmitted();
    return shown.get().missed;
  };
  missed.keep('1999');
  // A bill that is refused first is still the same one.
  missed.noteSubmitted();
  expect([pay('2999'), pay(), pay()]).toEqual([['1999', '2999'], ['2999'], []]);
});
