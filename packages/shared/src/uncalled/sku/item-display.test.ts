import { describe, expect, it } from 'vitest';
import { getBadgeColors, getBadgeLabel } from './item-display.ts';

describe('item badges', () => {
  it.each([
    [{ type: 'return', label: '退货' }, '退货', '#C62828'],
    [{ type: 'return', label: '' }, '退', '#C62828'],
    [{ type: 'new_product', label: '首发' }, '首发', '#2E7D32'],
    [{ type: 'data_issue' }, '数据异常', '#C62828'],
    [{ type: 'data_issue', issueType: 'invalid_price' }, '单价异常', '#C62828'],
    [{ type: 'restock', issueType: 'invalid_price' }, '补货', '#1565C0'],
    [{ type: 'constructor' }, '', '#616161'],
  ])('%j reads %j', (badge, label, textColor) => {
    expect(getBadgeLabel(badge)).toBe(label);
    expect(getBadgeColors(badge).text).toBe(textColor);
  });
});
