import { safeMultiply } from '../money/amount.ts';
import { hasItemNo } from '../naming/item-number.ts';
import {
  MEASURE_DIMENSIONS,
  type MeasureDimension,
  resolveContinuousUnitInput,
} from '../units/measure-units.ts';
import {
  PURCHASE_OCR_AMOUNT_HEADERS,
  PURCHASE_OCR_CANONICAL_DESCRIPTOR,
  PURCHASE_OCR_CANONICAL_PRODUCT,
  PURCHASE_OCR_CANONICAL_STYLE,
  PURCHASE_OCR_GOODS_HEADERS,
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
  PACK_COUNT_WORDS,
  PRICE_WORDS,
  QUANTITY_WORDS,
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
const PIECE_COUNTS: Texts = ['件数', '件', '双', '条'];
const PRICE = '单价';

/** These count where the paper has no word of the vocabulary for the style or the name. */
const STYLE_WORDS: Texts = [
  ...['商品编号', '货品编号', '产品编号', '款式编号', '编号', '型号', 'NO.', 'NO', 'No.', 'No'],
];
const NAME_WORDS: Texts = ['产品名称', '货品名称', '款式名称', '品名规格', '产品', '货品', '款式'];
const SENT = /[实发送到出]/;
/** But not 欠款 and 差价. */
const MISSING = /^[缺欠差少](?![款额价账])|^未[发到]/;
/** Headers of columns that may stand before the goods and don't name them. */
const BESIDE_THE_GOODS = /图|照片|日期|时间|类|单号|条形?码|价$/;
const LINE_NUMBER_TEXT = /^0*\d{1,2}[.、]?$/;

/**
 * What each column of a table says, by the header above it and, where that leaves it open, by the texts below;
 * undefined for a column that the rules don't read. The columns of a size matrix keep their sizes.
 */
export function resolvePurchaseOcrColumns(
  headerTexts: Texts,
  rows: readonly Texts[] = [],
  enabledDimensions: readonly MeasureDimension[] = MEASURE_DIMENSIONS,
): readonly (string | undefined)[] {
  const headers = headerTexts.map((text) =>
    isPurchaseOcrRejectedTableHeader(text)
      ? undefined
      : (meaningOfPurchaseOcrHeader(text, enabledDimensions) ?? text.trim()),
  );
  nameLineNumbers(headers, rows);
  if (!headers.includes(PURCHASE_OCR_CANONICAL_PRODUCT)) {
    nameByOtherWords(headers, PURCHASE_OCR_CANONICAL_STYLE, STYLE_WORDS);
  }
  nameByOtherWords(headers, PURCHASE_OCR_CANONICAL_DESCRIPTOR, NAME_WORDS);
  chooseFigureColumns(headers, headerTexts, rows, enabledDimensions);
  nameRepeatedStyleColumns(headers);
  nameStyleColumn(headers, headerTexts, rows);
  return headers;
}

/** What a header says by itself; undefined for a word outside the vocabulary. */
export function meaningOfPurchaseOcrHeader(
  text: string,
  enabledDimensions: readonly MeasureDimension[] = MEASURE_DIMENSIONS,
): string | undefined {
  // "金额(元)", "规格/型号" and "品名及规格" say what their first words say.
  const base = wordOf(text).replace(/[及、].*/, '');
  return [text, base]
    .map((word) => resolvePurchaseOcrAllowedTableHeader(word, { enabledDimensions }))
    .find((meaning) => meaning !== undefined);
}

/** What a header says as a rule. A column "编号" may number the goods or the lines. */
export function kindOfPurchaseOcrHeader(text: string): string | undefined {
  const word = wordOf(text);
  if (PIECE_COUNTS.includes(word)) return QUANTITY;
  return NAME_WORDS.includes(word) ? PURCHASE_OCR_CANONICAL_DESCRIPTOR : meaningOfPurchaseOcrHeader(text);
}

/** Whether a text can stand over a column of goods. */
export function isPurchaseOcrHeaderWord(text: string): boolean {
  return kindOfPurchaseOcrHeader(text) !== undefined || STYLE_WORDS.includes(wordOf(text));
}

/** Whether a column says how heavy, long or large the goods are. */
export function isMeasuredQuantityHeader(text: string): boolean {
  return measureQuantityWords(MEASURE_DIMENSIONS).includes(wordOf(text));
}

/** Whether a column says how many of the goods didn't come. */
export function countsMissingGoods(header: string): boolean {
  return MISSING.test(header);
}

/** "金额(元)" without its unit. */
function wordOf(text: string): string {
  return splitEmbeddedHeaderBaseAndSuffix(text)?.base ?? text.trim();
}

/** A column of small numbers counts the lines, be it headed "编号" or "NO." or, before the goods, anything else. */
function nameLineNumbers(headers: Headers, rows: readonly Texts[]): void {
  const goodsWords = [...PURCHASE_OCR_GOODS_HEADERS, ...NAME_WORDS];
  const firstOfGoods = headers.findIndex((header) => goodsWords.includes(header ?? ''));
  if (firstOfGoods === -1) return;
  const lines = rows.filter((row) => row.filter(Boolean).length > 1);
  for (const [column, header = LINE_NUMBER] of headers.entries()) {
    const isUnknown = !isPurchaseOcrHeaderWord(header) && !isPurchaseOcrSizeMatrixHeader(header);
    if (!STYLE_WORDS.includes(header) && !(isUnknown && column < firstOfGoods)) continue;
    const numbers = lines.map((row) => row[column] ?? '').filter((text) => /\d/.test(text));
    const countsLines = numbers.length > 0 && numbers.every((text) => LINE_NUMBER_TEXT.test(text));
    if (countsLines) headers[column] = LINE_NUMBER;
  }
}

function nameByOtherWords(headers: Headers, meaning: string, words: Texts): void {
  const word = headers.includes(meaning) ? undefined : words.find((other) => headers.includes(other));
  if (word !== undefined) headers[headers.indexOf(word)] = meaning;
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
  const counts = [
    ...QUANTITY_WORDS,
    ...PIECE_COUNTS,
    ...measureQuantityWords(dimensions),
    ...PACK_COUNT_WORDS,
  ];
  const quantities = rankColumns(headers, headerTexts, QUANTITY, counts);
  const prices = rankColumns(headers, headerTexts, PRICE, PRICE_WORDS);
  const [best] = quantities
    .flatMap((quantity) => prices.map((price) => ({ quantity, price })))
    .map((pair) => ({
      ...pair,
      fitting: rows.filter((row) => makesAmount(row, pair, headers, headerTexts)).length,
    }))
    .sort((a, b) => b.fitting - a.fitting);
  const { quantity, price } = best ?? { quantity: quantities[0], price: prices[0] };
  for (const column of quantities) headers[column] = column === quantity ? QUANTITY : undefined;
  for (const column of prices) headers[column] = column === price ? PRICE : undefined;
  // Beside what was ordered or sent, what is owed says nothing more.
  const isSent = quantities.length > 1 || SENT.test(headerTexts[quantity ?? -1] ?? '');
  const owed = isSent
    ? [...headers.keys()].filter((column) => countsMissingGoods(headers[column] ?? ''))
    : [];
  for (const column of owed) headers[column] = undefined;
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
