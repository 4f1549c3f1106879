import {
  extractHeaderEmbeddedUnit,
  extractPriceHeaderEmbeddedUnit,
  normalizePurchaseOcrTableHeader,
  resolvePurchaseOcrAllowedTableHeader,
  resolvePurchaseOcrColumns,
} from '@marwinto/shared/ocr';
import { type MeasureDimension, resolveContinuousUnitInput } from '@marwinto/shared/units';

export interface PurchaseOcrColumn {
  /** What the column says; undefined when it isn't read. */
  readonly header: string | undefined;
  readonly text: string;
  /** A name has blanks of its own, so its words belong together. */
  readonly holdsPhrases: boolean;
}

export interface PurchaseOcrColumns {
  readonly columns: readonly PurchaseOcrColumn[];
  /** The units that the headers name. */
  readonly quantityUnit: string | undefined;
  readonly priceUnit: string | undefined;
}

const PHRASE_HEADERS = ['名称', '商品', '备注'];

export function readPurchaseOcrColumns(
  headerTexts: readonly string[],
  enabledDimensions: readonly MeasureDimension[],
): PurchaseOcrColumns {
  const headers = resolvePurchaseOcrColumns(headerTexts, enabledDimensions);
  const textOf = (header: string): string => headerTexts[headers.indexOf(header)] ?? '';
  return {
    columns: headerTexts.map((text, column) => ({
      header: headers[column],
      text,
      holdsPhrases: /品|名/.test(text) || PHRASE_HEADERS.includes(normalizePurchaseOcrTableHeader(text)),
    })),
    quantityUnit: unitOfQuantityHeader(textOf('数量')),
    priceUnit: extractPriceHeaderEmbeddedUnit(textOf('单价')),
  };
}

/** 数量(件) counts pieces, and 斤数 jin. */
function unitOfQuantityHeader(text: string): string | undefined {
  const unit = extractHeaderEmbeddedUnit(text);
  if (unit === undefined) return resolveContinuousUnitInput(text.replace(/数$/, ''))?.symbol;
  return resolvePurchaseOcrAllowedTableHeader(unit) === undefined ? unit : undefined;
}
