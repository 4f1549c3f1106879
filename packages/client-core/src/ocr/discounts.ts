import { safeAdd, safeDivide, safeMultiply, safeSubtract, unitPricesEqual } from '@marwinto/shared/money';
import { PURCHASE_OCR_AMOUNT_HEADERS, readWrittenNumber } from '@marwinto/shared/ocr';
import { normalizeNumericText } from '@marwinto/shared/speech';
import type { PurchaseOcrColumn } from './columns.ts';
import { NO_REMARKS } from './remarks.ts';
import type { RowTexts } from './row-texts.ts';

/** "以上全部9折" and "现金9.8折 196", but no "满500元打9折". A 三折伞 is for sale. */
const RATE_OF_NOTE = /^(?!.*(?:满|下次|会员|活动)).*?((?:[\d.]+|[一二三四五六七八九]+)\s*折)(?![叠伞起])/;
/** "折后合计 10 189" and "合计：210 打折后：189元". */
const REDUCED_TOTAL = /(?:折[扣让]?|优惠|让利|减免)后(?!\p{L}*价).*?([\d.,]+)\D*$/u;
/** Goods have at least a name, a quantity and a price. */
const MAX_CELLS_OF_LINE = 2;

const MONEY_HEADERS = ['单价', ...PURCHASE_OCR_AMOUNT_HEADERS];
const RATE_HEADER = /折扣|折率|^折$/;
const REDUCTION_HEADER = /折让|优惠|[让返]利|减免|返[点现]|(?<!折)扣[点率]|回扣|佣金/;
const RECEIVED_HEADER = /^[实应][收付]$|赠/;
const OTHER_PRICE = /(?:特价|单价|折后|[按改])\s*[¥￥]?(\d+(?:\.\d+)?)(?=[元块算]|$)/;
const FOR_FREE = /^(?:赠[品送]?|(?:样品|赠品)?(?:免费|不计价))$/;
/** "加5元" and "每条降2元", but not "满100减50元": what the row comes to would tell. */
const OTHER_DEAL = /^(?!.*满).*(?:加|涨|[减降]|便宜)价?[¥￥]?\d+(?:\.\d+)?(?:[元块]|$)/;
const TAX_HEADER = /税额|税金(?!额)/;
/** Prices and amounts that a discount or tax is already part of. */
const REDUCED = /[折惠实]|结算|成交/;
const TAXED = /(?<!不)含税|价税/;

/** The discount that a line gives on the whole note, whose goods stand above it. */
export function readDiscountOfNote(row: readonly string[], above: readonly (readonly string[])[]): string {
  const cells = row.filter(Boolean);
  const line = cells.join(' ');
  const isLine = cells.length <= MAX_CELLS_OF_LINE;
  const [, rate = ''] = (isLine && RATE_OF_NOTE.exec(line)) || [];
  const [, figure = ''] = ((isLine || line.startsWith('折')) && REDUCED_TOTAL.exec(line)) || [];
  const total = readWrittenNumber(figure);
  return rate || total === undefined || isTotalOf(total, above) ? rate : `折后${total}元`;
}

/** Whether the goods come to the total as they are, or with their cents left out. */
function isTotalOf(total: number, rows: readonly (readonly string[])[]): boolean {
  const width = Math.max(0, ...rows.map(({ length }) => length));
  return Array.from({ length: width }, (_, column) =>
    rows.flatMap((row) => readWrittenNumber(row[column] ?? '') ?? []),
  ).some((figures) => [safeAdd(...figures), ...figures].some((figure) => isRounded(figure, total)));
}

function isRounded(amount: number, total: number): boolean {
  return Math.abs(safeSubtract(amount, total)) < 1;
}

interface PricedRow {
  readonly texts: RowTexts;
  readonly cells: readonly string[];
  readonly quantity: number | undefined;
  readonly unitPrice: number | undefined;
  /** The amount that the paper has for the row. */
  readonly amount: number | undefined;
}

/** The price with the discount and the tax of its row; undefined where the paper names one and doesn't say what it makes. */
export function settleUnitPrice(row: PricedRow, columns: readonly PurchaseOcrColumn[]): number | undefined {
  const { texts, cells, quantity = 0, unitPrice = 0, amount = 0 } = row;
  const priced = columns.filter(({ header = '' }) => MONEY_HEADERS.includes(header));
  const otherPrices = columns.flatMap(({ header, text }, column) =>
    header !== '单价' && /价/.test(text) ? (readWrittenNumber(cells[column] ?? '') ?? []) : [],
  );
  const says = (pattern: RegExp): boolean => priced.some(({ text }) => pattern.test(text));
  /** How much of the price one cell leaves; undefined where only a person can tell. */
  const shareBy = ([header, text]: readonly [string, string]): number | undefined => {
    if (NO_REMARKS.includes(header)) return 1;
    const figure = readWrittenNumber(text) ?? 0;
    if (unitPrice > 0 && (FOR_FREE.test(text) || (OTHER_DEAL.test(text) && amount === 0))) return undefined;
    if (TAX_HEADER.test(header)) return figure === 0 || says(TAXED) ? 1 : undefined;
    // The column may hold received or given pieces, or the amount paid for them.
    if (RECEIVED_HEADER.test(header)) return [0, quantity, amount].includes(figure) ? 1 : undefined;
    if (says(REDUCED)) return 1;
    const [, otherPrice = unitPrice] = OTHER_PRICE.exec(text) ?? [];
    if (Number(otherPrice) !== unitPrice || (REDUCTION_HEADER.test(header) && figure > 0)) return undefined;
    const rate = readRate(text, RATE_HEADER.test(header));
    return otherPrices.some((price) => isShare(unitPrice, price, rate)) ? 1 : rate;
  };
  const shares = [...texts].map(shareBy).filter((share) => share !== 1);
  if (shares.length === 0) return row.unitPrice;
  const reduced = safeDivide(amount, quantity);
  const makesAmount = shares.every(
    (share) => share !== undefined && unitPricesEqual(safeMultiply(unitPrice, share), reduced),
  );
  return makesAmount ? reduced : undefined;
}

/** 0.9 for 9折, 九折, 90% and 0.9; 1 where nothing is taken off. */
function readRate(text: string, isRate: boolean): number {
  const plain = normalizeNumericText(text);
  const [, written = isRate ? plain.replace(/[%％]/, '') : ''] = /([\d.]+)\s*折(?!叠)/.exec(plain) ?? [];
  let rate = Number(written) || 1;
  while (rate > 1) rate /= 10;
  return rate;
}

/** "吊牌价 70, 3折, 单价 21", maybe rounded to a yuan. */
function isShare(unitPrice: number, listPrice: number, rate: number): boolean {
  return isRounded(safeMultiply(listPrice, rate), unitPrice);
}
