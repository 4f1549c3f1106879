import { expect, it } from 'vitest';
import { readTypedDay } from './day-text.ts';

it.each([
  ['12-24', '2027-01-02', '2026-12-24'],
  ['12-31', '2026-12-24', '2026-12-31'],
  ['1-5', '2026-12-24', '2026-01-05'],
  ['2027年12月24日', '2027-01-02', '2027-12-24'],
])('%s typed on %s is %s', (text, today, day) => {
  expect(readTypedDay(text, today)).toBe(day);
});
