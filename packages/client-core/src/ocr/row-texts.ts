import {
  extractPurchaseOcrQuantityAndUnit,
  isColorHeader,
  isPurchaseOcrSizeMatrixHeader,
  isUnambiguousPurchaseOcrLetterSizeHeader,
  PURCHASE_OCR_FIGURE_HEADERS,
  PURCHASE_OCR_GOODS_HEADERS,
  plainWrittenAmount,
  repeatsTextAbove,
} from '@marwinto/shared/ocr';
import type { PurchaseOcrColumn } from './columns.ts';
import { separateSpec, type WrittenSpec } from './written-spec.ts';

/** The texts of a row by the meaning of their columns. */
export type RowTexts = ReadonlyMap<string, string>;

/** "毛衣红" names other goods. */
const COLOR_ALONE = /^.{1,2}$|色$/;
const BARCODE = /^\d{8,}$/;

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
    return targetHeader !== undefined && !row[target] && canStandUnder(word, targetHeader);
  });
}

/** "D905 灯芯绒衬衫" beside a colour or quantity that nobody has written is still the name of the goods. */
function canStandUnder(word: string, header: string): boolean {
  if (PURCHASE_OCR_FIGURE_HEADERS.includes(header)) return /\d/.test(plainWrittenAmount(word));
  if (header === '颜色') return isColorHeader(word);
  if (header === '尺码') return isPurchaseOcrSizeMatrixHeader(word) || !/\p{Script=Han}/u.test(word);
  return !['', '品牌', '备注'].includes(header);
}

export function namesGoods(texts: RowTexts): boolean {
  return PURCHASE_OCR_GOODS_HEADERS.some((header) => texts.get(header));
}

/** "藏青/L", "黑" or "L" in the place of a name says a colour and a size of the goods above. */
function separateVariant(texts: RowTexts): RowTexts {
  const [text = '', ...others] = PURCHASE_OCR_GOODS_HEADERS.flatMap((header) => texts.get(header) || []);
  const { colorName, sizeName } = separateSpec({ colorName: text });
  const isVariant = colorName ? isColorHeader(colorName) : isUnambiguousPurchaseOcrLetterSizeHeader(text);
  if (others.length > 0 || !(sizeName ? isVariant : COLOR_ALONE.test(text) && isColorHeader(text)))
    return texts;
  const goods = PURCHASE_OCR_GOODS_HEADERS.map((header) => [header, ''] as const);
  return new Map([...texts, ...goods, ['颜色', colorName ?? ''], ['尺码', sizeName ?? '']]);
}

/**
 * A style is written once for its colours and sizes: their rows take it from the row above. Receipts print the figures
 * below the name, maybe behind the barcode.
 */
export function inheritGoods(row: RowTexts, above: RowTexts | undefined): RowTexts {
  if (!above) return row;
  const texts = separateVariant(row);
  const isVariant = Boolean(texts.get('颜色') || texts.get('尺码'));
  const isNameAlone = PURCHASE_OCR_FIGURE_HEADERS.every((header) => !above.get(header));
  const isSame = PURCHASE_OCR_GOODS_HEADERS.every((header) => {
    const text = texts.get(header) ?? '';
    return repeatsTextAbove(text, above.get(header)) || (isNameAlone && BARCODE.test(text));
  });
  if (!isSame || !(isVariant || isNameAlone)) return texts;
  const goods = PURCHASE_OCR_GOODS_HEADERS.flatMap((header) => {
    const text = above.get(header);
    return text === undefined ? [] : [[header, text] as const];
  });
  return new Map([...texts, ...goods, ...inheritColor(texts, above)]);
}

/** A colour is written once for its sizes too. Where a row names its style again, the blank may be an unread colour. */
function inheritColor(texts: RowTexts, above: RowTexts): readonly (readonly [string, string])[] {
  const { colorName, sizeName } = specOf(texts);
  const color = specOf(above).colorName;
  return namesGoods(texts) || colorName || !sizeName || !color
    ? []
    : [
        ['颜色', color],
        ['尺码', sizeName],
      ];
}

function specOf(texts: RowTexts): WrittenSpec {
  return separateSpec({
    colorName: texts.get('颜色') || undefined,
    sizeName: texts.get('尺码') || undefined,
  });
}
