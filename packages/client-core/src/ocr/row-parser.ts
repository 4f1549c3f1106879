import { isFiniteNumber } from '@marwinto/shared/money';
import {
  type IdentifierField,
  PURCHASE_OCR_AMOUNT_HEADERS,
  PURCHASE_OCR_GOODS_HEADERS,
  parsePurchaseOcrPrice,
  parsePurchaseOcrQuantity,
  withoutTicks,
  writeAmount,
} from '@marwinto/shared/ocr';
import { CODE_SEPARATOR } from '@marwinto/shared/sku';
import { convertMeasureUnitPrice, isSameBaseOrPackUnitExact } from '@marwinto/shared/units';
import {
  type AmountCheck,
  checkDataQuality,
  type DataQuality,
  type FieldCorrection,
  type ProcessedField,
  processBusinessFields,
  validateBusinessAmount,
} from './business-fields.ts';
import type { PurchaseOcrColumn, PurchaseOcrColumns } from './columns.ts';
import { settleUnitPrice } from './discounts.ts';
import {
  type PurchaseOcrCorrection,
  type PurchaseOcrIssue,
  type PurchaseOcrLeftOutRow,
  type PurchaseOcrParsedRow,
  SUSPECTED_RETURN_ISSUE_CODE,
} from './parse-result.ts';
import { NOTED_RETURN_WARNING } from './remarks.ts';
import { isNamedReturned } from './return-words.ts';
import type { RowTexts } from './row-texts.ts';
import { separateSpec } from './written-spec.ts';

export interface RowReading {
  /** Undefined for a row that brings no goods. */
  readonly row?: PurchaseOcrParsedRow | undefined;
  readonly leftOut?: PurchaseOcrLeftOutRow | undefined;
  readonly corrections: readonly PurchaseOcrCorrection[];
  readonly warnings: readonly string[];
}

interface RowAmounts {
  /** Undefined when the paper has none, or none that can be read. */
  readonly quantity: number | undefined;
  readonly unit: string | null;
  readonly unitPrice: number | undefined;
  readonly priceUnit: string | null;
}

/** A style number with a blank, as in "Z 176". */
const SPACED_NUMBER = /^([A-Z]{1,3})\s+(?=\d)/i;

type Fields = ReadonlyMap<string, ProcessedField>;

export function parsePurchaseRow(
  texts: RowTexts,
  cells: readonly string[],
  sourceRowIndex: number,
  columns: PurchaseOcrColumns,
): RowReading {
  const amounts = readAmounts(texts, columns);
  // Figures that only a person can read count as empty.
  const readable = [
    ['数量', writeAmount(amounts.quantity)],
    ['单价', writeAmount(amounts.unitPrice)],
  ] as const;
  const { processed, isReturn, suspectedReturn, corrections, warnings } = processBusinessFields(
    texts,
    readable,
  );
  const reading = {
    corrections: corrections.map((each) => locateCorrection(each, sourceRowIndex, columns.columns)),
    warnings: warnings.map((warning) => describeRow(sourceRowIndex, warning)),
  };
  const { productIdentifier, productFields } = buildProductIdentifier(processed);
  const goods = {
    sourceRowIndex,
    productIdentifier,
    rawQuantityText: texts.get('数量') || undefined,
    ...separateSpec({ colorName: textOf(processed.get('颜色')), sizeName: textOf(processed.get('尺码')) }),
  };
  if (isReturn) return { ...reading, leftOut: { ...goods, reason: 'returned' } };

  const quality = checkDataQuality(amounts.quantity ?? 1, amounts.unitPrice);
  if (quality.skip) {
    const warning = describeRow(sourceRowIndex, quality.message ?? '');
    return {
      ...reading,
      warnings: [...reading.warnings, warning],
      leftOut: productIdentifier ? { ...goods, reason: 'unreadable' } : undefined,
    };
  }
  const stated = PURCHASE_OCR_AMOUNT_HEADERS.map((header) => processed.get(header)).find(isFiniteNumber);
  const unitPrice = settleUnitPrice({ ...amounts, texts, cells, amount: stated }, columns.columns);
  const isPriceOpen = unitPrice === undefined && amounts.unitPrice !== undefined;
  const settled = isPriceOpen ? amounts : { ...amounts, unitPrice };
  const { issues, ...figures } = checkFigures(settled, quality, stated, isPriceOpen);
  const isNamed = productFields.some(({ name }) => isNamedReturned(texts.get(name) ?? ''));
  const doubt = suspectedReturn ?? (isNamed ? NOTED_RETURN_WARNING : undefined);
  const doubts = doubt ? [{ code: SUSPECTED_RETURN_ISSUE_CODE, message: doubt } as const, ...issues] : issues;
  const row: PurchaseOcrParsedRow = {
    ...goods,
    ...figures,
    productFields: JSON.stringify(productFields),
    ...(doubts.length > 0 && { issues: doubts.map((doubt) => ({ ...doubt, sourceRowIndex })) }),
  };
  return { ...reading, row };
}

function readAmounts(texts: RowTexts, { quantityUnit, priceUnit }: PurchaseOcrColumns): RowAmounts {
  const written = parsePurchaseOcrQuantity(texts.get('数量') ?? '');
  const price = parsePurchaseOcrPrice(texts.get('单价') ?? '');
  return {
    quantity: written.quantity,
    unit: written.unit ?? unitText(texts, '单位') ?? quantityUnit ?? null,
    unitPrice: price.unitPrice,
    priceUnit: price.unit ?? unitText(texts, '单价单位') ?? priceUnit ?? null,
  };
}

function checkFigures(
  amounts: RowAmounts,
  { type, message = '' }: DataQuality,
  stated: number | undefined,
  isPriceOpen: boolean,
) {
  const { quantity = 0, unit, unitPrice, priceUnit } = amounts;
  const check = checkAmount(amounts, stated);
  const hasAmountMismatch = isPriceOpen || (stated !== undefined && check?.valid === false);
  const issues: Omit<PurchaseOcrIssue, 'sourceRowIndex'>[] = [];
  if (type) issues.push({ code: type === 'invalid_price' ? 'INVALID_PRICE' : 'INVALID_QUANTITY', message });
  const mismatch = isPriceOpen ? '单上注明了折扣或税额' : (check?.message ?? '');
  if (hasAmountMismatch) issues.push({ code: 'AMOUNT_MISMATCH', message: mismatch });
  return {
    quantity,
    unitPrice,
    amount: stated ?? (isFiniteNumber(check?.calculated) ? check.calculated : 0),
    rawQuantity: amounts.quantity ?? null,
    rawUnit: unit,
    rawPriceUnit: priceUnit,
    rawUnitPrice: unitPrice,
    issues,
    ...(amounts.quantity === undefined && { quantityMissing: true as const }),
    ...(hasAmountMismatch && { hasAmountMismatch }),
    ...(type && type !== 'both_invalid' && { hasDataIssue: true as const, dataIssueType: type }),
  };
}

/** Undefined where only the product relates the units, as for a box at a price per piece. */
function checkAmount(
  { quantity = 0, unit, unitPrice, priceUnit }: RowAmounts,
  statedAmount = 0,
): AmountCheck | undefined {
  const isSameUnit = priceUnit === null || unit === null || isSameBaseOrPackUnitExact(priceUnit, unit);
  if (isSameUnit || unitPrice === undefined) return validateBusinessAmount(quantity, unitPrice, statedAmount);
  const converted = convertMeasureUnitPrice(unitPrice, priceUnit, unit);
  return converted === undefined ? undefined : validateBusinessAmount(quantity, converted, statedAmount);
}

export function buildProductIdentifier(rowData: Fields): {
  readonly productIdentifier: string;
  readonly productFields: readonly IdentifierField[];
} {
  const productFields = PURCHASE_OCR_GOODS_HEADERS.flatMap((name) => {
    const value = textOf(rowData.get(name))?.replace(SPACED_NUMBER, '$1');
    return value === undefined ? [] : { name, value };
  });
  return { productIdentifier: productFields.map(({ value }) => value).join(CODE_SEPARATOR), productFields };
}

function locateCorrection(
  { field, original, corrected, reason }: FieldCorrection,
  sourceRowIndex: number,
  columns: readonly PurchaseOcrColumn[],
): PurchaseOcrCorrection {
  const column = columns.findIndex(({ header }) => header === field);
  return {
    type: 'business_field',
    original: String(original ?? ''),
    corrected: String(corrected ?? ''),
    location: `第${sourceRowIndex + 1}行${field}列`,
    reason,
    sourceRowIndex,
    sourceColumnIndex: column === -1 ? undefined : column,
  };
}

function describeRow(sourceRowIndex: number, message: string): string {
  return `第${sourceRowIndex + 1}行: ${message}`;
}

function unitText(texts: RowTexts, header: string): string | undefined {
  return withoutTicks(texts.get(header) ?? '') || undefined;
}

function textOf(value: ProcessedField): string | undefined {
  return typeof value === 'string' && value !== '' ? value : undefined;
}
