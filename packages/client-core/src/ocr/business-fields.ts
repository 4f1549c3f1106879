/*
 * Turns the texts of a recognised purchase row into usable values and keeps a list of corrections
 * for the user. `processBusinessFields` cleans the texts, reads the figure columns as numbers and
 * then makes a returned quantity positive. The order matters: returns are detected on the
 * uncleaned texts, and figures are parsed from the cleaned ones. The checks of amounts and data
 * quality stand apart, take finished numbers and report faults in their result instead of
 * throwing.
 */
import { isFiniteNumber, safeMultiply } from '@marwinto/shared/money';
import {
  normalizeOcrHandwrittenDecimalInput,
  PURCHASE_OCR_FIGURE_HEADERS,
  readWrittenNumber,
} from '@marwinto/shared/ocr';
import { isWritableUnitPrice } from '@marwinto/shared/pricing';
import { cleanBusinessPrefixes } from './field-cleaning.ts';
import { detectReturnFlag, findGoodsDoubt, type OcrRowData } from './remarks.ts';

export type ProcessedField = string | number | undefined;

/**
 * `original` is the value before one particular step, so a field that is cleaned, parsed and made
 * positive can appear several times.
 */
export interface FieldCorrection {
  readonly field: string;
  readonly original: ProcessedField;
  readonly corrected: ProcessedField;
  readonly reason: string;
}

export interface ProcessedBusinessFields {
  readonly processed: ReadonlyMap<string, ProcessedField>;
  readonly isReturn: boolean;
  /** The reason why the goods may have gone back, or never come, for the user to settle. */
  readonly suspectedReturn?: string | undefined;
  readonly corrections: readonly FieldCorrection[];
  readonly warnings: readonly string[];
}

export interface BusinessNumber {
  /**
   * Undefined when the text is no number. `corrected` is true then as well, so the loss gets
   * reported.
   */
  readonly value: number | undefined;
  readonly corrected: boolean;
  readonly reason?: string | undefined;
  readonly original?: string | undefined;
}

export interface AmountCheck {
  readonly valid: boolean;
  /**
   * NaN, like `diff`, when the quantity or the price isn't a finite number.
   */
  readonly calculated: number;
  readonly diff: number;
  readonly message?: string | undefined;
}

export type DataIssueType = 'both_invalid' | 'invalid_quantity' | 'invalid_price';

export interface DataQuality {
  readonly hasIssue: boolean;
  readonly type?: DataIssueType | undefined;
  /**
   * Means something only with `hasIssue`. A faultless row carries `warning` too.
   */
  readonly severity: 'error' | 'warning';
  /** True when nothing of the row can be used. */
  readonly skip: boolean;
  readonly message?: string | undefined;
}

const CURRENCY_SYMBOLS = ['¥', '￥', '$', '元', '€', '£'];
/** `readable` has the figures in plain digits, and nothing for those that only a person can read. */
export function processBusinessFields(
  written: OcrRowData,
  readable: Iterable<readonly [string, string]> = [],
): ProcessedBusinessFields {
  // Later entries win, so a readable figure replaces the written one of the same field, which
  // keeps its place in the order.
  const rowData = new Map([...written, ...readable]);
  // Has to come before the cleaning below, which removes return marks from the texts.
  const isReturn = detectReturnFlag(rowData);
  const warnings = isReturn ? ['检测到退货行'] : [];
  const corrections: FieldCorrection[] = [];
  const processed = new Map<string, ProcessedField>();

  // Looks for marks in the texts as written, but takes the quantity from the merged row. A missing
  // quantity or a text such as 3件 gives NaN here.
  const suspectedReturn = findGoodsDoubt(written, Number(rowData.get('数量')));
  if (suspectedReturn) warnings.push(suspectedReturn);

  for (const [field, original] of rowData) {
    const { value, corrected, reason = '字段清理' } = cleanBusinessPrefixes(original, field);
    processed.set(field, value);
    if (corrected) corrections.push({ field, original, corrected: value, reason });
  }
  // Columns that the row doesn't have stay absent and aren't filled with blanks.
  for (const field of PURCHASE_OCR_FIGURE_HEADERS) {
    const original = processed.get(field);
    if (original === undefined) continue;
    // An unreadable quantity becomes 0, while any other figure stays undefined, so that a missing
    // price can be told from a price of 0.
    const { value = field === '数量' ? 0 : undefined, ...reading } = parseBusinessNumber(original);
    processed.set(field, value);
    if (!reading.corrected) continue;
    corrections.push({ field, original, corrected: value, reason: reading.reason ?? '数值格式化' });
  }
  const quantity = processed.get('数量');
  // `-3件` in a returned row was read as -3 and is now stored as 3, with `isReturn` carrying the
  // direction. In a row that isn't a return a negative quantity is left alone.
  if (isReturn && typeof quantity === 'number' && quantity < 0) {
    const corrected = normalizeReturnQuantity(quantity).quantity;
    processed.set('数量', corrected);
    corrections.push({ field: '数量', original: quantity, corrected, reason: '退货数量转为正数' });
  }
  return { processed, isReturn, suspectedReturn, corrections, warnings };
}

/**
 * 0 is not a return, and the sign is dropped in either case.
 */
export function normalizeReturnQuantity(quantity: number): {
  readonly isReturn: boolean;
  readonly quantity: number;
} {
  return { isReturn: quantity < 0, quantity: Math.abs(quantity) };
}

/**
 * A number passes through unchanged. `¥1,280.00` gives 1280 with two reasons, one for the currency
 * sign and one for the separator.
 */
export function parseBusinessNumber(value: number | string): BusinessNumber {
  if (typeof value === 'number') return { value, corrected: false };
  const number = readWrittenNumber(value);
  if (number === undefined) {
    return { value: undefined, corrected: true, reason: '无效数字，保持空值', original: value };
  }
  const reasons = describeCorrections(value);
  // A plain `35` has no reasons, so it counts as uncorrected and its reason is undefined instead
  // of an empty text.
  return {
    value: number,
    corrected: reasons.length > 0,
    reason: reasons.join('; ') || undefined,
    original: value,
  };
}

/**
 * Only words the explanation, since the value itself comes from `readWrittenNumber`. Each step
 * works on the result of the one before, so comparing neighbours shows what that step changed:
 * `12·5` differs only at the decimal mark.
 */
function describeCorrections(text: string): readonly string[] {
  const symbols = CURRENCY_SYMBOLS.filter((symbol) => text.includes(symbol));
  const bare = symbols.reduce((rest, symbol) => rest.replaceAll(symbol, ''), text);
  const ungrouped = bare.replace(/[,，]/g, '');
  const decimal = normalizeOcrHandwrittenDecimalInput(ungrouped);
  return [
    ...symbols.map((symbol) => `移除货币符号: ${symbol}`),
    ...(ungrouped === bare ? [] : ['移除千分位']),
    ...(decimal === ungrouped ? [] : ['规范手写小数分隔符']),
    ...(/[^\d.-]/.test(decimal) ? ['移除非数字字符'] : []),
  ];
}

export function validateBusinessAmount(
  quantity: number,
  unitPrice: number | undefined,
  amount: number,
  tolerance = 0.01,
): AmountCheck {
  // NaN stands for an amount that can't be calculated. Every comparison with NaN is false, so such
  // a row fails the tolerance test below and needs no branch of its own.
  const calculated =
    isFiniteNumber(quantity) && isFiniteNumber(unitPrice) ? safeMultiply(unitPrice, quantity) : Number.NaN;
  const diff = Math.abs(calculated - amount);
  if (diff <= tolerance) return { valid: true, calculated, diff };
  const message = `金额不匹配: ${quantity}×${unitPrice}=${calculated}, 实际${amount}, 差额${diff.toFixed(2)}`;
  return { valid: false, calculated, diff, message };
}

export function checkDataQuality(quantity: number, unitPrice: number | undefined): DataQuality {
  const hasQuantity = isFiniteNumber(quantity) && quantity > 0;
  const hasPrice = isWritableUnitPrice(unitPrice);
  if (hasQuantity && hasPrice) return { hasIssue: false, severity: 'warning', skip: false };
  // Must come before the result for a single fault, which assumes that exactly one of the two is
  // usable. Only here is the row skipped.
  if (!hasQuantity && !hasPrice) {
    return {
      hasIssue: true,
      type: 'both_invalid',
      severity: 'error',
      skip: true,
      message: '数量和单价都无效',
    };
  }
  // With one usable value the row is kept and merely marked. If the quantity is good, the fault
  // must lie with the price, and the other way round.
  return {
    hasIssue: true,
    severity: 'warning',
    skip: false,
    ...(hasQuantity
      ? { type: 'invalid_price', message: '单价无效或为0' }
      : { type: 'invalid_quantity', message: '数量无效或为0' }),
  };
}
