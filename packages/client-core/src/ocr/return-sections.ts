import { type OcrTableData, readOcrTableRows, rebuildOcrTable } from '@marwinto/shared/ocr';

/** Before the words of a line: "二、", "———". */
const LEAD = String.raw`^(?:\P{L}|[一二三四五](?=\P{L}))*(?:以下|本次|上次)?[为是]?`;
const RETURNS = new RegExp(`${LEAD}退[货回换款]?(?:部分|商品|明细|清单|单|如下)?\\P{L}*$`, 'u');
const OTHER_GOODS = new RegExp(`${LEAD}[进送发补新拿换]货`, 'u');
/** A form for both, "送/退货单", says nothing of this note. */
const RETURN_NOTE = /(?<![送进销出/])退[货回换](?:明细|清单)?单\P{L}*$/u;

/** What stands under a line "退货" may have gone back, as if each of its rows said so in a column of its own. */
export function markReturnSections(table: OcrTableData, headerRowIndex: number): OcrTableData {
  const rows = readOcrTableRows(table);
  const titles = rows.slice(0, headerRowIndex).flat();
  let isReturned = titles.some((title) => RETURNS.test(title) || RETURN_NOTE.test(title));
  const marked = rows.map((row, index) => {
    if (index < headerRowIndex) return row;
    if (index === headerRowIndex) return withLast(row, '类型', table.cols);
    // Only a line number may stand before the words, and no figures after them.
    const [line = '', ...others] = row.filter((text) => text !== '' && !/^\d+$/.test(text));
    const isLine = others.length === 0 && row.findLast(Boolean) === line;
    const isSection = isLine && (RETURNS.test(line) || OTHER_GOODS.test(line));
    if (isSection) isReturned = RETURNS.test(line);
    if (isSection || row.length === 0) return [];
    return isReturned ? withLast(row, '退', table.cols) : row;
  });
  return marked.some((row) => row[table.cols] === '退')
    ? rebuildOcrTable(table, marked, table.cols + 1)
    : table;
}

function withLast(row: readonly string[], text: string, column: number): readonly string[] {
  return Array.from({ length: column + 1 }, (_, index) => (index === column ? text : (row[index] ?? '')));
}
