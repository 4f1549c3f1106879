import { expect, it } from 'vitest';
import {
  normalizeAttributeSizeField,
  normalizePartnerSearchField,
  normalizePriceDecimal,
  normalizeProductCodeField,
  normalizeProductListSearch,
  normalizeQuantityInteger,
  normalizeStatementSearchField,
  normalizeVoiceForPurpose,
  registerVoicePurposeHandler,
} from './purpose-handlers.ts';
import {
  assertFormVoicePurposeMeta,
  getVoicePurposeInputKind,
  type VoicePurposeHandler,
} from './purposes.ts';

it.each<[string, VoicePurposeHandler, string, string]>([
  ['一 二。', normalizeQuantityInteger, '12', 'compactAsr extractInteger'],
  ['一点五', normalizeQuantityInteger, '1.5', 'compactAsr extractInteger'],
  ['没有', normalizeQuantityInteger, '', 'compactAsr extractInteger'],
  ['三块五', normalizePriceDecimal, '3.5', 'compactAsr extractDecimal'],
  ['a 12 杠三五', normalizeProductListSearch, 'A12-35', 'compactAsr productSearchKeyword'],
  ['a12三十五件', normalizeProductCodeField, 'A12三十五件', 'compactAsr productCodeSpans'],
  ['三叉l。', normalizeAttributeSizeField, '3XL', 'cleanTrailingPunctuation normalizeAttributeSizeChars'],
  ['幺三八-零零一三', normalizePartnerSearchField, '1380013', 'extractInteger partnerSearchDigits'],
  ['7', normalizePartnerSearchField, '7', 'extractInteger partnerSearchDigits'],
  ['幺二', normalizePartnerSearchField, '幺二', 'compactPlainText partnerSearchName'],
  ['万达', normalizePartnerSearchField, '万达', 'compactPlainText partnerSearchName'],
  ['王 姐，', normalizePartnerSearchField, '王姐', 'compactPlainText partnerSearchName'],
  ['三千里', normalizePartnerSearchField, '三千里', 'compactPlainText partnerSearchName'],
  ['一百货', normalizePartnerSearchField, '一百货', 'compactPlainText partnerSearchName'],
  ['九八五服饰', normalizePartnerSearchField, '九八五服饰', 'compactPlainText partnerSearchName'],
  ['尾号一三八九', normalizePartnerSearchField, '1389', 'extractInteger partnerSearchDigits'],
  ['王姐幺三八零零一三', normalizePartnerSearchField, '1380013', 'extractInteger partnerSearchDigits'],
  ['xs一二三', normalizeStatementSearchField, 'XS123', 'compactAsr statementBillKeyword'],
  ['上次 的货', normalizeStatementSearchField, '上次的货', 'compactPlainText statementRemark'],
])('%s', (rawText, normalize, primary, steps) => {
  expect(normalize({ rawText })).toEqual({
    primary,
    candidates: [{ text: primary, kind: 'primary' }],
    appliedSteps: steps.split(' '),
  });
});

it.each([
  ['两三件', ['2', '3']],
  ['10到20件', ['10', '20']],
])('asks what %s means', (rawText, readings) => {
  const { primary, candidates } = normalizeQuantityInteger({ rawText });
  expect(primary).toBe('');
  expect(candidates).toEqual(readings.map((text) => ({ text, kind: 'alternative' })));
});

it.each([
  ['quantity.decimal', '十七八斤', ['8.5', '9']],
  ['quantity.decimal', '三四两', ['0.15', '0.2']],
  ['quantity.decimal', '一斤一两', ['0.55']],
  ['quantity.decimal', '十几公斤', ['10', '20']],
  ['price.decimal', '两三块', ['2', '3']],
  ['price.decimal', '每斤三五块', ['6', '10']],
])('%s of %s by the kilo may be %j', (purposeId, rawText, readings) => {
  const { candidates } = normalizeVoiceForPurpose(purposeId, { rawText }, 'kg');
  expect(candidates.map(({ text }) => text)).toEqual(readings);
});

it.each([
  ['quantity.decimal', '三斤二两', 'doubao', '斤', '3.2', 'convertMeasuredDecimal'],
  ['price.decimal', '每斤6元', undefined, 'kg', '12', 'convertMeasuredDecimal'],
  ['quantity.decimal', '3', undefined, '件', '', 'convertMeasuredDecimal'],
  ['aiChat.message', ' AB 12。', 'doubao', undefined, 'AB12', 'cloudAsrPassthrough'],
])('%s takes %j from %s by %s as %j', (purposeId, rawText, engine, measureUnit, primary, step) => {
  expect(normalizeVoiceForPurpose(purposeId, { rawText, engine }, measureUnit)).toEqual({
    primary,
    candidates: primary ? [{ text: primary, kind: 'primary' }] : [],
    appliedSteps: [step],
  });
});

it('leaves the other purposes to the handlers of the host', () => {
  const normalize = () => normalizeVoiceForPurpose('quantity.integer', { rawText: '三件' }, 'kg').primary;
  expect(normalize).toThrow('Voice purpose not registered: quantity.integer');
  registerVoicePurposeHandler('quantity.integer', normalizeQuantityInteger);
  expect(normalize()).toBe('3');
});

it('knows what each input takes', () => {
  expect(['quantity.integer', 'price.decimal', 'aiChat.message'].map(getVoicePurposeInputKind)).toEqual([
    'integer',
    'decimal',
    'text',
  ]);
  expect(() => getVoicePurposeInputKind('quantity')).toThrow('Unknown voice purpose input kind: quantity');
  expect(assertFormVoicePurposeMeta).not.toThrow();
});
