import { expect, it } from 'vitest';
import { extractAndConvertNumbers, readSpokenNumbers } from './number-readings.ts';

it.each([
  ['三块五', ['3.5']],
  ['十二块八毛五', ['12.85']],
  ['八毛', ['0.8']],
  ['6块一斤', ['6', '1']],
  ['一点五', ['1.5']],
  ['三点五六七元', ['3.567']],
  ['1,234元', ['1234']],
  ['一二', ['12']],
  ['三四点五', ['34.5']],
  ['一百零五件', ['105']],
  ['两三件', ['2', '3']],
  ['三五件', ['3', '5']],
  ['二三十件', ['20', '30']],
  ['一百二十七八', ['127', '128']],
  ['10到20件', ['10', '20']],
  ['十几件', ['10', '20']],
  ['二十多', ['20', '30']],
  ['一百几十件', ['100', '200']],
  ['几十件', ['20', '90']],
  ['10来3件', ['10', '3']],
  ['6元1 kg', ['6', '1']],
  ['三件五块', ['3', '5']],
  ['白色', []],
  [undefined, []],
])('%s means %j', (text, numbers) => {
  expect(readSpokenNumbers(text)).toEqual(numbers);
  expect(extractAndConvertNumbers(text)).toBe(numbers.length === 1 ? numbers[0] : '');
});
