import { expect, it } from 'vitest';
import { buildHangtagFieldExtractionRegexes, OCR_FIELD_LABELS } from './hang-tag-labels.ts';
import {
  buildPurchaseOcrMeasureUserHint,
  PURCHASE_OCR_QWEN_SYSTEM_PROMPT,
  PURCHASE_OCR_QWEN_USER_PROMPT,
  resolvePurchaseOcrQwenPrompts,
} from './purchase-prompt.ts';
import {
  buildSalesOrderOcrSinglePassUserPrompt,
  buildSalesOrderOcrSystemPrompt,
} from './sales-order-prompt.ts';

it('adds the rules for measures only where goods are measured', () => {
  expect(resolvePurchaseOcrQwenPrompts({ enabledDimensions: [] })).toEqual({
    systemPrompt: PURCHASE_OCR_QWEN_SYSTEM_PROMPT,
    userPrompt: PURCHASE_OCR_QWEN_USER_PROMPT,
  });
  const { systemPrompt, userPrompt } = resolvePurchaseOcrQwenPrompts({ enabledDimensions: ['length'] });
  const hint = systemPrompt.slice(PURCHASE_OCR_QWEN_SYSTEM_PROMPT.length + 1).split('\n');
  expect(hint).toHaveLength(7);
  expect(hint.at(-1)).toMatch(/^- 区分服装尺码 M/);
  expect(userPrompt).toBe(PURCHASE_OCR_QWEN_USER_PROMPT + buildPurchaseOcrMeasureUserHint(['length']));
  expect(buildPurchaseOcrMeasureUserHint([])).toContain('如 数量(单位)');
});

it.each([
  [[], '「箱」「袋」「把」「个」「件」「盒」「套」「双」「条」「包」'],
  [['weight'], '「kg」「公斤」「斤」「jin」「g」「克」「箱」「袋」「把」「个」「件」「卷」「桶」「本」'],
] as const)('names the units of %j to the model', (enabledDimensions, units) => {
  expect(buildSalesOrderOcrSystemPrompt({ enabledDimensions })).toContain(`（如 ${units}）`);
});

it('says when the catalogue is empty', () => {
  expect(buildSalesOrderOcrSinglePassUserPrompt('').split('\n')[1]).toBe('(空目录)');
});

it.each([
  ['品牌英文：ABC 红', 'ABC'],
  ['品牌ABC', 'ABC'],
  ['品牌 : ABC', undefined],
])('finds the value in %s', (text, value) => {
  const { valuePattern } = buildHangtagFieldExtractionRegexes(['品牌', '品牌英文']);
  expect(valuePattern.exec(text)?.[1]).toBe(value);
});

it('knows every label once', () => {
  expect(OCR_FIELD_LABELS.size).toBe(205);
});
