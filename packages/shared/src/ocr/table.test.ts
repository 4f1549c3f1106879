/*
 * Checks that loosely written recogniser cells and tables come out in the one shape that the rest
 * of the OCR code reads.
 */
import { describe, expect, it } from 'vitest';
import { normalizeOcrTableCell, normalizeOcrTableData } from './table.ts';

const metadata = { source: 'a', confidence: 1 };

describe("a recogniser's table", () => {
  it.each([
    [
      { start_row: 2, start_col: 1, text: '款号' },
      { startRow: 2, startCol: 1, endRow: 2, endCol: 1, text: '款号', confidence: 0 },
    ],
    [
      { startRow: 0, start_row: 3, endRow: null, end_row: 4 },
      { startRow: 0, startCol: 0, endRow: 4, endCol: 0, text: '', confidence: 0 },
    ],
  ])('has the cell %j', (cell, expected) => {
    // A zero `startRow` beats `start_row` 3, while a null `endRow` gives way to 4. `toEqual`
    // passes over the undefined `lines`.
    expect(normalizeOcrTableCell(cell)).toEqual(expected);
  });

  it('is of a known type or of none, with its metadata alone', () => {
    const table = { rows: 1, cols: 1, cells: [{ start_row: 1 }], metadata: { ...metadata, model: 'x' } };
    const typeOf = (type: unknown) => normalizeOcrTableData({ ...table, type }).type;
    // 'constructor' would find something in a plain object; the map has no such key.
    expect(['with_line', 'table_without_line', 'constructor', 7].map(typeOf)).toEqual([
      'with_line',
      'without_line',
      undefined,
      undefined,
    ]);
    expect(normalizeOcrTableData(table).metadata).toEqual(metadata);
  });
});
