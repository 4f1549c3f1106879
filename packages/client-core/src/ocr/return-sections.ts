import { type OcrTableData, readOcrTableRows, rebuildOcrTable } from '@marwinto/shared/ocr';

const RETURNED = '退';
/** Titles of parts of a note, without numbers and marks: "二、以下为退货" and "———补货———". */
const LEAD = '^[一二三四五]?(?:以[下上]|本次|上次)?[为是]?';
const RETURNS = new RegExp(`${LEAD}退[货回换款]?(?:部分|商品|明细|清单|单|如下)?$`);
const OTHER_GOODS = new RegExp(`${LEAD}[进送发补新拿换]货`);
/** A form for both, "送/退货单", says nothing of this note. */
const RETURN_NOTE = /(?<![送进销出单])退[货回换](?:明细|清单)?单$/;

/** What stands under a line "退货" may have gone back, as if each of its rows said so in a column of its own. */
export function markReturnSections(table: OcrTableData, headerRowIndex: number): OcrTableData {
  const rows = readOcrTableRows(table);
  const titles = rows.slice(0, headerRowIndex).flat().map(lettersOf);
  const isReturnNote = titles.some((title) => RETURNS.test(title) || RETURN_NOTE.test(title));
  const sections = rows.map((row, index) => (index > headerRowIndex ? readSectionTitle(row) : undefined));
  const isReturned = (index: number): boolean => {
    const above = sections.slice(0, index).findLast((title) => title !== undefined);
    const below = sections.slice(index).find((title) => title !== undefined);
    if (below?.includes('以上')) return RETURNS.test(below);
    return above === undefined || above.includes('以上') ? isReturnNote : RETURNS.test(above);
  };
  const marked = rows.map((row, index) => {
    if (index < headerRowIndex) return row;
    if (index === headerRowIndex) return withLast(row, '类型', table.cols);
    if (sections[index] !== undefined) return [];
    return isReturned(index) ? withLast(row, RETURNED, table.cols) : row;
  });
  return marked.some((row) => row[table.cols] === RETURNED)
    ? rebuildOcrTable(table, marked, table.cols + 1)
    : table;
}

/** Only a line number may stand before the words, and no figures after them. */
function readSectionTitle(row: readonly string[]): string | undefined {
  const [line = '', ...others] = row.filter((text) => text !== '' && !/^\d+$/.test(text));
  if (others.length > 0 || row.findLast(Boolean) !== line) return undefined;
  const title = lettersOf(line);
  return RETURNS.test(title) || OTHER_GOODS.test(title) ? title : undefined;
}

function lettersOf(text: string): string {
  return text.replace(/\P{L}/gu, '');
}

function withLast(row: readonly string[], text: string, column: number): readonly string[] {
  return Array.from({ length: column + 1 }, (_, index) => (index === column ? text : (row[index] ?? '')));
}
