import { expect, it } from 'vitest';
import {
  findColorAttributeByName,
  isSameColorName,
  specValuePinyinKey,
  stripColorSuffix,
} from './colour-name.ts';
import { deriveFullPinyin, derivePinyinFirstLetters, derivePinyinInitials } from './pinyin.ts';

it.each([
  ['红色', '红'],
  ['红色色', '红色'],
  ['色', '色'],
  ['红__色', '红_'],
])('%s without its suffix is %s', (name, stripped) => {
  expect(stripColorSuffix(name)).toBe(stripped);
});

it.each([
  ['浅 蓝', 'qianlan'],
  ['Dark Blue', 'dark blue'],
  ['绿色', 'lvse'],
  ['  ', ''],
])('%j sounds as %j', (name, key) => {
  expect(specValuePinyinKey(name)).toBe(key);
});

it.each([
  ['红色', '红', true],
  ['蓝色', '兰', true],
  ['红色色', '红', true],
  ['', ' ', true],
  ['红', '蓝', false],
  ['Dark Blue', 'DarkBlue', false],
])('%j and %j are one colour: %s', (a, b, same) => {
  expect(isSameColorName(a, b)).toBe(same);
});

it('finds the exact name before a looser one that stands earlier', () => {
  const colours = [{ name: '兰' }, { name: '红' }, { name: '红色' }, { name: '蓝色' }];
  const find = (name: string) => findColorAttributeByName(name, colours)?.name;
  expect([find('红色'), find('蓝'), find('篮色'), find('黑'), find(' ')]).toEqual([
    '红色',
    '蓝色',
    '兰',
    undefined,
    undefined,
  ]);
});

it('derives the pinyin fields', () => {
  const fields = (text: string) => [
    deriveFullPinyin(text),
    derivePinyinInitials(text),
    derivePinyinFirstLetters(text),
  ];
  expect(fields('衬衫')).toEqual(['chenshan', 'chsh', 'cs']);
  expect(fields('A1 张')).toEqual(['A1zhang', 'A1zh', 'A1z']);
  expect(fields('')).toEqual(['', '', '']);
  expect(deriveFullPinyin('长袖'.repeat(100))).toHaveLength(500);
  expect(deriveFullPinyin('银行行李')).toBe('yinhangxingli');
});
