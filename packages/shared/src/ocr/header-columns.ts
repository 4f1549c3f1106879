import { safeMultiply } from '../money/amount.ts';
import { hasItemNo } from '../naming/item-number.ts';
import {
  MEASURE_DIMENSIONS,
  type MeasureDimension,
  resolveContinuousUnitInput,
} from '../units/measure-units.ts';
import {
  PURCHASE_OCR_CANONICAL_DESCRIPTOR,
  PURCHASE_OCR_CANONICAL_PRODUCT,
  PURCHASE_OCR_CANONICAL_STYLE,
} from './field-vocabulary.ts';
import {
  applyPurchaseOcrStyleHeaderFallbacks,
  type PurchaseOcrHeaderCell,
  purchaseOcrHeaderIsSequenceColumn,
} from './header-inference.ts';
import {
  extractPriceHeaderEmbeddedUnit,
  isPurchaseOcrRejectedTableHeader,
  measureQuantityWords,
  resolvePurchaseOcrAllowedTableHeader,
  splitEmbeddedHeaderBaseAndSuffix,
} from './header-vocabulary.ts';
import { isPurchaseOcrSizeMatrixHeader } from './identity.ts';
import { parsePurchaseOcrPrice, parsePurchaseOcrQuantity } from './units.ts';
import { readWrittenNumber } from './written-number.ts';

type Texts = readonly string[];
type Headers = (string | undefined)[];

const LINE_NUMBER = '序';
const QUANTITY = '数量';
const PIECE_COUNT = '件数';
const PRICE = '单价';
export const PURCHASE_OCR_AMOUNT_HEADERS: Texts = ['金额', '小计', '合计'];

/** What suppliers write over the quantity, what was delivered first, and last what may count parcels. */
const COUNTS: Texts = ['实发数量', QUANTITY, '总件数', '总数量', '总数', PIECE_COUNT, '双数', '条数'];
const PACK_COUNTS: Texts = ['手数', '包数', '箱数'];
/** What was paid goes before what was asked. */
const PRICES: Texts = [...['折后价', '实价', PRICE, '进货价', '拿货价', '出厂价', '批价', '价格', '售价']];
const STYLE_WORDS: Texts = ['商品编号', '货品编号', '产品编号', '编号', '型号', 'NO.', 'NO', 'No.', 'No'];
const NAME_WORDS: Texts = ['产品名称', '货品名称', '品名规格', '产品', '货品', '款式'];
/** Words that count where the paper has none of the vocabulary's. */
const OTHER_WORDS: ReadonlyMap<string, Texts> = new Map([
  [PURCHASE_OCR_CANONICAL_STYLE, STYLE_WORDS],
  [PURCHASE_OCR_CANONICAL_DESCRIPTOR, NAME_WORDS],
]);
const GOODS_WORDS: Texts = [
  PURCHASE_OCR_CANONICAL_STYLE,
  PURCHASE_OCR_CANONICAL_DESCRIPTOR,
  PURCHASE_OCR_CANONICAL_PRODUCT,
  ...NAME_WORDS,
];
/** Headers of columns that may stand before the goods and don't name them. */
const BESIDE_THE_GOODS = /图|照片|日期|时间|类|单号|价$/;
const LINE_NUMBER_TEXT = /^0*\d{1,2}[.、]?$/;

/**
 * What each column of a table says, by the header above it and, where that leaves it open, by the texts below;
 * undefined for a column that the rules don't read. The columns of a size matrix keep their sizes.
 */
export function resolvePurchaseOcrColumns(
  headerTexts: Texts,
  enabledDimensions: readonly MeasureDimension[] = MEASURE_DIMENSIONS,
  rows: readonly Texts[] = [],
): readonly (string | undefined)[] {
  const headers = headerTexts.map((text) => resolveHeader(text, enabledDimensions));
  nameLineNumbers(headers, rows);
  nameByOtherWords(headers);
  chooseFigureColumns(headers, headerTexts, rows, enabledDimensions);
  nameRepeatedStyleColumns(headers);
  nameStyleColumn(headers, headerTexts, rows);
  return headers;
}

/** Whether a text can stand over a column of goods. */
export function isPurchaseOcrHeaderWord(
  text: string,
  enabledDimensions: readonly MeasureDimension[] = MEASURE_DIMENSIONS,
): boolean {
  const isKnown = resolvePurchaseOcrAllowedTableHeader(text, { enabledDimensions }) !== undefined;
  return isKnown || [PIECE_COUNT, ...STYLE_WORDS, ...NAME_WORDS].includes(wordOf(text));
}

/** Whether a column says how heavy, long or large the goods are. */
export function isMeasuredQuantityHeader(text: string): boolean {
  return measureQuantityWords(MEASURE_DIMENSIONS).includes(wordOf(text));
}

/** "金额(元)" without its unit. */
function wordOf(text: string): string {
  return splitEmbeddedHeaderBaseAndSuffix(text)?.base ?? text.trim();
}

function resolveHeader(text: string, enabledDimensions: readonly MeasureDimension[]): string | undefined {
  if (isPurchaseOcrRejectedTableHeader(text)) return undefined;
  const options = { enabledDimensions };
  const base = splitEmbeddedHeaderBaseAndSuffix(text)?.base ?? text.split(/[及、]/, 1).join();
  return (
    resolvePurchaseOcrAllowedTableHeader(text, options) ??
    // "金额(元)", "规格/型号" and "品名及规格" say what their first words say.
    resolvePurchaseOcrAllowedTableHeader(base, options) ??
    text.trim()
  );
}

/**
 * Papers count the same goods in pieces, parcels and kilos, and print several prices. Those that make the amounts
 * count; without any, the surest words do. The others stay unread, so that no weight replaces a number of pieces.
 */
function chooseFigureColumns(
  headers: Headers,
  headerTexts: Texts,
  rows: readonly Texts[],
  dimensions: readonly MeasureDimension[],
): void {
  const counts = [...COUNTS, ...measureQuantityWords(dimensions), ...PACK_COUNTS];
  const quantities = rankColumns(headers, headerTexts, QUANTITY, counts);
  const prices = rankColumns(headers, headerTexts, PRICE, PRICES);
  const pairs = quantities.flatMap((quantity) => prices.map((price) => ({ quantity, price })));
  const [best] = pairs
    .map((pair) => ({
      pair,
      fitting: rows.filter((row) => makesAmount(row, pair, headers, headerTexts)).length,
    }))
    .sort((a, b) => b.fitting - a.fitting);
  const chosen = best?.pair ?? { quantity: quantities[0], price: prices[0] };
  for (const column of quantities) headers[column] = column === chosen.quantity ? QUANTITY : undefined;
  for (const column of prices) headers[column] = column === chosen.price ? PRICE : undefined;
}

/** The columns with one of the words, the surest first. */
function rankColumns(headers: Headers, headerTexts: Texts, meaning: string, words: Texts): readonly number[] {
  const rankOf = (column: number): number => {
    const rank = words.indexOf(wordOf(headerTexts[column] ?? ''));
    return rank === -1 && headers[column] === meaning ? words.indexOf(meaning) : rank;
  };
  return [...headers.keys()]
    .filter((column) => rankOf(column) !== -1)
    .sort((a, b) => rankOf(a) - rankOf(b) || a - b);
}

/** Whether the row's amount is that of the two figures, or the price is per a measure and the quantity one. */
function makesAmount(
  row: Texts,
  columns: { readonly quantity: number; readonly price: number },
  headers: Headers,
  headerTexts: Texts,
): boolean {
  const { quantity } = parsePurchaseOcrQuantity(row[columns.quantity] ?? '');
  const { unitPrice, unit = extractPriceHeaderEmbeddedUnit(headerTexts[columns.price] ?? '') } =
    parsePurchaseOcrPrice(row[columns.price] ?? '');
  if (quantity === undefined || unitPrice === undefined) return false;
  const isMeasured = isMeasuredQuantityHeader(headerTexts[columns.quantity] ?? '');
  if (isMeasured && resolveContinuousUnitInput(unit) !== undefined) return true;
  const amount = safeMultiply(unitPrice, quantity);
  return headers.some(
    (header, column) =>
      PURCHASE_OCR_AMOUNT_HEADERS.includes(header ?? '') && readWrittenNumber(row[column] ?? '') === amount,
  );
}

/** A column of small numbers beside the goods counts the lines, be it headed "编号", "NO." or nothing. */
function nameLineNumbers(headers: Headers, rows: readonly Texts[]): void {
  for (const [column, header] of headers.entries()) {
    const isOpen = header !== undefined && (STYLE_WORDS.includes(header) || !isPurchaseOcrHeaderWord(header));
    const namesGoods = headers.some((other, index) => index !== column && GOODS_WORDS.includes(other ?? ''));
    if (!isOpen || !namesGoods || isPurchaseOcrSizeMatrixHeader(header)) continue;
    const numbers = rows.map((row) => row[column] ?? '').filter((text) => /\d/.test(text));
    const countsLines = numbers.length > 0 && numbers.every((text) => LINE_NUMBER_TEXT.test(text));
    if (countsLines) headers[column] = LINE_NUMBER;
  }
}

function nameByOtherWords(headers: Headers): void {
  for (const [meaning, words] of OTHER_WORDS) {
    const isNamed =
      headers.includes(meaning) ||
      (meaning === PURCHASE_OCR_CANONICAL_STYLE && headers.includes(PURCHASE_OCR_CANONICAL_PRODUCT));
    const word = isNamed ? undefined : words.find((other) => headers.includes(other));
    if (word !== undefined) headers[headers.indexOf(word)] = meaning;
  }
}

/** "货号" beside "货名" and "款号" beside "货号" both tell the goods: the second is read as their name. */
function nameRepeatedStyleColumns(headers: Headers): void {
  const first = headers.indexOf(PURCHASE_OCR_CANONICAL_STYLE);
  for (let column = first + 1; first !== -1 && column < headers.length; column++) {
    if (headers[column] !== PURCHASE_OCR_CANONICAL_STYLE) continue;
    headers[column] = [PURCHASE_OCR_CANONICAL_DESCRIPTOR, PURCHASE_OCR_CANONICAL_PRODUCT].find(
      (name) => !headers.includes(name),
    );
  }
}

/** A paper without a word for the style has it in its first column, unless the name tells more. */
function nameStyleColumn(headers: Headers, headerTexts: Texts, rows: readonly Texts[]): void {
  const cells = headerTexts
    .map((text, columnIndex): PurchaseOcrHeaderCell => ({ columnIndex, text }))
    .filter(({ text }) => !isPurchaseOcrSizeMatrixHeader(text));
  const likely = cells.filter(({ text }) => !BESIDE_THE_GOODS.test(text));
  const first = likely.find(
    ({ columnIndex, text }) => !purchaseOcrHeaderIsSequenceColumn(headers[columnIndex] ?? text),
  );
  const isNameSurer =
    headers.includes(PURCHASE_OCR_CANONICAL_DESCRIPTOR) &&
    rows.length > 0 &&
    !rows.some((row) => hasItemNo(row[first?.columnIndex ?? -1]));
  applyPurchaseOcrStyleHeaderFallbacks(headers, isNameSurer ? [] : likely);
  applyPurchaseOcrStyleHeaderFallbacks(headers, cells);
}
