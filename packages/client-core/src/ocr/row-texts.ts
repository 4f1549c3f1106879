import {
  extractPurchaseOcrQuantityAndUnit,
  plainWrittenAmount,
  repeatsTextAbove,
} from '@marwinto/shared/ocr';
import type { PurchaseOcrColumn } from './columns.ts';

/** The texts of a row by what their columns say. */
export type RowTexts = ReadonlyMap<string, string>;

/** What names the goods; the rows of a style's other colours leave it out. */
const GOODS_HEADERS = ['款号', '名称', '商品'];
const FIGURE_HEADERS = ['数量', '单价', '金额', '小计', '合计'];

export function readRowTexts(row: readonly string[], columns: readonly PurchaseOcrColumn[]): RowTexts {
  const texts = new Map<string, string>();
  columns.forEach(({ header }, column) => {
    if (header === undefined) return;
    const text = row[column] ?? '';
    const words = text.split(/\s+/);
    if (canSplitCellTextAcrossFollowingColumns(words, column, columns, row)) {
      for (const [offset, word] of words.entries()) texts.set(columns[column + offset]?.header ?? '', word);
    } else if (text !== '' || !texts.has(header)) {
      texts.set(header, text);
    }
  });
  return texts;
}

/** The recogniser may put the texts of several columns into one cell: each word then has a blank column to go to. */
function canSplitCellTextAcrossFollowingColumns(
  words: readonly string[],
  column: number,
  columns: readonly PurchaseOcrColumn[],
  row: readonly string[],
): boolean {
  const { header, holdsPhrases } = columns[column] ?? {};
  if (words.length < 2 || holdsPhrases) return false;
  const saysUnit = header === '数量' && extractPurchaseOcrQuantityAndUnit(row[column]).unit !== null;
  if (saysUnit && columns[column + 1]?.header !== '单位') return false;
  return words.slice(1).every((word, offset) => {
    const target = column + 1 + offset;
    const { header: targetHeader } = columns[target] ?? {};
    if (targetHeader === undefined || row[target]) return false;
    // "D905 灯芯绒衬衫" beside a quantity that nobody has written is still the name of the goods.
    return !FIGURE_HEADERS.includes(targetHeader) || /\d/.test(plainWrittenAmount(word));
  });
}

export function namesGoods(texts: RowTexts): boolean {
  return GOODS_HEADERS.some((header) => texts.get(header));
}

/** A style is written once for its colours and sizes: their rows take it from the row above. */
export function inheritGoods(texts: RowTexts, above: RowTexts | undefined): RowTexts {
  const isVariant = Boolean(texts.get('颜色') || texts.get('尺码'));
  const isSame = GOODS_HEADERS.every((header) =>
    repeatsTextAbove(texts.get(header) ?? '', above?.get(header)),
  );
  if (!above || !isSame || !isVariant) return texts;
  const goods = GOODS_HEADERS.flatMap((header) => {
    const text = above.get(header);
    return text === undefined ? [] : [[header, text] as const];
  });
  return new Map([...texts, ...goods]);
}
