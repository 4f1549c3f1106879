export interface OcrCellLine {
  readonly text: string;
  readonly score: number;
}

/** The last row and column that the cell covers are included. */
export interface OcrTableCell {
  readonly startRow: number;
  readonly startCol: number;
  readonly endRow: number;
  readonly endCol: number;
  readonly text: string;
  readonly confidence: number;
  readonly lines?: readonly OcrCellLine[] | undefined;
}

export interface OcrTableMetadata {
  /** The name of the recogniser that read the table. */
  readonly source: string;
  readonly confidence: number;
  readonly duration?: number | undefined;
}

/** Recognised cells in any order; they may lie outside the grid or on top of each other. */
export interface OcrTableData {
  readonly rows: number;
  readonly cols: number;
  readonly cells: readonly OcrTableCell[];
  readonly type?: 'with_line' | 'without_line' | undefined;
  readonly metadata: OcrTableMetadata;
}

type Maybe<Value> = Value | null | undefined;

/** A cell as recognisers write it. */
export interface LooseOcrTableCell {
  readonly startRow?: Maybe<number>;
  readonly start_row?: Maybe<number>;
  readonly startCol?: Maybe<number>;
  readonly start_col?: Maybe<number>;
  readonly endRow?: Maybe<number>;
  readonly end_row?: Maybe<number>;
  readonly endCol?: Maybe<number>;
  readonly end_col?: Maybe<number>;
  readonly text?: Maybe<string>;
  readonly confidence?: Maybe<number>;
  readonly lines?: readonly OcrCellLine[] | undefined;
}

export interface LooseOcrTable {
  readonly rows: number;
  readonly cols: number;
  readonly cells: readonly LooseOcrTableCell[];
  readonly type?: unknown;
  readonly metadata: OcrTableMetadata;
}

const TABLE_TYPES: ReadonlyMap<unknown, OcrTableData['type']> = new Map([
  ['with_line', 'with_line'],
  ['table_with_line', 'with_line'],
  ['without_line', 'without_line'],
  ['table_without_line', 'without_line'],
]);

/** Only renames fields and adds missing ones: the values stay as the recogniser wrote them. */
export function normalizeOcrTableCell(cell: LooseOcrTableCell): OcrTableCell {
  const startRow = cell.startRow ?? cell.start_row ?? 0;
  const startCol = cell.startCol ?? cell.start_col ?? 0;
  return {
    startRow,
    startCol,
    endRow: cell.endRow ?? cell.end_row ?? startRow,
    endCol: cell.endCol ?? cell.end_col ?? startCol,
    text: cell.text ?? '',
    confidence: cell.confidence ?? 0,
    lines: cell.lines,
  };
}

export function normalizeOcrTableData({ rows, cols, cells, type, metadata }: LooseOcrTable): OcrTableData {
  const { source, confidence, duration } = metadata;
  return {
    rows,
    cols,
    cells: cells.map(normalizeOcrTableCell),
    type: TABLE_TYPES.get(type),
    metadata: { source, confidence, duration },
  };
}

const DITTO = /^(?:同上?|["“”″〃]+|[,，、'‘’′`]{2,}|[.。…⋯]{2,}|…)$/;

/** Whether a cell says what the one above it says: it is blank, or has the same text or a mark for it. */
export function repeatsTextAbove(text: string, above: string | undefined): boolean {
  return text === '' || text === above || DITTO.test(text.replace(/\s/g, ''));
}

/** A table of the given texts, with a cell at every place, read as certainly as the table that they come from. */
export function rebuildOcrTable(
  { type, metadata }: OcrTableData,
  rows: readonly (readonly string[])[],
  cols: number,
): OcrTableData {
  const { confidence } = metadata;
  const cells = rows.flatMap((texts, row) =>
    texts.map((text, col) => ({ startRow: row, startCol: col, endRow: row, endCol: col, text, confidence })),
  );
  return { rows: rows.length, cols, cells, type, metadata };
}

/**
 * The trimmed texts of each row by column, as far right as cells start in it. A merged cell counts where it starts,
 * and of two cells in one place the first.
 */
export function readOcrTableRows({ rows, cells }: OcrTableData): readonly (readonly string[])[] {
  const cellsByRow = Map.groupBy(cells, ({ startRow }) => startRow);
  return Array.from({ length: rows }, (_, row) => {
    const texts: string[] = [];
    for (const { startCol, text } of cellsByRow.get(row) ?? []) texts[startCol] ??= text.trim();
    return Array.from(texts, (text = '') => text);
  });
}
