import { expect, it } from 'vitest';
import { startAxisChoice, takeQuery } from './axis-choice.ts';

const axis = { ...startAxisChoice(['米白色', '白色', '卡其色', '酒红', '2XL', '100']), ticked: [] };

it.each([
  ['卡其', '卡其色'],
  ['白', '白色'],
  ['xxl', '2XL'],
  ['红', '红'],
  ['10', '10'],
  ['酒红', '酒红'],
  ['墨绿', '墨绿'],
])('Enter after %s ticks %s', (query, ticked) => {
  expect(takeQuery({ ...axis, query })).toMatchObject({ ticked: [ticked], query: '' });
});

it('Enter after a reserved name ticks nothing', () => {
  expect(takeQuery({ ...axis, query: '均码' })).toBeNull();
});
