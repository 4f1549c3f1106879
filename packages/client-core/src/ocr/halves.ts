import { isPurchaseOcrHeaderWord, PURCHASE_OCR_GOODS_HEADERS } from '@marwinto/shared/ocr';
import { completeHeaders, wordOf } from './missing-heads.ts';
import { readSection } from './sections.ts';
import type { TableBody } from './stacked-tables.ts';

type Texts = readonly string[];

const MIN_SHARED_WORDS = 3;
const LINE_NUMBER = '序';

/** Narrow notes print the same columns twice, side by side, maybe with a gap or a remark between or behind them. */
export function separateHalves(table: TableBody): readonly TableBody[] {
  const headers = completeHeaders(table);
  const words = headers.map(beginningOf);
  const firstOfGoods = words.findIndex((word) => PURCHASE_OCR_GOODS_HEADERS.includes(word));
  const starts = words
    .slice(0, Math.max(1, firstOfGoods + 1))
    .map((_, start) => findStarts(words, start))
    .find(({ length }) => length > 1);
  if (!starts) return separateNotes(table, words);
  // The line numbers may stand on the left alone, or under another word on the right.
  const begins = starts.map((start) => (words[start - 1] === LINE_NUMBER ? start - 1 : start));
  return partsOf(table.rows).flatMap((rows) =>
    begins.map((begin, index) => {
      const cut = (texts: Texts): Texts => texts.slice(begin, begins[index + 1]);
      return { headers: cut(headers), rows: rows.map(cut) };
    }),
  );
}

/** Separates two notes in one picture: each has its own columns for the goods, their quantity and their price. */
function separateNotes(table: TableBody, words: Texts): readonly TableBody[] {
  const { headers, rows } = table;
  const isNote = (part: Texts): boolean => part.includes('数量') && part.includes('单价');
  const start = words.findIndex(
    (word, column) =>
      PURCHASE_OCR_GOODS_HEADERS.includes(word) &&
      isNote(words.slice(0, column)) &&
      isNote(words.slice(column)),
  );
  if (start === -1) return [table];
  return [
    { headers: headers.slice(0, start), rows: rows.map((row) => row.slice(0, start)) },
    { headers: headers.slice(start), rows: rows.map((row) => row.slice(start)) },
  ];
}

/** "NO." and "编号" begin a half as its line numbers do. */
function beginningOf(header: string): string {
  return wordOf(header) ?? (isPurchaseOcrHeaderWord(header) ? LINE_NUMBER : header);
}

/** A title across all halves holds for what stands below it in each of them. */
function partsOf(rows: readonly Texts[]): readonly (readonly Texts[])[] {
  const starts = [0, ...[...rows.keys()].filter((row) => row > 0 && readSection(rows[row] ?? []))];
  return starts.map((start, index) => rows.slice(start, starts[index + 1]));
}

/** The places where the columns that begin at `start` begin again. */
function findStarts(words: Texts, start: number): readonly number[] {
  const starts = [...words.keys()].filter((column) => column >= start && words[column] === words[start]);
  const [first = [], ...others] = starts.map((begin, index) => words.slice(begin, starts[index + 1]));
  const shared = new Set(first.filter((word) => others.every((other) => other.includes(word))));
  return shared.size >= MIN_SHARED_WORDS ? starts : [];
}
