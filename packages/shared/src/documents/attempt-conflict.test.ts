import { describe, expect, it } from 'vitest';
import {
  formatCommandAttemptConflictMessage,
  parseCommandAttemptConflictMessage,
} from './attempt-conflict.ts';

const info = {
  originalSummary: '销售单（实收 ¥80）',
  billNo: 'SO-20260301-101112-abc',
  currentSummary: '销售单（实收 ¥90）',
};
const message = formatCommandAttemptConflictMessage(info);

it('tells in one sentence what was booked and what was not', () => {
  expect(message).toBe(
    '刚才那笔销售单（实收 ¥80）（单号 SO-20260301-101112-abc）其实已经记好了。您现在改成了销售单（实收 ¥90），没有重复记账。',
  );
});

describe('parseCommandAttemptConflictMessage', () => {
  it.each([
    info,
    { ...info, originalSummary: '收款单（单号 旧）' },
    { ...info, currentSummary: '备注：好，没有重复记账。' },
  ])('reads %j back', (parts) => {
    expect(parseCommandAttemptConflictMessage(formatCommandAttemptConflictMessage(parts))).toEqual(parts);
  });

  it.each([
    `${message} `,
    `${message}\n`,
    `错误：${message}`,
    '刚才那笔销售单还没查到结果，请稍后再试。',
    formatCommandAttemptConflictMessage({ ...info, currentSummary: '' }),
    formatCommandAttemptConflictMessage({ ...info, originalSummary: '第一行\n第二行' }),
  ])('finds no conflict in %j', (text) => {
    expect(parseCommandAttemptConflictMessage(text)).toBeUndefined();
  });
});
