/*
 * Checks that the OCR schemas take an answer as it is or refuse it, without renaming fields or
 * filling in defaults.
 */
import { expect, it } from 'vitest';
import { parseOcrTableResponse, salesOrderOcrRecognizedItemSchema } from './ocr-records.ts';

const metadata = { source: 'a', confidence: 1 };

it('repairs nothing in an answer', () => {
  const data = { rows: 0, cols: 0, cells: [], metadata };
  expect(parseOcrTableResponse({ success: true, data })).toEqual(data);
  // Each fault overrides part of a valid answer, so that change alone makes the parser throw.
  for (const fault of [
    { type: 'table_with_line' },
    { type: null },
    { cells: [{ start_row: 1 }] },
    { rows: -1 },
  ]) {
    expect(() => parseOcrTableResponse({ success: true, data: { ...data, ...fault } })).toThrow();
  }
});

// The first row proves the base line valid. Spreading `quantity: undefined` overwrites the 0,
// which shows that required fields have no default. The unit must be an id such as 'jin', not its
// label.
it.each([
  [{}, true],
  [{ quantity: undefined }, false],
  [{ inferredNewProductMeasureUnit: undefined }, false],
  [{ inferredNewProductMeasureUnit: '斤' }, false],
  [{ unitPrice: -1 }, false],
  [{ colorName: null }, false],
])('reads an order line with %j: %s', (change, accepted) => {
  const line = {
    rawName: '白T',
    rawQuantityText: '',
    rawQuantity: null,
    rawUnit: null,
    quantity: 0,
    matchedProductBusinessId: null,
    matchConfidence: 'none',
    candidateBusinessIds: [],
    unitConversionStatus: 'none',
    quantityDenomination: 'base',
    inferredNewProductMeasureUnit: 'jin',
  };
  expect(salesOrderOcrRecognizedItemSchema.safeParse({ ...line, ...change }).success).toBe(accepted);
});
