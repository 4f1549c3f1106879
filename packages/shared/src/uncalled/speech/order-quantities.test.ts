import { expect, it } from 'vitest';
import { filterVoiceProductCode } from './code-spans.ts';
import {
  hasExplicitVoiceOrderQuantity,
  isProductKeywordLike,
  isVoicePresplitKeywordQuantity,
  mapTenPieceHomophoneTokens,
  mapVoiceOrderUnitHomophoneAfterQuantityTokens,
  normalizeConnectedVoiceOrderQuantity,
  normalizeTenPieceHomophonesIfNeeded,
  normalizeVoiceOrderUnitHomophonesAfterQuantity,
} from './order-quantities.ts';

it.each([
  [undefined, ''],
  ['a一二三', 'A123'],
  ['幺二三', '123'],
  ['要a12杠三五红色', '要A12-35红色'],
  ['a123件', 'A123件'],
  ['a一二三四件', 'A123四件'],
  ['a12三十五件', 'A12三十五件'],
  ['a12二三十五件', 'A122三十五件'],
  ['二三十件', '二三十件'],
])('%s is the product code %s', (text, code) => {
  expect(filterVoiceProductCode(text, (gap) => gap)).toBe(code);
});

it.each([
  ['一百', false],
  ['红色大衣', true],
  ['微信', false],
  ['a12', true],
  ['红', false],
])('%s asks for a product: %s', (text, isKeyword) => {
  expect(isProductKeywordLike(text)).toBe(isKeyword);
});

it.each([
  ['', undefined],
  ['0', undefined],
  ['012', undefined],
  ['十', '10'],
  ['三十五', '35'],
  ['12十', undefined],
  ['一百二十', '120'],
  ['两', '2'],
  ['123456', undefined],
  ['十七八', undefined],
  ['一百二三十', undefined],
  ['二十多', undefined],
])('%j after a code is the quantity %s', (text, quantity) => {
  expect(normalizeConnectedVoiceOrderQuantity(text)).toBe(quantity);
});

it('hears a unit or ten pieces in words that sound alike', () => {
  expect(normalizeVoiceOrderUnitHomophonesAfterQuantity('A12三见，五包邮，两间')).toBe(
    'A12三件，五包邮，两件',
  );
  expect(mapVoiceOrderUnitHomophoneAfterQuantityTokens(['A12', '三', '见'])).toEqual(['A12', '三', '件']);
  expect(mapTenPieceHomophoneTokens(['A12', '时', '间'])).toEqual(['A12', '十', '件']);
  expect(normalizeTenPieceHomophonesIfNeeded('A12事件')).toEqual({ text: 'A12十件', applied: true });
  expect(normalizeTenPieceHomophonesIfNeeded('A12三件时间')).toEqual({ text: 'A12三件时间', applied: false });
});

it.each([
  ['A12三见', true, false],
  ['A12三间房', false, false],
  ['A12,3件 ', true, true],
  ['红色，A-12 30双', true, true],
  ['A123件', true, false],
  ['A12,123456件', true, false],
])('%j holds a quantity: %s, and is split already: %s', (text, hasQuantity, isSplit) => {
  expect(hasExplicitVoiceOrderQuantity(text)).toBe(hasQuantity);
  expect(isVoicePresplitKeywordQuantity(text)).toBe(isSplit);
});
