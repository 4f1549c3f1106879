import { safeMultiply, safeSubtract } from '@marwinto/shared/money';
import {
  type OcrTableData,
  PURCHASE_OCR_AMOUNT_HEADERS,
  PURCHASE_OCR_FIGURE_HEADERS,
  PURCHASE_OCR_GOODS_HEADERS,
  readOcrTableRows,
  readWrittenNumber,
  rebuildOcrTable,
} from '@marwinto/shared/ocr';
import { normalizeNumericText } from '@marwinto/shared/speech';
import type { PurchaseOcrColumn } from './columns.ts';
import type { RowTexts } from './row-texts.ts';

const RATE = String.raw`(?:[\d.]+|[一二三四五六七八九]+)\s*折`;
/** "以上全部9折", "备注：本单按九折结算" and "9折后 189", but no "满500元打9折". */
const RATE_OF_NOTE = new RegExp(
  String.raw`^(?:备?注|说明)?[:：\s]*(?:(?:以上|本单|整单|全[单部]|所有|统一|一律|货款|结算|[合总共]计)\D*|[打按]?)${RATE}`,
);
/** Goods have at least a name, a quantity and a price. */
const MAX_CELLS_OF_LINE = 2;

const MONEY_HEADERS = ['单价', ...PURCHASE_OCR_AMOUNT_HEADERS];
/** "三折" is a kind of umbrella. */
const NO_REMARKS = [...PURCHASE_OCR_GOODS_HEADERS, ...PURCHASE_OCR_FIGURE_HEADERS, '颜色', '尺码'];
const RATE_HEADER = /折扣|折率|^折$/;
const REDUCTION_HEADER = /折让|优惠|[让返]利|减免/;
const TAX_HEADER = /税额|税金(?!额)/;
/** Prices and amounts that a discount or tax is already part of. */
const REDUCED = /[折惠实]|结算|成交/;
const TAXED = /(?<!不)含税|价税/;

/** A line for the whole note counts as if each of its rows had a column for it. */
export function markDiscountOfNote(table: OcrTableData, headerRowIndex: number): OcrTableData {
  const rows = readOcrTableRows(table);
  const lines = rows.map((row) => {
    const cells = row.filter(Boolean);
    return cells.length <= MAX_CELLS_OF_LINE ? RATE_OF_NOTE.exec(cells.join(' '))?.[0] : undefined;
  });
  const discount = lines.find(Boolean);
  if (!discount) return table;
  const marked = rows.map((row, index) => {
    if (index < headerRowIndex) return row;
    if (lines[index] || row.length === 0) return [];
    const texts = Array.from({ length: table.cols }, (_, column) => row[column] ?? '');
    return [...texts, index === headerRowIndex ? '折扣' : discount];
  });
  return rebuildOcrTable(table, marked, table.cols + 1);
}

/** Whether the paper names a discount or a tax that the row's price and amount don't hold yet. */
export function leavesPriceOpen(
  texts: RowTexts,
  cells: readonly string[],
  columns: readonly PurchaseOcrColumn[],
  unitPrice: number | undefined,
): boolean {
  const priced = columns.filter(({ header = '' }) => MONEY_HEADERS.includes(header));
  const otherPrices = columns.flatMap(({ header, text }, column) =>
    header !== '单价' && /价/.test(text) ? (readWrittenNumber(cells[column] ?? '') ?? []) : [],
  );
  const says = (pattern: RegExp): boolean => priced.some(({ text }) => pattern.test(text));
  const isOpen = ([header, text]: readonly [string, string]): boolean => {
    if (NO_REMARKS.includes(header)) return false;
    if (TAX_HEADER.test(header)) return Boolean(readWrittenNumber(text)) && !says(TAXED);
    if (says(REDUCED)) return false;
    if (REDUCTION_HEADER.test(header) && readWrittenNumber(text)) return true;
    const rate = readRate(text, RATE_HEADER.test(header));
    return rate < 1 && !otherPrices.some((price) => isShare(unitPrice, price, rate));
  };
  return [...texts].some(isOpen);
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
function isShare(unitPrice = 0, listPrice: number, rate: number): boolean {
  return Math.abs(safeSubtract(safeMultiply(listPrice, rate), unitPrice)) < 1;
}
