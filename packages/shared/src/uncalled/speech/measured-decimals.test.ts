import { expect, it } from 'vitest';
import { normalizeMeasuredPriceText, normalizeMeasuredQuantityText } from './measured-decimals.ts';

it.each([
  ['三斤二两', 'kg', '1.6'],
  ['三斤二两', 'jin', '3.2'],
  ['三斤二两', 'g', '1600'],
  ['3斤， 2两', '千克', '1.6'],
  ['半斤', 'kg', '0.25'],
  ['一斤半', 'kg', '0.75'],
  ['三两', 'kg', '0.15'],
  ['数量：２.5KG。', 'kg', '2.5'],
  ['1克', 'jin', '0.002'],
  ['0.01克', 'jin', ''],
  ['1.23456斤', 'kg', ''],
  ['0', 'kg', '0'],
  ['一公斤二两', 'kg', ''],
  ['两米', 'kg', ''],
  ['两米五', 'm', '2.5'],
  ['一米八', 'cm', '180'],
  ['两米半', 'm', '2.5'],
  ['150厘米', 'm', '1.5'],
  ['2米50', 'm', ''],
  ['三两', 'm', ''],
  ['三', 'm', '3'],
  ['3.456厘米', 'cm', ''],
  ['12.5㎡', 'm2', '12.5'],
  ['半', 'kg', ''],
  ['', 'kg', ''],
  ['3', '件', ''],
])('%j is in %s %j', (text, unit, quantity) => {
  expect(normalizeMeasuredQuantityText(text, unit)).toBe(quantity);
});

it.each([
  ['每斤6元', 'kg', '12'],
  ['6元/斤', 'kg', '12'],
  ['6块钱每斤', 'kg', '12'],
  ['6块一斤', 'kg', '12'],
  ['6元1KG', 'kg', '6'],
  ['两块五一斤', 'kg', '5'],
  ['每斤两块五', 'kg', '5'],
  ['￥12', 'kg', '12'],
  ['单价：十二点五元', 'kg', '12.5'],
  ['两块五', 'kg', '2.5'],
  ['每米6元', 'kg', ''],
  ['每公斤18块', 'jin', '9'],
  ['每米12元', 'cm', '0.12'],
  ['0元', 'kg', '0'],
  ['0.123456789元', 'kg', ''],
  ['半', 'kg', ''],
])('%s per %s is the price %j', (text, unit, price) => {
  expect(normalizeMeasuredPriceText(text, unit)).toBe(price);
});
