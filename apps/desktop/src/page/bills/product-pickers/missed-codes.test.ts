import { expect, it } from 'vitest';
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
