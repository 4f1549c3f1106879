import { expect, it } from 'vitest';
import { loadableLoading, loadableReady, readLoadableOr, readLoadableValue } from './loadable.ts';

it('has no value to read until it is loaded', () => {
  const states = [loadableLoading<number>(), loadableReady(0)];
  expect(states.map(readLoadableValue)).toEqual([undefined, 0]);
  expect(states.map((state) => readLoadableOr(state, 7))).toEqual([7, 0]);
});
