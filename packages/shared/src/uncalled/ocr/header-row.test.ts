import { describe, expect, it } from 'vitest';
import { readOcrTableRows } from '../../ocr/table.ts';
import { ocrTableOf } from '../../ocr/testing/table-text.ts';
import { detectPurchaseOcrHeaderRowIndex, expandPurchaseOcrCompoundHeadersInTable } from './header-row.ts';
import { preparePurchaseOcrMatrixTable } from './matrix-table.ts';

describe('the header row', () => {
  it.each([
    ['送货单\n2026年\n款号|颜色|数量|单价\nA1|红|2|5', { rowIndex: 2, keywordCount: 4 }],
    ['A\n款号|数量\nB\n款号|数量', { rowIndex: 1, keywordCount: 2 }],
    ['A|B\n1|2', { rowIndex: 0, keywordCount: 0 }],
    ['1\n2\n3\n4\n5\n款号|数量|单价', { rowIndex: 0, keywordCount: 0 }],
  ])('of %j', (text, detection) => {
    expect(detectPurchaseOcrHeaderRowIndex(ocrTableOf(text))).toEqual(detection);
  });

  it('may be one of measures', () => {
    const table = ocrTableOf('名称|单价|数量\n品名|重量|单位|单价');
    const rowOf = (...enabledDimensions: 'weight'[]) =>
      detectPurchaseOcrHeaderRowIndex(table, { enabledDimensions }).rowIndex;
    expect([rowOf(), rowOf('weight')]).toEqual([0, 1]);
  });
});

describe('compound headers', () => {
  it('get a column for each part, above which the texts repeat', () => {
    const table = ocrTableOf('恒泰|2026\n序号款号| 颜色 |数量\n1 A100|红|2');
    const expanded = expandPurchaseOcrCompoundHeadersInTable(table, { headerRowIndex: 1 });
    expect(readOcrTableRows(expanded)).toEqual([
      ['恒泰', '恒泰', '2026', ''],
      ['序号', '款号', '颜色', '数量'],
      ['1 A100', '', '红', '2'],
    ]);
  });

  it('are left alone where there are none, or nobody asks', () => {
    const plain = ocrTableOf('款号/货号|数量\nA1|2');
    expect(expandPurchaseOcrCompoundHeadersInTable(plain)).toBe(plain);
    const compound = ocrTableOf('款号|数量单价|金额\nA1|2 5|10');
    expect(preparePurchaseOcrMatrixTable(compound).table).toBe(compound);
    const { table } = preparePurchaseOcrMatrixTable(compound, { expandCompoundHeaders: true });
    expect(readOcrTableRows(table)[1]).toEqual(['A1', '2 5', '', '10']);
  });
});
