import { isFiniteNumber } from '@marwinto/shared/money';
import {
  type IdentifierField,
  PURCHASE_OCR_AMOUNT_HEADERS,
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
import {
  type PurchaseOcrCorrection,
  type PurchaseOcrIssue,
  type PurchaseOcrLeftOutRow,
  type PurchaseOcrParsedRow,
  SUSPECTED_RETURN_ISSUE_CODE,
} from './parse-result.ts';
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
  readonly quantity: number;
  readonly unit: string | null;
  readonly unitPrice: number | undefined;
  readonly priceUnit: string | null;
}

type Fields = ReadonlyMap<string, ProcessedField>;

const IDENTIFIER_HEADERS = ['款号', '名称', '商品'];

export function parsePurchaseRow(
  texts: RowTexts,
  sourceRowIndex: number,
  { columns, quantityUnit, priceUnit }: PurchaseOcrColumns,
): RowReading {
  const quantityText = texts.get('数量') ?? '';
  const written = parsePurchaseOcrQuantity(quantityText);
  const price = parsePurchaseOcrPrice(texts.get('单价') ?? '');
  // What only a person can read counts as empty.
  const readable = [
    ['数量', writeAmount(written.quantity)],
    ['单价', writeAmount(price.unitPrice)],
  ] as const;
  const { processed, isReturn, suspectedReturn, corrections, warnings } = processBusinessFields(
    new Map([...texts, ...readable]),
  );
  const reading = {
    corrections: corrections.map((correction) => locateCorrection(correction, sourceRowIndex, columns)),
    warnings: warnings.map((warning) => describeRow(sourceRowIndex, warning)),
  };
  const { productIdentifier, productFields } = buildProductIdentifier(processed);
  const goods = {
    sourceRowIndex,
    productIdentifier,
    rawQuantityText: quantityText || undefined,
    ...separateSpec({ colorName: textOf(processed.get('颜色')), sizeName: textOf(processed.get('尺码')) }),
  };
  if (isReturn) return { ...reading, leftOut: { ...goods, reason: 'returned' } };

  const amounts: RowAmounts = {
    quantity: numberOf(processed.get('数量')) ?? 0,
    unit: written.unit ?? unitText(texts, '单位') ?? quantityUnit ?? null,
    unitPrice: numberOf(processed.get('单价')),
    priceUnit: price.unit ?? unitText(texts, '单价单位') ?? priceUnit ?? null,
  };
  const quantityMissing = written.quantity === undefined;
  const quality = checkDataQuality(quantityMissing ? 1 : amounts.quantity, amounts.unitPrice);
  if (quality.skip) {
    const warning = describeRow(sourceRowIndex, quality.message ?? '');
    return {
      ...reading,
      warnings: [...reading.warnings, warning],
      leftOut: productIdentifier ? { ...goods, reason: 'unreadable' } : undefined,
    };
  }
  const statedAmount = PURCHASE_OCR_AMOUNT_HEADERS.map((header) => numberOf(processed.get(header))).find(
    isFiniteNumber,
  );
  const check = checkAmount(amounts, statedAmount);
  const hasAmountMismatch = statedAmount !== undefined && check?.valid === false;
  const issues = [
    ...(suspectedReturn ? [{ code: SUSPECTED_RETURN_ISSUE_CODE, message: suspectedReturn } as const] : []),
    ...(quality.hasIssue ? [{ code: issueCodeOf(quality), message: quality.message ?? '' }] : []),
    ...(hasAmountMismatch ? [{ code: 'AMOUNT_MISMATCH', message: check.message ?? '' } as const] : []),
  ].map((issue): PurchaseOcrIssue => ({ ...issue, sourceRowIndex }));

  const row: PurchaseOcrParsedRow = {
    ...goods,
    ...(quantityMissing && { quantityMissing }),
    productFields: JSON.stringify(productFields),
    quantity: amounts.quantity,
    unitPrice: amounts.unitPrice,
    amount: statedAmount ?? (check && isFiniteNumber(check.calculated) ? check.calculated : 0),
    rawQuantity: quantityMissing ? null : amounts.quantity,
    rawUnit: amounts.unit,
    rawPriceUnit: amounts.priceUnit,
    rawUnitPrice: amounts.unitPrice,
    ...(issues.length > 0 && { issues }),
    ...(hasAmountMismatch && { hasAmountMismatch }),
    ...(quality.type &&
      quality.type !== 'both_invalid' && { hasDataIssue: true, dataIssueType: quality.type }),
  };
  return { ...reading, row };
}

/** Undefined where only the product relates the units, as for a box at a price per piece. */
function checkAmount(
  { quantity, unit, unitPrice, priceUnit }: RowAmounts,
  statedAmount = 0,
): AmountCheck | undefined {
  const isSameUnit = priceUnit === null || unit === null || isSameBaseOrPackUnitExact(priceUnit, unit);
  if (isSameUnit || unitPrice === undefined) return validateBusinessAmount(quantity, unitPrice, statedAmount);
  const converted = convertMeasureUnitPrice(unitPrice, priceUnit, unit);
  return converted === undefined ? undefined : validateBusinessAmount(quantity, converted, statedAmount);
}

function issueCodeOf({ type }: DataQuality): PurchaseOcrIssue['code'] {
  return type === 'invalid_price' ? 'INVALID_PRICE' : 'INVALID_QUANTITY';
}

export function buildProductIdentifier(rowData: Fields): {
  readonly productIdentifier: string;
  readonly productFields: readonly IdentifierField[];
} {
  const productFields = IDENTIFIER_HEADERS.flatMap((name) => {
    const value = textOf(rowData.get(name));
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

function numberOf(value: ProcessedField): number | undefined {
  return typeof value === 'number' ? value : undefined;
}

function textOf(value: ProcessedField): string | undefined {
  return typeof value === 'string' && value !== '' ? value : undefined;
}
