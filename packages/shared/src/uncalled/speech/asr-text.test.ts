import { expect, it } from 'vitest';
import {
  cleanAsrTrailingPunctuation,
  filterVoiceText,
  normalizeAsrPayload,
  normalizeIpv4AddressInput,
  prepareCompactAsrText,
} from './asr-text.ts';

it('cleans the text of a recogniser', () => {
  expect([' 好的。。 ', '好。 。'].map(cleanAsrTrailingPunctuation)).toEqual(['好的', '好。']);
  expect(['A 1 2 3。', '。', undefined].map(prepareCompactAsrText)).toEqual(['A123', '', '']);
  expect(["'红色'、大号。", ' 红色 大号 '].map(filterVoiceText)).toEqual(['红色大号', '红色 大号']);
});

it.each([
  ['A123三叉。', ['A123', '三', '叉', '。'], [0, 400, 600, 800], ['A123', '三', '叉'], [0, 400, 600]],
  ['A123三叉', [' A123 ', ' ', '三叉'], [5, 6], ['A123', '三叉'], [5, 0]],
  ['A123三 叉', ['A123', '三 叉'], [1, 2], [], []],
  ['', ['好'], [1], [], []],
])(
  'keeps the tokens of %j only while they spell it',
  (text, tokens, timestamps, keptTokens, keptTimestamps) => {
    expect(normalizeAsrPayload({ text, tokens, timestamps })).toEqual({
      text: prepareCompactAsrText(text),
      tokens: keptTokens,
      timestamps: keptTimestamps,
    });
  },
);

it.each([
  ['一九二点一六八点零点一', '192.168.0.1'],
  ['192 168，1 1。', '192.168.1.1'],
  ['192..168.1.1', '192.168.1.1'],
  ['.192.168.1.1', '.192.168.1.1'],
  ['地址，192.168.1.1', '192.168.1.1'],
  ['', ''],
])('%j is the address %s', (text, address) => {
  expect(normalizeIpv4AddressInput(text)).toBe(address);
});
