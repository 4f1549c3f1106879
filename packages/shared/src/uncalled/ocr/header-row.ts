import {
  getPurchaseOcrHeaderKeywords,
  type PurchaseOcrHeaderOptions,
  splitPurchaseOcrCompoundHeader,
} from '../../ocr/header-vocabulary.ts';
import { type OcrTableCell, type OcrTableData, rebuildOcrTable } from '../../ocr/table.ts';

/** Titles, the supplier and the date stand above a header, rarely in more rows than these. */
const DEFAULT_SCAN_ROWS = 5;

export interface PurchaseOcrHeaderRowDetection {
  readonly rowIndex: number;
  readonly keywordCount: number;
}

export interface HeaderRowOptions extends PurchaseOcrHeaderOptions {
  readonly maxScanRows?: number | undefined;
}

/** The row with the most header words, the first of equal ones. */
export function detectPurchaseOcrHeaderRowIndex(
  table: OcrTableData,
  { maxScanRows = DEFAULT_SCAN_ROWS, enabledDimensions }: HeaderRowOptions = {},
): PurchaseOcrHeaderRowDetection {
  const keywords = getPurchaseOcrHeaderKeywords({ enabledDimensions });
  let best: PurchaseOcrHeaderRowDetection = { rowIndex: 0, keywordCount: 0 };
  for (let rowIndex = 0; rowIndex < Math.min(maxScanRows, table.rows); rowIndex++) {
    const cells = table.cells.filter(({ startRow }) => startRow === rowIndex);
    const text = cells.map((cell) => cell.text).join(' ');
    const keywordCount = keywords.filter((keyword) => text.includes(keyword)).length;
    if (keywordCount > best.keywordCount) best = { rowIndex, keywordCount };
  }
  return best;
}

interface HeaderColumn {
  readonly text: string;
  /** The column's position in the recognised table. */
  readonly sourceColumn: number;
  readonly isLaterPart: boolean;
}

/** Gives each part of a compound header a column; the texts below stay whole in the column of the first part. */
export function expandPurchaseOcrCompoundHeadersInTable(
  table: OcrTableData,
  { headerRowIndex = 0 }: { readonly headerRowIndex?: number | undefined } = {},
): OcrTableData {
  const cellsByRow = Map.groupBy(
    table.cells.filter(({ startRow, endRow }) => startRow === endRow),
    ({ startRow }) => startRow,
  );
  const headerCells = (cellsByRow.get(headerRowIndex) ?? []).toSorted((a, b) => a.startCol - b.startCol);
  const columns = headerCells.flatMap(toHeaderColumns);
  if (columns.length === headerCells.length) return table;

  const textAt = (cells: readonly OcrTableCell[], { sourceColumn }: HeaderColumn): string =>
    cells.find(({ startCol }) => startCol === sourceColumn)?.text.trim() ?? '';
  const rows: string[][] = [];
  for (let row = 0; row < table.rows; row++) {
    const cells = cellsByRow.get(row);
    if (row < headerRowIndex) rows.push(columns.map((column) => textAt(cells ?? [], column)));
    else if (row === headerRowIndex) rows.push(columns.map(({ text }) => text));
    else if (cells) rows.push(columns.map((column) => (column.isLaterPart ? '' : textAt(cells, column))));
  }
  return rebuildOcrTable(table, rows, columns.length);
}

function toHeaderColumns({ text, startCol }: OcrTableCell): readonly HeaderColumn[] {
  const parts = splitPurchaseOcrCompoundHeader(text) ?? [text];
  return parts.map((part, index) => ({ text: part, sourceColumn: startCol, isLaterPart: index > 0 }));
}
