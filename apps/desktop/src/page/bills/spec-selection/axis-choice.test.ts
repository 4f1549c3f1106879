import { expect, it } from 'vitest';
import { addTypedName, startAxisChoice, takeQuery, tickName, withAllChoices } from './axis-choice.ts';

const NAMES = ['米白色', '白色', '卡其色', '酒红', '2XL', '100'];
const unread = startAxisChoice([]);
const axis = withAllChoices(unread, NAMES);

it.each([
  ['卡其', '卡其色'],
  ['白', '白色'],
  ['xxl', '2XL'],
  ['红', '红'],
  ['10', '10'],
  ['酒红', '酒红'],
  ['墨绿', '墨绿'],
])('Enter after %s ticks %s, also before the names are read', (query, ticked) => {
  expect(takeQuery({ ...axis, query })).toMatchObject({ ticked: [ticked], query: '' });
  const early = takeQuery({ ...unread, query }) ?? unread;
  expect(early.ticked).toEqual([query]);
  expect(withAllChoices({ ...early, query: '黑' }, NAMES)).toMatchObject({ ticked: [ticked], query: '黑' });
});

it('settles what was entered early as it was entered, once, and without what was taken back', () => {
  let early = startAxisChoice(['米白色']);
  early = addTypedName({ ...early, query: '卡' }) ?? early;
  for (const query of ['米', 'xxl', '2xl', '酒红']) early = takeQuery({ ...early, query }) ?? early;
  const settled = withAllChoices(tickName(early, '酒红', false), [...NAMES, '米色']);
  expect(settled.ticked).toEqual(['米白色', '卡', '米色', '2XL']);
  expect(settled.choices).toEqual(['米白色', ...NAMES.slice(1), '米色', '卡']);
  expect(withAllChoices(settled, [])).toBe(settled);
});

it('Enter after a reserved name ticks nothing', () => {
  expect(takeQuery({ ...axis, query: '均码' })).toBeNull();
});
