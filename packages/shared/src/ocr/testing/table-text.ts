import type { OcrTableCell, OcrTableData } from '../table.ts';

/** Marks a place that a merged cell covers: "<" belongs to the cell on its left, "^" to the one above. */
const COVERED = ['<', '^'];

/** A recognised table, written with a line for each row and "|" between its cells. */
export function ocrTableOf(text: string): OcrTableData {
  const rows = text
    .trim()
    .split('\n')
    .map((line) => line.split('|').map((cell) => cell.trim()));
  const reach = (row: number, col: number, mark: string): number => {
    const [down, right] = mark === '^' ? [1, 0] : [0, 1];
    let length = 0;
    while (rows[row + down * (length + 1)]?.[col + right * (length + 1)] === mark) length++;
    return length;
  };
  const cells = rows.flatMap((texts, row) =>
    texts.flatMap((cell, col): OcrTableCell | [] =>
      COVERED.includes(cell)
        ? []
        : {
            startRow: row,
            startCol: col,
            endRow: row + reach(row, col, '^'),
            endCol: col + reach(row, col, '<'),
            text: cell,
            confidence: 0.97,
          },
    ),
  );
  return {
    rows: rows.length,
    cols: Math.max(...rows.map((row) => row.length)),
    cells,
    type: 'with_line',
    metadata: { source: 'recorded', confidence: 0.97 },
  };
}
