import { type OcrTableData, readOcrTableRows, rebuildOcrTable } from '@marwinto/shared/ocr';
import { readDiscountOfNote } from './discounts.ts';
import { readFootnotes } from './footnotes.ts';
import { MISSING } from './remarks.ts';
import { saysReturned } from './return-words.ts';

const RETURNED = '退';
/** Titles of parts of a note, without numbers and marks: "二、以下为退货" and "———补货———". */
const LEAD = '^[一二三四五]?(?:以[下上]|本次|上次)?[为是]?';
/** A note or a form has a title of its own, and fields such as "退货电话：13800000000". */
const FORM = /[单表]|[户人址话][:：]/;
/** 陈冲 is a customer, but 冲上月账 and 冲减 take something off. */
const NAME = /冲(?!.*[货款账帐减抵])/;
const MAX_TITLE = 8;
const OTHER_GOODS = new RegExp(`${LEAD}[进送发补新拿换]货`);
const DELIVERY_NOTE = '(?:送货|发货|进货|出货|销售|批发)清?单';
/** A form for both, "送/退货单", says nothing of this note, and neither does a sentence about returns in general. */
const RETURN_NOTE = new RegExp(
  `(?<![送进销出单凭附填无])(?:退[货换回]|返货|冲[账帐])(?:出库|入库|申请|通知|确认)?(?:明细|(?:清|汇总|登记)?[单表])(?!${DELIVERY_NOTE})`,
);
const OTHER_NOTE = new RegExp(`(?<!原)${DELIVERY_NOTE}(?!号)`);
/** "恒泰制衣退货 12月24日" and "类型：退货", but not "七天内可退货". */
const RETURNED_GOODS = /(?<![不可以能予包无免勿内须需未含请时持受理])[退返]货(?=$|[^\p{L}:：])/u;
/** "客户：四季青一店 退" and "退货人：郑国辉", but neither 退思街 in an address nor a 退货人 without a name. */
const RETURNED_BY = /[户人址话][:：].*[\s(（]退回?[)）]?\s*$|退货人[:：]\s*\p{L}+(?![\p{L}:：])/u;
const UNTICKED = /[□☐○]\s*\p{L}+/gu;
const DATE = /\d+[年月./-]\d+[月./-]?\d*日?/g;
const COUNTED = /退货[\s:：]*[¥￥]?\d/;
/** "10本", but neither the date of a note nor its number, "0013". */
const FIGURE = /^[¥￥]?(?!0\d)\d{1,4}(?:[.,]\d+)*\p{L}?$/u;

/** The remark of a title on the goods below it or, as in "以上为退货", above it: empty when they were delivered. */
interface Section {
  readonly remark: string;
  readonly isAbove: boolean;
}

/**
 * Gives each row the remarks that a line makes on several, in a column of its own: that they went back, are at 九折, or
 * what their star means.
 */
export function spreadRemarks(table: OcrTableData, headerRowIndex: number): OcrTableData {
  const rows = readOcrTableRows(table);
  const titles = rows.slice(0, headerRowIndex).flat().map(readTitle);
  const remarkOfNote = titles.find((title) => title?.remark)?.remark ?? '';
  const footnotes = readFootnotes(rows);
  const sections = rows.map((row, index) =>
    index > headerRowIndex && !footnotes.isNote(index) ? readSection(row) : undefined,
  );
  const discounts = rows.map((row, index) =>
    footnotes.isNote(index) ? '' : readDiscountOfNote(row, rows.slice(headerRowIndex + 1, index)),
  );
  const discount = discounts.find(Boolean) ?? '';
  const remarkOf = (index: number): string => {
    const above = sections.slice(0, index).findLast((section) => section !== undefined);
    const below = sections.slice(index).find((section) => section !== undefined);
    if (below?.isAbove) return below.remark;
    return above === undefined || above.isAbove ? remarkOfNote : above.remark;
  };
  const marked = rows.map((row, index) => {
    if (index < headerRowIndex || row.length === 0) return row;
    if (index === headerRowIndex) return withLast(row, '附注', table.cols);
    if (sections[index] || discounts[index] || footnotes.isNote(index)) return [];
    return withLast(row, remarkOf(index) + footnotes.texts[index] + discount, table.cols);
  });
  return marked.slice(headerRowIndex + 1).some((row) => row[table.cols])
    ? rebuildOcrTable(table, marked, table.cols + 1)
    : table;
}

/** Only a line number may stand before the words, and no figures after them. Another note's title has its number beside it. */
export function readSection(row: readonly string[]): Section | undefined {
  const texts = row.filter(Boolean);
  const [line = '', ...others] = texts.filter((text) => !/^\d+$/.test(text));
  if (others.length === 0 && texts.at(-1) === line) return readTitle(line);
  if (texts.some((text) => FIGURE.test(text))) return undefined;
  const title = texts.map(lettersOf).find((text) => RETURN_NOTE.test(text) || OTHER_NOTE.test(text));
  return title === undefined ? undefined : readTitle(title);
}

function readTitle(text: string): Section | undefined {
  const title = text.replace(UNTICKED, '').replace(DATE, '');
  const words = lettersOf(title);
  const isReturned =
    RETURN_NOTE.test(words) ||
    (!COUNTED.test(title) &&
      (RETURNED_GOODS.test(title) || RETURNED_BY.test(title) || isTitleOfReturns(title)));
  const isMissing = words.length <= MAX_TITLE && MISSING.test(words);
  const isDelivered = OTHER_GOODS.test(words) || OTHER_NOTE.test(words);
  const remark = isReturned ? RETURNED : isMissing ? words : isDelivered ? '' : undefined;
  return remark === undefined ? undefined : { remark, isAbove: /以上|[本此]单/.test(words) };
}

function isTitleOfReturns(title: string): boolean {
  const words = lettersOf(title);
  return words.length <= MAX_TITLE && !FORM.test(title) && saysReturned(words.replace(NAME, ''));
}

function lettersOf(text: string): string {
  return text.replace(/\P{L}/gu, '');
}

function withLast(row: readonly string[], text: string, column: number): readonly string[] {
  return Array.from({ length: column + 1 }, (_, index) => (index === column ? text : (row[index] ?? '')));
}
