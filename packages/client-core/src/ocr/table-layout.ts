import {
  detectPurchaseOcrHeaderRowIndex,
  isPurchaseOcrSizeMatrixHeader,
  type OcrTableData,
  type PurchaseOcrHeaderRowDetection,
  readOcrTableRows,
  rebuildOcrTable,
  resolvePurchaseOcrAllowedTableHeader,
  splitPurchaseOcrCompoundHeader,
} from '@marwinto/shared/ocr';
import type { MeasureDimension } from '@marwinto/shared/units';

type Texts = readonly string[];

export interface LaidOutTable {
  /** With one header row, and a column for each header. */
  readonly table: OcrTableData;
  readonly headerDetection: PurchaseOcrHeaderRowDetection;
  /** The headers as the paper has them. */
  readonly printedHeaders: Texts;
}

interface Body {
  readonly headers: Texts;
  readonly rows: readonly Texts[];
}

const NAME_HEADERS = ['名称', '商品'];
const STYLE_HEADERS = ['款号', '货号'];
/** What may be printed across the columns of the sizes. */
const HEADER_OVER_SIZES = /^$|尺码|尺寸|规格|数量|件数/;
const MIN_BLOCK_COLUMNS = 3;

/** Printers space headers out, "数 量", and no header word has a blank. */
const withoutBlanks = (text: string): string => text.replace(/\s+/g, '');

export function layOutPurchaseOcrTable(
  table: OcrTableData,
  enabledDimensions: readonly MeasureDimension[],
): LaidOutTable {
  const headerDetection = detectPurchaseOcrHeaderRowIndex(
    { ...table, cells: table.cells.map((cell) => ({ ...cell, text: withoutBlanks(cell.text) })) },
    { enabledDimensions },
  );
  const { rowIndex } = headerDetection;
  const rows = readOcrTableRows(table);
  const found = { headers: (rows[rowIndex] ?? []).map(withoutBlanks), rows: rows.slice(rowIndex + 1) };
  const joined = stackRepeatedBlocks(joinSizesBelowHeader(found));
  const body = separateGluedColumns(joined);
  return {
    table: rebuildOcrTable(
      table,
      [...rows.slice(0, rowIndex), body.headers, ...body.rows],
      body.headers.length,
    ),
    headerDetection,
    printedHeaders: joined.headers,
  };
}

/** Under a 尺码 that is printed across several columns, the next row says which size each of them is. */
function joinSizesBelowHeader({ headers, rows }: Body): Body {
  const [below = [], ...others] = rows;
  const subheaders = below.map(withoutBlanks);
  const isSubheader = subheaders.every((text, column) => {
    const isHeader =
      isPurchaseOcrSizeMatrixHeader(text) || resolvePurchaseOcrAllowedTableHeader(text) !== undefined;
    return text === '' || (isHeader && HEADER_OVER_SIZES.test(headers[column] ?? ''));
  });
  if (!isSubheader || subheaders.filter(isPurchaseOcrSizeMatrixHeader).length < 2) return { headers, rows };
  const width = Math.max(headers.length, subheaders.length);
  return {
    headers: Array.from({ length: width }, (_, column) => subheaders[column] || headers[column] || ''),
    rows: [[], ...others],
  };
}

/** Narrow notes print the same columns twice, side by side. */
function stackRepeatedBlocks({ headers, rows }: Body): Body {
  const width = headers.indexOf(headers[0] ?? '', 1);
  const isRepeated =
    width >= MIN_BLOCK_COLUMNS &&
    headers.length % width === 0 &&
    headers.every((header, column) => header === headers[column % width]);
  if (!isRepeated) return { headers, rows };
  const blocks = Array.from({ length: headers.length / width }, (_, block) => block * width);
  return {
    headers: headers.slice(0, width),
    rows: blocks.flatMap((start) => rows.map((row) => row.slice(start, start + width))),
  };
}

interface SourceColumn {
  readonly header: string;
  readonly read: (row: Texts) => string;
}

function separateGluedColumns({ headers, rows }: Body): Body {
  const columns = headers.flatMap((header, column): readonly SourceColumn[] => {
    const [first, second] = splitPurchaseOcrCompoundHeader(header) ?? [];
    if (first === undefined || second === undefined) {
      // The blank header after a glued one is that of its second part.
      const isTaken =
        header === '' && splitPurchaseOcrCompoundHeader(headers[column - 1] ?? '') !== undefined;
      return isTaken ? [] : [{ header, read: (row) => row[column] ?? '' }];
    }
    const textsOf = (row: Texts): readonly [string, string] => {
      const text = row[column] ?? '';
      const next = headers[column + 1] === '' ? (row[column + 1] ?? '') : '';
      return next === '' ? divideText(text, first) : [text, next];
    };
    return [
      { header: first, read: (row) => textsOf(row)[0] },
      { header: second, read: (row) => textsOf(row)[1] },
    ];
  });
  return {
    headers: columns.map(({ header }) => header),
    rows: rows.map((row) => (row.length === 0 ? row : columns.map(({ read }) => read(row)))),
  };
}

/** Only a name has blanks of its own, and a text without a letter or digit is no style number. */
function divideText(text: string, firstHeader: string): readonly [string, string] {
  if (STYLE_HEADERS.includes(firstHeader) && !/[A-Za-z0-9]/.test(text)) return ['', text];
  const blank = NAME_HEADERS.includes(firstHeader) ? text.search(/\s+\S+$/) : text.search(/\s/);
  return blank === -1 ? [text, ''] : [text.slice(0, blank), text.slice(blank).trim()];
}
