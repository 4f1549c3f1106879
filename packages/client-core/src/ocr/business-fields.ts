import { isFiniteNumber, safeMultiply } from '@marwinto/shared/money';
import {
  isEmptyAmount,
  normalizeOcrHandwrittenDecimalInput,
  PURCHASE_OCR_FIGURE_HEADERS,
  PURCHASE_OCR_GOODS_HEADERS,
  readWrittenNumber,
} from '@marwinto/shared/ocr';
import { isWritableUnitPrice } from '@marwinto/shared/pricing';
import {
  cleanBusinessPrefixes,
  detectSuspectedReturnMarkerInStyleField,
  isPurchaseOcrStyleIdentifierField,
  NOTED_RETURN_WARNING,
  PURCHASE_OCR_SUSPECTED_RETURN_MARKER_WARNING,
  RETURN_IN_BRACKETS,
} from './field-cleaning.ts';
import { warnOfUndelivered } from './undelivered-goods.ts';

/** The texts of a row by the meaning of their columns, in the order in which they were read. */
export type OcrRowData = ReadonlyMap<string, string>;

export type ProcessedField = string | number | undefined;

export interface FieldCorrection {
  readonly field: string;
  readonly original: ProcessedField;
  readonly corrected: ProcessedField;
  readonly reason: string;
}

export interface ProcessedBusinessFields {
  readonly processed: ReadonlyMap<string, ProcessedField>;
  readonly isReturn: boolean;
  /** Why the goods may have gone back, or never come, for the user to settle. */
  readonly suspectedReturn?: string | undefined;
  readonly corrections: readonly FieldCorrection[];
  readonly warnings: readonly string[];
}

export interface BusinessNumber {
  readonly value: number | undefined;
  readonly corrected: boolean;
  readonly reason?: string | undefined;
  readonly original?: string | undefined;
}

export interface AmountCheck {
  readonly valid: boolean;
  readonly calculated: number;
  readonly diff: number;
  readonly message?: string | undefined;
}

export type DataIssueType = 'both_invalid' | 'invalid_quantity' | 'invalid_price';

export interface DataQuality {
  readonly hasIssue: boolean;
  readonly type?: DataIssueType | undefined;
  readonly severity: 'error' | 'warning';
  /** Nothing of the row can be used. */
  readonly skip: boolean;
  readonly message?: string | undefined;
}

const RETURN_KEYWORD_FIELDS = ['备注', '说明', '类型', '摘要'];
const RETURN_KEYWORD = /退[货款回]/;
/** "可退", "不退不换", "包退", and colours that run. */
const NO_RETURN = /(?:不(?:可|能|予|给|接受|支持)?|可以?|能|包|无|免|勿)退|退[税色]/g;
const NONE = /^[0否无]$/;
const CURRENCY_SYMBOLS = ['¥', '￥', '$', '元', '€', '£'];
const LEADING_MINUS = /^\s*-\s*\d*\.?\d*[1-9]/;
/** Accountants write (2) and ▲2 for what is taken off. */
const TAKEN_OFF = /^[([{（［【〔<＜▲△—﹣]/;

/** `readable` has the figures in plain digits, and nothing for those that only a person can read. */
export function processBusinessFields(
  written: OcrRowData,
  readable: Iterable<readonly [string, string]> = [],
): ProcessedBusinessFields {
  const rowData = new Map([...written, ...readable]);
  const isReturn = detectReturnFlag(rowData);
  const warnings = isReturn ? ['检测到退货行'] : [];
  const corrections: FieldCorrection[] = [];
  const processed = new Map<string, ProcessedField>();

  const suspectedReturn = findSuspectedReturn(written, Number(rowData.get('数量')));
  if (suspectedReturn) warnings.push(suspectedReturn);

  for (const [field, original] of rowData) {
    const { value, corrected, reason = '字段清理' } = cleanBusinessPrefixes(original, field);
    processed.set(field, value);
    if (corrected) corrections.push({ field, original, corrected: value, reason });
  }
  for (const field of PURCHASE_OCR_FIGURE_HEADERS) {
    const original = processed.get(field);
    if (original === undefined) continue;
    const { value = field === '数量' ? 0 : undefined, ...reading } = parseBusinessNumber(original);
    processed.set(field, value);
    if (!reading.corrected) continue;
    corrections.push({ field, original, corrected: value, reason: reading.reason ?? '数值格式化' });
  }
  const quantity = processed.get('数量');
  if (isReturn && typeof quantity === 'number' && quantity < 0) {
    const corrected = normalizeReturnQuantity(quantity).quantity;
    processed.set('数量', corrected);
    corrections.push({ field: '数量', original: quantity, corrected, reason: '退货数量转为正数' });
  }
  return { processed, isReturn, suspectedReturn, corrections, warnings };
}

export function detectReturnFlag(rowData: OcrRowData): boolean {
  if (LEADING_MINUS.test(rowData.get('数量') ?? '')) return true;
  return RETURN_KEYWORD_FIELDS.some((field) => RETURN_KEYWORD.test(remarkOf(rowData.get(field) ?? '')));
}

function findSuspectedReturn(rowData: OcrRowData, quantity: number): string | undefined {
  const isMarked = [...rowData].some(
    ([field, text]) =>
      isPurchaseOcrStyleIdentifierField(field) && detectSuspectedReturnMarkerInStyleField(text),
  );
  if (isMarked) return PURCHASE_OCR_SUSPECTED_RETURN_MARKER_WARNING;
  if ([...rowData].some(([field, text]) => notesReturn(field, text))) return NOTED_RETURN_WARNING;
  return warnOfUndelivered(rowData, quantity);
}

/** "退" stands in any column, or a column of its own counts what went back. A name may hold the word: 退货专用袋. */
function notesReturn(field: string, text: string): boolean {
  if (isEmptyAmount(text) || NONE.test(text)) return false;
  if (PURCHASE_OCR_FIGURE_HEADERS.includes(field) && TAKEN_OFF.test(text)) return true;
  const remark = PURCHASE_OCR_GOODS_HEADERS.includes(field)
    ? (RETURN_IN_BRACKETS.exec(text)?.[0] ?? '')
    : text;
  return remarkOf(remark).includes('退') || /退(?!换)/.test(remarkOf(field));
}

/** Without what is said of returns in general. */
function remarkOf(text: string): string {
  return text.replace(NO_RETURN, '');
}

export function normalizeReturnQuantity(quantity: number): {
  readonly isReturn: boolean;
  readonly quantity: number;
} {
  return { isReturn: quantity < 0, quantity: Math.abs(quantity) };
}

export function parseBusinessNumber(value: number | string): BusinessNumber {
  if (typeof value === 'number') return { value, corrected: false };
  const number = readWrittenNumber(value);
  if (number === undefined) {
    return { value: undefined, corrected: true, reason: '无效数字，保持空值', original: value };
  }
  const reasons = describeCorrections(value);
  return {
    value: number,
    corrected: reasons.length > 0,
    reason: reasons.join('; ') || undefined,
    original: value,
  };
}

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
  if (!hasQuantity && !hasPrice) {
    return {
      hasIssue: true,
      type: 'both_invalid',
      severity: 'error',
      skip: true,
      message: '数量和单价都无效',
    };
  }
  return {
    hasIssue: true,
    severity: 'warning',
    skip: false,
    ...(hasQuantity
      ? { type: 'invalid_price', message: '单价无效或为0' }
      : { type: 'invalid_quantity', message: '数量无效或为0' }),
  };
}
