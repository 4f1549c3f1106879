import { hasItemNo } from '@marwinto/shared/naming';
import {
  isMatrixHeader,
  type OcrTableCell,
  type OcrTableData,
  PURCHASE_OCR_CANONICAL_STYLE,
  PURCHASE_OCR_FIGURE_HEADERS,
  resolvePurchaseOcrColumns,
} from '@marwinto/shared/ocr';
import { wordOf } from './missing-heads.ts';

type Texts = readonly string[];

const LABEL = /(?:款号|货号|款式|型号|品名|名称|商品)\s*[:：]\s*/;
/** Digits alone may be a sum. */
const STYLE_ALONE = /\p{L}/u;

/** Some notes write a style once above its colours, in a line of its own: it gets a column, as other notes have it. */
export function addStyleColumn(
  table: OcrTableData,
  rows: readonly Texts[],
  headerRows: readonly number[],
): OcrTableData | undefined {
  const [firstHeader = 0] = headerRows;
  const styles = rows.map((row, index) =>
    headerRows.includes(index) ? undefined : readStyleLine(row, index > firstHeader),
  );
  const namesGoods = headerRows.some((row) =>
    resolvePurchaseOcrColumns(rows[row] ?? [], rows.slice(row + 1)).includes(PURCHASE_OCR_CANONICAL_STYLE),
  );
  if (namesGoods || !styles.some(Boolean)) return undefined;
  const textOf = (index: number): string => {
    if (headerRows.includes(index)) return PURCHASE_OCR_CANONICAL_STYLE;
    const headers = rows[headerRows.findLast((row) => row < index) ?? firstHeader] ?? [];
    const isVariant = rows[index]?.some((text, column) => text && !isFigure(headers[column] ?? ''));
    return isVariant ? (styles.slice(0, index).findLast(Boolean) ?? '') : '';
  };
  const cells = rows.flatMap((_, row): OcrTableCell | [] =>
    styles[row]
      ? []
      : {
          startRow: row,
          endRow: row,
          startCol: table.cols,
          endCol: table.cols,
          text: textOf(row),
          confidence: table.metadata.confidence,
        },
  );
  return {
    ...table,
    cols: table.cols + 1,
    cells: [...table.cells.filter(({ startRow }) => !styles[startRow]), ...cells],
  };
}

/** "款号：8826 | 品名：羽绒服" or, below the headers, a name with a number alone. */
function readStyleLine(row: Texts, isBelowHeaders: boolean): string | undefined {
  const texts = row.filter(Boolean);
  const line = texts.join(' ');
  const parts = line.split(LABEL);
  const name = parts
    .map((part) => part.trim())
    .filter(Boolean)
    .join(' ');
  if (/[:：]/.test(name)) return undefined;
  const isLabelled = parts.length > 1 && parts[0] === '';
  return isLabelled || (isBelowHeaders && texts.length === 1 && STYLE_ALONE.test(line) && hasItemNo(line))
    ? name
    : undefined;
}

function isFigure(header: string): boolean {
  return isMatrixHeader(header) || PURCHASE_OCR_FIGURE_HEADERS.includes(wordOf(header) ?? '');
}
